import { l } from '../../localization/index.ts'
import type { DownloadInfo } from '../../messages/downloads.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { openMenu } from '../elements/menu.ts'
import { smallButton } from '../elements/smallButton.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { shortSizeText } from '../util/sizeText.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { requestOpen, showItem } from './requests.ts'

const HEIGHT = 40
const HIDES_AFTER = 120_000
/** The file has a moment to open before the bar may go. */
const OPENS_WITHIN = 100
/** The line shows that it is there before the first byte. */
const SHORTEST_LINE = 0.025
const MENU_RISE = 15

type ItemElements = ReturnType<typeof createItem>

const bar = document.getElementById('download-bar')!
const container = document.getElementById('download-container')!
const closeButton = document.getElementById('download-close-button')!

/** Both by save path: a later download to the same place takes over the entry. */
const downloadItems = new Map<string, DownloadInfo>()
const downloadBarElements = new Map<string, ItemElements>()
let hideTimer: ReturnType<typeof setTimeout> | undefined

function show(): void {
  if (!bar.hidden) return
  bar.hidden = false
  webviews.adjustMargin([0, 0, HEIGHT, 0])
}

/** Running downloads stay in the hidden bar, and show again with the next new one. */
function hide(): void {
  if (bar.hidden) return
  if (bar.contains(document.activeElement)) webviews.focus()
  bar.hidden = true
  webviews.adjustMargin([0, 0, -HEIGHT, 0])
  removeFinished()
}

function removeItem(path: string): void {
  downloadBarElements.get(path)?.container.remove()
  downloadBarElements.delete(path)
  downloadItems.delete(path)
  if (downloadItems.size === 0) hide()
}

/** Gives their number. */
function removeFinished(): number {
  const finished = [...downloadItems.values()].filter(({ status }) => status !== 'progressing')
  for (const { path } of finished) removeItem(path)
  return finished.length
}

function onDownloadCompleted(): void {
  clearTimeout(hideTimer)
  hideTimer = setTimeout(() => {
    if (![...downloadItems.values()].some(({ status }) => status === 'progressing')) hide()
  }, HIDES_AFTER)
}

async function onItemClicked({ id, path, status }: DownloadInfo): Promise<void> {
  if (status !== 'completed') return
  const answer = await requestOpen(id)
  if (answer.ok) setTimeout(removeItem, OPENS_WITHIN, path)
  else if ('needsConfirm' in answer)
    (await import('./downloadsPage.ts')).downloadsPage.open({ id, ...answer })
}

function offerCancel({ id, path }: DownloadInfo, from: HTMLElement): void {
  const { left, top } = from.getBoundingClientRect()
  const click = () => {
    ipc.send('cancelDownload', id)
    removeItem(path)
  }
  openMenu([[{ label: l('downloadCancel'), click }]], { x: Math.round(left), y: Math.round(top - MENU_RISE) })
}

function actionButton(name: IconName, label: string, act: (button: HTMLElement) => void): HTMLElement {
  const element = make('button', 'icon-button download-action-button', icon(name))
  element.type = 'button'
  element.title = label
  element.addEventListener('click', event => {
    event.stopPropagation()
    act(element)
  })
  return element
}

function createItem({ path, name }: DownloadInfo) {
  const current = () => downloadItems.get(path)!
  const parts = {
    title: make('div', 'download-title', name),
    infoBox: make('div', 'download-info'),
    detailedInfoBox: make('div', 'download-info detailed'),
    progress: make('div', 'download-progress'),
    dropdown: actionButton('carbon:chevron-down', `Actions for ${name}`, from =>
      offerCancel(current(), from),
    ),
    openFolder: actionButton('carbon:folder', 'Show in folder', () => {
      showItem(current().id)
      removeItem(path)
    }),
  }
  const item = make('li', 'download-item', ...Object.values(parts))
  item.addEventListener('click', () => onItemClicked(current()))
  item.addEventListener('keydown', ({ key, target }) => {
    if (key === 'Enter' && target === item) onItemClicked(current())
  })
  const offerFile = () => item.draggable && ipc.send('startFileDrag', current().id)
  item.addEventListener('pointerenter', offerFile)
  // The download may have finished under the pointer.
  item.addEventListener('pointerdown', offerFile)
  container.append(item)
  item.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  return { container: item, ...parts }
}

function textsOf({ status, size: { received, total } }: DownloadInfo): [short: string, detailed?: string] {
  if (status === 'completed') return [l('downloadStateCompleted')]
  if (status === 'interrupted') return [l('downloadStateFailed')]
  if (total === 0) return [shortSizeText(received)]
  return [shortSizeText(total), `${shortSizeText(received)} / ${shortSizeText(total)}`]
}

function updateItem(info: DownloadInfo, elements: ItemElements): void {
  const { container: item, progress } = elements
  const { received, total } = info.size
  const isRunning = info.status === 'progressing'
  const isCompleted = info.status === 'completed'
  item.classList.toggle('loading', isRunning)
  item.classList.toggle('completed', isCompleted)
  item.dataset.download = info.id
  item.draggable = isCompleted
  item.tabIndex = isCompleted ? 0 : -1
  item.title = info.error ?? info.name
  progress.hidden = !isRunning
  progress.classList.toggle('is-endless', total === 0)
  progress.style.scale = total
    ? `${SHORTEST_LINE + (1 - SHORTEST_LINE) * Math.min(received / total, 1)} 1`
    : ''
  elements.dropdown.hidden = !isRunning
  elements.openFolder.hidden = !isCompleted
  const [short, detailed = short] = textsOf(info)
  elements.infoBox.textContent = short
  elements.detailedInfoBox.textContent = detailed
}

/** The strip below the page with the downloads of this window. */
export const downloadManager = {
  onInfo(info: DownloadInfo): void {
    const { path, status } = info
    if (!path) return
    if (status === 'cancelled') {
      if (downloadItems.get(path)?.id === info.id) removeItem(path)
      return
    }
    if (status === 'completed') onDownloadCompleted()
    // Its place can be taken by the time that it is whole.
    const before = [...downloadItems.values()].find(({ id }) => id === info.id)
    if (!downloadBarElements.has(path)) {
      show()
      downloadBarElements.set(path, createItem(info))
    }
    downloadItems.set(path, info)
    updateItem(info, downloadBarElements.get(path)!)
    if (before && before.path !== path) removeItem(before.path)
  },

  /** For when the history is cleared. */
  removeFinished,
}

const seeAll = smallButton('See all downloads', () => commandBus.send('downloads'))
seeAll.id = 'download-see-all'
seeAll.classList.add('corv-dl-see-all')
seeAll.title = `See all downloads${keybindings.hint('showDownloads')}`
closeButton.before(seeAll)
closeButton.addEventListener('click', hide)
