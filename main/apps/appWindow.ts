import { clamp } from '../../ext/clamp.ts'
import { APP_BAR_HEIGHT, type AppAction, type AppWindowStart } from '../../messages/appWindow.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NewWindowRequest } from '../../platform/pages/questions.ts'
import { handToPage } from '../../platform/reservedKeys.ts'
import type { NativeWindow, Rectangle } from '../../platform/windows/nativeWindow.ts'
import { runsPageScripts } from '../tabs/viewManager.ts'
import { mayClosePage } from '../windows/unsavedWork.ts'
import { fitInto, type SavedBounds } from '../windows/windowBounds.ts'
import { AppPage } from './appPage.ts'
import { openInBrowser } from './openInBrowser.ts'
import { openPageMenu } from './pageMenu.ts'
import type { InstalledApp } from './store.ts'

const FIRST_SIZE = { width: 1100, height: 760 }
const MINIMUM_SIZE = { width: 360, height: 240 }
/** Windows that open in the middle of the screen must not hide one another. */
const SHIFT = 24
const SHIFTS = 5
/** What stays free around a page that stands above the app's own. */
const POPUP_MARGIN = 16
export const WEB_BACKGROUND = '#ffffff'

function placeIn(area: Rectangle, saved: SavedBounds | null, openWindows: number): Rectangle {
  if (saved) return fitInto(area, saved)
  const { width, height } = fitInto(area, { ...area, ...FIRST_SIZE })
  const shift = SHIFT * (openWindows % SHIFTS)
  const x = area.x + Math.round((area.width - width) / 2) + shift
  const y = area.y + Math.round((area.height - height) / 2) + shift
  return fitInto(area, { x, y, width, height })
}

interface Popup {
  page: AppPage
  /** As the page that opened it has asked. */
  size: { width: number; height: number }
}

export interface AppWindowOptions {
  app: InstalledApp
  /** The first page, which lies in the app. */
  url: string
  /** How many windows of apps are there already. */
  openWindows: number
  startRecord(): Promise<AppWindowStart>
}

/** An installed app at work: its page below a bar of ours, and above it the pages that it has opened as pop-ups. */
export class AppWindow {
  readonly app: InstalledApp
  readonly window: NativeWindow
  readonly #main: AppPage
  #popups: Popup[] = []
  #isFullScreen = false
  #lastState = 0

  constructor({ app, url, openWindows, startRecord }: AppWindowOptions) {
    this.app = app
    // Without a window nobody knows the screen yet.
    const area = platform.windows.all().find(({ workArea }) => workArea)?.workArea
    const saved = app.bounds
    // It may have stood on another display than the known one, and fits itself into that. A maximised one does not.
    const isPlaced = saved && !(area && saved.maximized)
    this.window = platform.windows.create({
      kind: 'appWindow',
      bounds: isPlaced ? saved : placeIn(area ?? { x: 0, y: 0, ...FIRST_SIZE }, saved, openWindows),
      isMaximized: saved?.maximized ?? false,
      minimumSize: MINIMUM_SIZE,
      startRecord,
    })
    const page = platform.pages.create({
      partition: TAB_PARTITION,
      window: this.window,
      bounds: this.#area,
      runsScripts: runsPageScripts(),
      firstAddress: url,
    })
    page.setBackground(app.backgroundColor ?? WEB_BACKGROUND)
    this.#main = this.#adopt(page, app.scope, () => void this.window.closeForUser())
    page.load(url)
    this.#followWindow(openWindows)
    this.#show()
  }

  get pages(): AppPage[] {
    return [this.#main, ...this.#popups.map(({ page }) => page)]
  }

  /** Where the window would come back. */
  get bounds(): SavedBounds {
    return { ...this.window.normalBounds, maximized: this.window.state === 'maximized' }
  }

  /** Takes over a window that one of the pages asked for. In a native window of its own it would lose its opener. */
  openPopup({ adopt, size = FIRST_SIZE }: NewWindowRequest, scope: string | undefined): void {
    const view = adopt()
    view.setBackground(WEB_BACKGROUND)
    const page = this.#adopt(view, scope, async () => {
      if (await mayClosePage(view, this.window, { what: 'window' })) view.close()
    })
    this.#popups.push({ page, size })
    view.once('destroyed', () => {
      this.#popups = this.#popups.filter(popup => popup.page !== page)
      this.#layOut()
      this.#show()
    })
    this.#layOut()
    this.#show()
  }

  act(pageId: number, action: AppAction): void {
    const page = this.pages.find(({ page }) => page.id === pageId)
    if (action === 'back') page?.goBack().catch(swallow)
    if (action === 'reload') page?.reload().catch(swallow)
    if (action === 'stop') page?.page.stop().catch(swallow)
    if (action === 'open-in-browser') openInBrowser(page?.address)
    else if (action === 'close') page?.close()
    else this.#focus()
  }

  answerPermission(id: number, isAllowed: boolean): void {
    for (const { permissions } of this.pages) permissions.answer(id, isAllowed)
  }

  #adopt(view: PageView, scope: string | undefined, close: () => void): AppPage {
    const page = new AppPage(view, {
      scope,
      onChange: () => this.#pushState().catch(swallow),
      onAnswered: () => this.#focus(),
      close,
    })
    // A dead page takes no keys.
    view.on('render-process-gone', () => this.#focus())
    view.on('context-menu', (...menu) => openPageMenu(this.window, page, ...menu).catch(swallow))
    view.on('enter-html-full-screen', () => this.#setFullScreen(true))
    view.on('leave-html-full-screen', () => this.#setFullScreen(false))
    return page
  }

  #followWindow(openWindows: number): void {
    const { window, app } = this
    window.once('resize', () => {
      // One that is to be maximised can be a normal one for a moment.
      if (!window.workArea || window.state !== 'normal' || app.bounds?.maximized) return
      const wanted = placeIn(window.workArea, app.bounds, openWindows)
      const isThere = Object.entries(wanted).every(([side, value]) => window.bounds[side as 'x'] === value)
      if (!isThere) window.setBounds(wanted).catch(swallow)
    })
    window.on('resize', () => this.#layOut())
    // Again when the engine was started anew.
    window.on('loaded', () => {
      window.setTitle(app.name).catch(swallow)
      this.#show()
      // The window before it may not have told yet that it is left.
      this.#top.page.focus().catch(swallow)
      this.#pushState().catch(swallow)
    })
    window.on('focus', () => window.send('focus'))
    window.on('blur', () => window.send('blur'))
    window.on('reservedKey', async key => {
      const pressed = { alt: false, shift: false, control: false, meta: false, ...key }
      if (await window.ask('appshell:reservedKey', pressed).catch(swallow)) return
      if (!this.#top.press({ code: '', ...pressed })) handToPage(this.#top.page, key)
    })
    window.on('reloadRefused', () => this.#top.reload().catch(swallow))
    window.once('closed', () => {
      for (const { page } of this.pages) page.close()
    })
  }

  get #top(): AppPage {
    return this.#popups.at(-1)?.page ?? this.#main
  }

  /** Below the bar. */
  get #area(): Rectangle {
    const { width, height } = this.window.contentSize
    const y = this.#isFullScreen ? 0 : APP_BAR_HEIGHT
    return { x: 0, y, width, height: Math.max(0, height - y) }
  }

  #placeOf({ size }: Popup): Rectangle {
    const area = this.#area
    const width = clamp(size.width, 0, area.width - 2 * POPUP_MARGIN)
    const room = area.height - APP_BAR_HEIGHT - 2 * POPUP_MARGIN
    const height = clamp(size.height, 0, room)
    return {
      x: Math.round((area.width - width) / 2),
      y: area.y + APP_BAR_HEIGHT + POPUP_MARGIN + Math.round((room - height) / 2),
      width,
      height,
    }
  }

  #layOut(): void {
    this.#main.page.setBounds(this.#area)
    for (const popup of this.#popups) popup.page.page.setBounds(this.#placeOf(popup))
    this.#pushState().catch(swallow)
  }

  /** Of the pop-ups only the last is seen, as its bar would lie below the others. */
  #show(): void {
    if (this.window.isClosed) return
    for (const { page } of this.#popups.slice(0, -1)) page.page.detach()
    this.#main.page.attach(this.window)
    this.#top.page.attach(this.window)
    this.#focus()
  }

  /** A page that takes the keyboard brings its window to the front, which the user may have left for another. */
  #focus(): void {
    const isElsewhere = platform.windows.all().some(({ id, isFocused }) => isFocused && id !== this.window.id)
    if (!isElsewhere) this.#top.page.focus().catch(swallow)
  }

  #setFullScreen(isOn: boolean): void {
    this.#isFullScreen = isOn
    this.#layOut()
  }

  async #pushState(): Promise<void> {
    const own = ++this.#lastState
    const [main, ...popups] = await Promise.all(this.pages.map(page => page.state()))
    if (!main || own !== this.#lastState || this.window.isClosed) return
    this.window.send('appshell:state', {
      ...main,
      full: this.#isFullScreen,
      popups: popups.map((state, index) => ({ ...state, bounds: this.#placeOf(this.#popups[index]!) })),
    })
  }
}
