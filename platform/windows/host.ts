import { readFileSync } from 'node:fs'
import type { WindowKind } from '../../messages/define.ts'
import { askedOnce } from '../askedOnce.ts'
import type { Engine } from '../engine/engine.ts'
import { NativeWindow, type WindowOptions } from './nativeWindow.ts'

export interface WindowHost {
  create<Kind extends WindowKind = 'window'>(options: WindowOptions<Kind>): NativeWindow
  all(): NativeWindow[]
  /** The one with this number of the engine's; none for a window that is not ours. */
  withEngineId(id: number | undefined): NativeWindow | undefined
  /** Asked when the user closes a window, by whichever way. */
  askBeforeClosing(ask: (window: NativeWindow) => Promise<boolean>): void
  /** Told of each new page of a window before its document is there. */
  onPage(listener: (window: NativeWindow) => void): void
}

/** Makes windows. `pageScriptFile` is the layer's half that runs in the interface page. */
export function hostWindows(engine: Engine, pageScriptFile: string): WindowHost {
  const pageScript = readFileSync(pageScriptFile, 'utf8')
  const windows = new Map<number, NativeWindow>()
  const pageListeners: ((window: NativeWindow) => void)[] = []
  let mayClose = async (_window: NativeWindow): Promise<boolean> => true
  let lastId = 0

  engine.on('restarted', () => {
    for (const window of windows.values()) window.open()
  })

  return {
    create(options) {
      const window = new NativeWindow(engine, pageScript, ++lastId, options)
      window.mayClose = askedOnce(() => mayClose(window))
      windows.set(window.id, window)
      window.once('closed', () => windows.delete(window.id))
      window.on('page', () => {
        for (const listener of pageListeners) listener(window)
      })
      // What the page starts from may depend on the window that the caller is about to get.
      queueMicrotask(() => window.open())
      return window
    },
    all: () => [...windows.values()],
    withEngineId: id =>
      id === undefined ? undefined : [...windows.values()].find(({ engineId }) => engineId === id),
    askBeforeClosing(ask) {
      mayClose = ask
    },
    onPage: listener => void pageListeners.push(listener),
  }
}
