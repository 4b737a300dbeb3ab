import type { EventEmitter } from 'node:events'
import { swallow } from '../debug.ts'
import type { Session } from '../protocol/session.ts'
import type { WindowHost } from '../windows/host.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { ManagedWindow } from './windowManager.ts'

export type ThemeSource = 'dark' | 'light' | 'system'

/** Whether the interface and the pages are shown in dark colours. */
export interface NativeTheme {
  source: ThemeSource
  /** Unknown only while the system decides and no window has told its choice yet. */
  readonly shouldUseDarkColors: boolean | undefined
  onChange(listener: () => void): () => void
  /** Lets a tab's page follow, too. Every window's interface does so by itself. */
  applyTo(page: Session): void
}

/** Those of the developer tools. */
type ToolsWindows = EventEmitter<{ opened: [window: ManagedWindow]; closed: [window: ManagedWindow] }>

const emulate = (source: ThemeSource) => `import('devtools://devtools/bundled/core/common/common.js').then(
  async ({ Settings: { Settings } }) => {
    const name = 'emulated-css-media-feature-prefers-color-scheme'
    const isThere = () => Settings.hasInstance() && Settings.instance().moduleSettings.has(name)
    while (!isThere()) await new Promise(resolve => setTimeout(resolve, 50))
    Settings.instance().moduleSetting(name).set('${source === 'system' ? '' : source}')
  })`

/** Made before the first window, since windows join when they open. */
export function createNativeTheme(windows: WindowHost, toolsWindows: ToolsWindows): NativeTheme {
  const pages = new Set<Session>()
  const watched = new WeakSet<NativeWindow>()
  const listeners = new Set<() => void>()
  let source: ThemeSource = 'system'
  let systemIsDark: boolean | undefined
  let lastTold: boolean | undefined

  const shouldUseDarkColors = () => (source === 'system' ? systemIsDark : source === 'dark')

  function tellChange(): void {
    const isDark = shouldUseDarkColors()
    if (isDark === lastTold) return
    lastTold = isDark
    for (const listener of listeners) listener()
  }

  function show(page: Session): void {
    const features = source === 'system' ? [] : [{ name: 'prefers-color-scheme', value: source }]
    page.tell('Emulation.setEmulatedMedia', { features })
  }

  function applyTo(page: Session): void {
    pages.add(page)
    page.onEnd(() => pages.delete(page))
    if (source !== 'system') show(page)
  }

  async function readSystem(window: NativeWindow): Promise<void> {
    const isDark = await window.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`).catch(swallow)
    if (typeof isDark !== 'boolean') return
    systemIsDark = isDark
    tellChange()
  }

  /**
   * A window also reports the colours that it was told to use. So it is asked again, and only while the system
   * decides: the question comes after our colours were taken back, and its answer is the system's own choice.
   */
  function onReport(window: NativeWindow, isDark: boolean): void {
    if (source === 'system') readSystem(window)
    // A new document that our colours have not reached.
    else if (isDark !== (source === 'dark')) show(window.session)
  }

  // The developer tools take our colours from their page, but for those that they are told to show.
  toolsWindows.on('opened', window => {
    window.evaluate(emulate(source)).catch(swallow)
  })
  toolsWindows.on('closed', () => {
    for (const page of pages) show(page)
  })
  windows.onPage(window => {
    applyTo(window.session)
    if (watched.has(window)) return
    watched.add(window)
    window.on('theme', isDark => onReport(window, isDark))
  })

  return {
    get source() {
      return source
    },
    set source(wanted) {
      if (wanted === source) return
      source = wanted
      for (const page of pages) show(page)
      const [window] = windows.all()
      if (window && source === 'system') readSystem(window)
      tellChange()
    },
    get shouldUseDarkColors() {
      return shouldUseDarkColors()
    },
    onChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    applyTo,
  }
}
