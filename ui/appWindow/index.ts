// First, because a module may look up texts while it is loaded.
import '../util/language.ts'
import { contrastFor } from '../../ext/profiles/colors.ts'
import { bindStrings } from '../../localization/bind.ts'
import { APP_BAR_HEIGHT, type AppLook, type AppState, type AppWindowStart } from '../../messages/appWindow.ts'
import { markStyle } from '../appearance/styleClasses.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { openMenu } from '../elements/menu.ts'
import { focusPageDialog, showPageDialog } from '../elements/pageDialog.ts'
import { toast } from '../elements/toast.ts'
import { rememberFocus, takeReservedKey } from '../elements/topLayer.ts'
import { colorBorder } from '../util/border.ts'
import { swallow } from '../util/debug.ts'
import { ipc, startRecord } from '../util/ipc.ts'
import { markBody } from '../util/windowState.ts'
import { dialogs } from '../windows/dialogs.ts'
import { addWindowButtons } from '../windows/windowButtons.ts'
import { PageBar } from './pageBar.ts'

/** The frame around an installed app. The main process puts the app's page below the bar. */

const { name, icon, themeColor, background, overlay, look } = startRecord as unknown as AppWindowStart
const { body } = document

function appIcon(): HTMLElement {
  if (icon) return Object.assign(make('img', 'as-icon'), { src: icon, alt: '' })
  const [letter = '?'] = name
  return make('span', 'as-icon as-letter', letter.toUpperCase())
}

const bar = new PageBar(document.getElementById('bar')!)
const back = iconButton('carbon:arrow-left', 'Back', () => bar.act('back'))
const reload = iconButton('carbon:renew', 'Reload', () => bar.act(isLoading ? 'stop' : 'reload'))
const open = iconButton('carbon:launch', 'Open in Corvella', () => bar.act('open-in-browser'))
let isLoading = false

function showLoading(): void {
  const [label, glyph, keys] = isLoading
    ? ['Stop', 'carbon:close', '']
    : ['Reload', 'carbon:renew', ' (Ctrl+R)']
  reload.ariaLabel = label
  reload.title = label + keys
  reload.firstElementChild!.className = `i ${glyph}`
}

/** The pages that the app has opened above its own, by page. Each has its bar, and an edge around it. */
const popups = new Map<number, { edge: HTMLElement; bar: PageBar }>()

function makePopup(): { edge: HTMLElement; bar: PageBar } {
  const strip = make('div', 'popup-bar')
  strip.style.height = `${APP_BAR_HEIGHT}px`
  const popupBar = new PageBar(strip)
  const close = iconButton('carbon:close', 'Close', () => popupBar.act('close'))
  close.classList.add('as-end')
  strip.append(...popupBar.parts, close)
  const edge = make('div', 'popup-edge', strip)
  body.append(edge)
  return { edge, bar: popupBar }
}

function showPopups(shown: AppState['popups'], isFullScreen: boolean): void {
  for (const [page, { edge }] of popups) {
    if (shown.some(popup => popup.page === page)) continue
    edge.remove()
    popups.delete(page)
  }
  for (const state of shown) {
    const popup = popups.get(state.page) ?? makePopup()
    popups.set(state.page, popup)
    popup.edge.hidden = isFullScreen || state !== shown.at(-1)
    const { x, y, width, height } = state.bounds
    Object.assign(popup.edge.style, {
      left: `${x}px`,
      top: `${y - APP_BAR_HEIGHT}px`,
      width: `${width}px`,
      height: `${height + APP_BAR_HEIGHT}px`,
    })
    popup.bar.update(state)
  }
}

function applyState(state: AppState): void {
  // A page in full screen covers all bars, and with them what it asks.
  if (state.full && [state, ...state.popups].some(({ perm }) => perm)) {
    for (const each of [bar, ...[...popups.values()].map(popup => popup.bar)]) each.askAgain()
    document.exitFullscreen().catch(swallow)
    return
  }
  bar.element.hidden = state.full
  bar.update(state)
  back.disabled = !state.canGoBack
  isLoading = state.loading
  showLoading()
  showPopups(state.popups, state.full)
}

function applyLook({ dark, style, profileColor }: AppLook): void {
  body.classList.toggle('dark-mode', dark)
  markStyle(style)
  if (profileColor) document.documentElement.style.setProperty('--corv-profile', profileColor)
  colorBorder()
}

function drawBar(): void {
  back.title = 'Back (Alt+Left)'
  back.disabled = true
  open.title = 'Open this page in Corvella'
  open.classList.add('as-end')
  showLoading()
  bar.element.style.height = `${APP_BAR_HEIGHT}px`
  back.classList.add('as-back')
  const title = Object.assign(make('span', 'as-name', name), { dir: 'auto' })
  bar.element.append(appIcon(), back, reload, title, ...bar.parts, open)
  body.classList.toggle('separate-titlebar', !overlay)
  body.style.background = background
  if (!themeColor) return
  body.classList.add('has-theme')
  body.style.setProperty('--as-theme', themeColor)
  body.style.setProperty('--as-theme-fg', contrastFor(themeColor))
}

/** Each covers the page that waits for the answer. */
const questions = new Map<number, HTMLElement>()

bindStrings(document)
markBody()
drawBar()
applyLook(look)
addWindowButtons(bar.element, () => bar.act('focus'))
dialogs.initialize()
ipc.on('appshell:look', applyLook)
ipc.on('appshell:state', applyState)
ipc.on('focus', () => {
  const { activeElement } = document
  const isInUse =
    corvellaWindow.isPage(activeElement) || activeElement?.closest('dialog, .menu-layer, .as-perm')
  if (!isInUse) bar.act('focus')
})
ipc.on('download-info', ({ name: file, status, error }) => {
  if (status === 'completed') toast(`Downloaded ${file}`)
  if (status === 'interrupted') toast(`${file} could not be downloaded. ${error ?? ''}`, true)
})
ipc.handle('appshell:menu', async ({ sections, x, y }) => {
  const items = sections.map(section => section.map(item => ({ ...item })))
  const chosen = await openMenu(items, { x, y })
  return chosen ? items.flat().indexOf(chosen as (typeof items)[number][number]) : -1
})
ipc.handle('appshell:reservedKey', takeReservedKey)
ipc.handle('showPageDialog', async request => {
  const area = make('div', 'page-dialog-area')
  area.style.inset = `${bar.element.offsetHeight}px 0 0`
  body.append(area)
  questions.set(request.id, area)
  const giveFocusBack = rememberFocus()
  const answered = showPageDialog(area, request)
  focusPageDialog(area)
  const answer = await answered
  area.remove()
  giveFocusBack()
  questions.delete(request.id)
  return answer
})
ipc.on('endPageDialog', id => questions.get(id)?.querySelector('dialog')?.close())
