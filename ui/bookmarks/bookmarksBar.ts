import type { Place } from '../../messages/places/places.ts'
import { make } from '../elements/make.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { toast } from '../elements/toast.ts'
import { barFocus } from '../navbar/barFocus.ts'
import { forgetPlace } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { originOf, siteIcons } from '../places/siteIcons.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { tasks } from '../tabState/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { isForNewTab } from '../util/newTabPress.ts'
import { inReadingOrder } from '../util/readingOrder.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { hostLabel, labelOf, pick } from './barBookmarks.ts'
import { editBookmark } from './bookmarkDialog.ts'
import { findBookmarks } from './bookmarks.ts'

/** As in the style sheet. */
const HEIGHT = 32
const LOAD_DELAY = 100
const MAX_MENU_LABEL = 80
const HELP = 'Bookmarks you tag "bar" show up here. Press the star in the address bar to bookmark a page.'

const list = make('div', 'bookmarks')
const more = make('button', 'more-bookmarks', '»')
const bar = make('div', '', list, more)

/** The space that the bar has taken from the page. */
let applied = 0
let items: Place[] = []
let hidden: Place[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let loadSeq = 0

const shouldShow = () => settings.get('bookmarksBar') === true && !focusMode.enabled()

const hideItem: MenuItem = {
  label: 'Hide bookmarks bar',
  click: () => settings.set('bookmarksBar', false),
}

function openUrl(url: string, background: boolean): void {
  searchbar.events.emit('url-selected', { url, background })
  if (!background) webviews.focus()
}

async function remove(url: string): Promise<void> {
  items = items.filter(item => item.url !== url)
  render()
  if (!(await forgetPlace(url))) {
    toast('Bookmark deleted')
    return
  }
  toast("The bookmark couldn't be deleted.", true)
  scheduleLoad()
}

async function edit(url: string): Promise<void> {
  const bookmark = await places.getItem(url)
  if (bookmark?.isBookmarked) {
    editBookmark(bookmark)
    return
  }
  toast('That bookmark no longer exists.', true)
  scheduleLoad()
}

const menuFor = (url: string): MenuItem[][] => [
  [
    { label: 'Open', click: () => openUrl(url, false) },
    { label: 'Open in new tab', click: () => openUrl(url, true) },
  ],
  [
    { label: 'Edit...', click: () => edit(url) },
    { label: 'Delete', click: () => remove(url) },
  ],
  [hideItem],
]

function createIcon(url: string): HTMLElement {
  const letter = make('span', 'letter', [...hostLabel(url)][0]?.toUpperCase() ?? '?')
  const picture = siteIcons.get(url)
  if (!picture) return letter
  const image = make('img')
  image.alt = ''
  image.draggable = false
  image.src = picture
  image.addEventListener('error', () => image.replaceWith(letter))
  return image
}

function createChip(item: Place): HTMLElement {
  const { url, title } = item
  const chip = make('button', 'bookmark', createIcon(url), make('span', 'label', labelOf(item)))
  chip.type = 'button'
  chip.title = `${title || hostLabel(url)}\n${url}`
  chip.addEventListener('click', event => openUrl(url, isForNewTab(event)))
  chip.addEventListener('auxclick', event => {
    if (event.button === 1) openUrl(url, true)
  })
  chip.addEventListener('contextmenu', event => {
    event.preventDefault()
    event.stopPropagation()
    openMenu(menuFor(url))
  })
  return chip
}

const stops = () => [...bar.querySelectorAll<HTMLElement>('button:not([hidden])')]

/** The bar is one stop of the Tab key; the arrow keys go on from there. */
function makeTabStop(wanted = stops()[0]): void {
  for (const stop of bar.querySelectorAll('button')) stop.tabIndex = stop === wanted ? 0 : -1
}

function onKey(event: KeyboardEvent): void {
  const all = stops()
  const current = all.indexOf(event.target as HTMLElement)
  const next = {
    ArrowLeft: all.at(current - 1),
    ArrowRight: all[(current + 1) % all.length],
    Home: all[0],
    End: all.at(-1),
  }[inReadingOrder(event.key)]
  if (current === -1 || !next) return
  event.preventDefault()
  makeTabStop(next)
  next.focus()
}

function render(): void {
  list.replaceChildren(...(items.length > 0 ? items.map(createChip) : [make('span', 'help', HELP)]))
  layout()
}

/** What does not fit into the row has wrapped into the next one, which nobody sees. */
function layout(): void {
  if (bar.hidden) return
  const chips = [...list.querySelectorAll<HTMLElement>('.bookmark')]
  for (const element of [...chips, more]) element.hidden = false
  const first = chips.findIndex(chip => chip.offsetTop > chips[0]!.offsetTop)
  hidden = first === -1 ? [] : items.slice(first)
  for (const chip of chips.slice(chips.length - hidden.length)) chip.hidden = true
  more.hidden = hidden.length === 0
  more.title = `More bookmarks (${hidden.length})`
  more.ariaLabel = more.title
  makeTabStop()
}

async function load(): Promise<void> {
  const sequence = ++loadSeq
  const found = await findBookmarks().catch(() => [])
  if (sequence !== loadSeq || !shouldShow()) return
  items = pick(found)
  render()
}

function scheduleLoad(): void {
  clearTimeout(timer)
  if (shouldShow()) timer = setTimeout(load, LOAD_DELAY)
}

/** Shows or hides the bar; the page gives and gets back exactly its height. */
function sync(): void {
  const wanted = shouldShow() ? HEIGHT : 0
  bar.hidden = wanted === 0
  document.body.classList.toggle('corv-bmbar-on', wanted > 0)
  if (wanted !== applied) webviews.adjustMargin([wanted - applied, 0, 0, 0])
  applied = wanted
  scheduleLoad()
}

const changesBookmarks = ({ action, pageData = {} }: { action: string; pageData?: object }): boolean =>
  action.startsWith('delete') ||
  (action === 'updatePlace' && ('isBookmarked' in pageData || 'tags' in pageData))

/** This window's own changes show at once: the notice about any change can take a while. */
function watchPlaces(): void {
  const { invokeWithPromise } = places
  places.invokeWithPromise = request => {
    const answer = invokeWithPromise(request)
    if (changesBookmarks(request)) answer.then(scheduleLoad, () => {})
    return answer
  }
  ipc.on('placesChanged', scheduleLoad)
}

async function learnIcon(tabId: string): Promise<void> {
  const tab = tabRecord(tabId)
  const origin = tab && (await siteIcons.learn(tab))
  if (origin && items.some(({ url }) => originOf(url) === origin)) render()
}

function build(): void {
  bar.id = 'corv-bookmarks-bar'
  bar.role = 'toolbar'
  bar.ariaLabel = 'Bookmarks bar'
  more.type = 'button'
  more.ariaHasPopup = 'menu'
  more.addEventListener('click', () => {
    const item = (bookmark: Place): MenuItem => ({
      label: labelOf(bookmark).slice(0, MAX_MENU_LABEL),
      click: press => openUrl(bookmark.url, isForNewTab(press)),
    })
    openMenu([hidden.map(item)], more)
  })
  bar.addEventListener('contextmenu', event => {
    event.preventDefault()
    openMenu([[hideItem]])
  })
  bar.addEventListener('keydown', onKey)
  barFocus.leaveWithPage(bar)
  new ResizeObserver(layout).observe(bar)
  document.getElementById('toolbar')?.after(bar)
}

/** Bookmarks one click away, in a row under the toolbar. */
export const bookmarksBar = {
  initialize(): void {
    build()
    watchPlaces()
    tasks.on('tab-updated', (...[id, key]) => {
      if (key === 'favicon') learnIcon(id)
    })
    settings.listen('bookmarksBar', sync)
    ipc.on('enterFocusMode', sync)
    ipc.on('exitFocusMode', sync)
  },
}
