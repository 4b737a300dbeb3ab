import { SIGN_IN_BAR_HEIGHT } from '../../messages/windows/signInWindow.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import { windowManager } from '../../platform/services/windowManager.ts'
import type { NativeWindow, Rectangle } from '../../platform/windows/nativeWindow.ts'
import { settings } from '../settings/settings.ts'
import { fitInto } from './windowBounds.ts'

export interface SignInWindowOptions {
  /** Stays, whatever the page calls itself. */
  title: string
  /** One of the service's own: tabs must not see its cookies. */
  partition: string
  width: number
  height: number
  /** The window stays above this one and closes with it. */
  parent?: NativeWindow
  /** Where the page may go; everywhere without it. */
  mayLoad?(url: string): boolean
}

const MINIMUM_SIZE = { width: 320, height: 350 }

/** The engine takes the choice at its start. */
let hasBar = true

function over(parent: NativeWindow | undefined, width: number, height: number): Rectangle {
  if (!parent) return { x: 0, y: 0, width, height }
  const { state, workArea = parent.bounds } = parent
  // The size of a window follows its state only later.
  const bounds = state === 'normal' ? parent.bounds : workArea
  const x = Math.round(bounds.x + (bounds.width - width) / 2)
  const y = Math.round(bounds.y + (bounds.height - height) / 2)
  return fitInto(workArea, { x, y, width, height })
}

/**
 * A small window with one web page and nothing else. It is no browser window: its page is no tab, opens no windows
 * and starts no programs. The page is empty until the caller loads an address, and ends with the window.
 */
export function openSignInWindow(options: SignInWindowOptions): { window: NativeWindow; page: PageView } {
  const { title, partition, width, height, mayLoad } = options
  const parent = options.parent?.isClosed ? undefined : options.parent
  const window = platform.windows.create({
    kind: 'signInWindow',
    bounds: over(parent, width, height),
    minimumSize: MINIMUM_SIZE,
    async startRecord() {
      await platform.helper.proxyInForce()
      return { title, hasBar, isDark: settings.get('darkThemeIsActive') === true }
    },
  })

  const pageBounds = (): Rectangle => {
    const y = hasBar ? SIGN_IN_BAR_HEIGHT : 0
    return { x: 0, y, width: window.contentSize.width, height: window.contentSize.height - y }
  }
  const page = platform.pages.create({ partition, window, bounds: pageBounds(), mayLoad, isConfined: true })
  const close = () => void window.close()

  window.on('loaded', () => {
    page.attach(window)
    page.focus().catch(swallow)
    window
      .setTitle(title)
      .then(() => parent && windowManager.setParent(window, parent))
      .catch(swallow)
  })
  window.on('resize', () => page.setBounds(pageBounds()))
  page.once('dom-ready', () => page.setBackground('#fff'))
  page.on('close-requested', close)
  window.on('reservedKey', ({ key }) => {
    if (key === 'w') close()
  })
  parent?.once('closed', close)
  window.once('closed', () => {
    parent?.off('closed', close)
    page.close()
  })
  return { window, page }
}

export function initialize(): void {
  hasBar = settings.get('useSeparateTitlebar') !== true
  handle('closeSignInWindow', (_, window) => void window.close())
}
