import { clamp } from '../../ext/clamp.ts'
import { addressFor } from '../../ext/history/steps.ts'
import { isPressed, keyOf, type PressedKey } from '../../ext/keyMap/combination.ts'
import { errorPageFor } from '../../ext/netErrors/errorPage.ts'
import { isViewable, PDF_VIEWER, viewerAddress } from '../../ext/viewers/addresses.ts'
import type { AppPageState } from '../../messages/appWindow.ts'
import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { opensInPDFViewer } from '../downloads/fileView.ts'
import { neighbours } from '../neighbours.ts'
import { watchForCrashes } from '../tabs/crashedPage.ts'
import { canStepBack, stepBack, stepForward } from '../tabs/historySteps.ts'
import { openInBrowser } from './openInBrowser.ts'
import { type PermissionPrompts, queuePermissions } from './permissionPrompts.ts'
import { inScope, placeOf } from './values.ts'

/** One step of the zoom keys is half a level, and a level a fifth. */
const ZOOM_BASE = 1.2
const ZOOM_STEP = 0.5
const ZOOM_LEVELS = { smallest: -8, largest: 9 }
const ZOOM_FACTORS = { smallest: 0.25, largest: 5 }

/** So many tabs may a script open in this time, in ms, without the user's doing. */
const MAX_LED_OUT = 3
const LED_OUT_WINDOW = 20_000

/** How far the wheel turns for a step of zoom. */
const WHEEL_STEP = 50

const isMac = process.platform === 'darwin'

const PAGE_EVENTS = [
  'did-navigate',
  'did-navigate-in-page',
  'did-start-loading',
  'did-stop-loading',
  'did-finish-load',
  'page-title-updated',
  'render-process-gone',
] as const

export interface AppPageOptions {
  /** Where the app's addresses begin; nothing for a page that may go anywhere, such as a sign-in. */
  scope: string | undefined
  onChange(): void
  /** The page has no question left, and can have the keyboard back. */
  onAnswered(): void
  close(): void
}

const ACTIONS: [combinations: string[], run: (page: AppPage) => void][] = [
  [['mod+r', 'f5', 'shift+f5'], page => page.reload().catch(swallow)],
  [['shift+mod+r', 'mod+f5'], page => page.reload('ignoringCache').catch(swallow)],
  [['alt+left'], page => page.goBack().catch(swallow)],
  [['alt+right'], ({ page }) => stepForward(page).catch(swallow)],
  [['mod+w'], page => page.close()],
  [['shift+mod+i', 'f12'], ({ page }) => page.toggleDevTools().catch(swallow)],
  [['mod+=', 'mod+plus', 'shift+mod+plus'], page => page.zoomBy(1)],
  [['mod+-'], page => page.zoomBy(-1)],
  [['mod+0'], page => page.zoomBy(0)],
]
const BOUND_KEYS = ACTIONS.flatMap(([combinations]) => combinations).map(combination => ({
  ...keyOf(combination, isMac),
  isHidden: true,
}))

/** A page in an app's window, with what a browser window does for its tabs. */
export class AppPage {
  readonly page: PageView
  readonly permissions: PermissionPrompts
  readonly #options: AppPageOptions
  #turned = 0
  /** When, since the user's last press. */
  #ledOut: number[] = []

  constructor(page: PageView, options: AppPageOptions) {
    this.page = page
    this.#options = options
    const { scope, onChange, onAnswered, close } = options
    this.permissions = queuePermissions(page, onChange, onAnswered)
    page.setFrameFlag('app-links', scope ? { within: placeOf(scope) } : {})
    page.setBoundKeys(BOUND_KEYS)
    neighbours.corvSiteZoom?.follow(page)

    for (const event of PAGE_EVENTS) page.on(event, onChange)
    page.on('close-requested', close)
    page.on('did-fail-load', (code, _description, url, isMainFrame) => {
      if (!isMainFrame || !url || code === 0 || code === ABORTED) return
      page.showInstead(errorPageFor(code, url)).catch(swallow)
    })
    page.on('did-navigate', url => {
      if (isViewable(url) && opensInPDFViewer(page)) page.load(viewerAddress(PDF_VIEWER, url))
    })
    watchForCrashes(page)
    const forgive = () => {
      this.#ledOut = []
    }
    page.on('input-event', forgive)
    page.on('before-input-event', input => {
      if (input.type !== 'keyDown') return
      forgive()
      this.press(input)
    })
  }

  /** What the user asked for, also while a page of ours stands in its place. */
  get address(): string {
    return addressFor(this.page.url)
  }

  async state(): Promise<AppPageState> {
    const { page, permissions, address } = this
    const { scope } = this.#options
    const { host, protocol } = URL.canParse(address) ? new URL(address) : { host: '', protocol: '' }
    const isEmpty = address === '' || protocol === 'about:'
    return {
      page: page.id,
      canGoBack: await canStepBack(page),
      loading: page.isLoading(),
      outOfScope: !scope || !(isEmpty || inScope(address, scope)),
      host,
      secure: protocol === 'https:',
      perm: permissions.shown,
    }
  }

  /** Does what a press stands for in an app; false when it is the page's own. */
  press(pressed: PressedKey): boolean {
    const isThis = (combination: string) => isPressed(combination, pressed, isMac)
    const run = ACTIONS.find(([combinations]) => combinations.some(isThis))?.[1]
    run?.(this)
    return run !== undefined
  }

  /** Shows an address out of the app in the browser. */
  leadOut(url: string): void {
    this.#ledOut = this.#ledOut.filter(time => Date.now() - time < LED_OUT_WINDOW)
    if (this.#ledOut.length >= MAX_LED_OUT) return
    this.#ledOut.push(Date.now())
    openInBrowser(url)
  }

  async goBack(): Promise<void> {
    await stepBack(this.page)
  }

  async reload(how?: 'ignoringCache'): Promise<void> {
    if (how) await this.page.reloadIgnoringCache()
    else await this.page.reload()
  }

  zoomBy(steps: number): void {
    const { page } = this
    const level = steps === 0 ? 0 : Math.log(page.zoomFactor) / Math.log(ZOOM_BASE) + steps * ZOOM_STEP
    const factor = ZOOM_BASE ** clamp(level, ZOOM_LEVELS.smallest, ZOOM_LEVELS.largest)
    page.zoomFactor = clamp(factor, ZOOM_FACTORS.smallest, ZOOM_FACTORS.largest)
    neighbours.corvSiteZoom?.remember(page)
  }

  /** With Control or Command held the wheel zooms. */
  turnWheel({ deltaY, ctrlKey, metaKey, defaultPrevented }: Record<string, unknown>): void {
    if (defaultPrevented || !(isMac ? metaKey : ctrlKey) || !Number.isFinite(deltaY)) return
    this.#turned += Number(deltaY)
    if (Math.abs(this.#turned) < WHEEL_STEP) return
    this.zoomBy(-Math.sign(this.#turned))
    this.#turned = 0
  }

  close(): void {
    this.#options.close()
  }
}
