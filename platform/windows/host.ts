import { readFileSync } from 'node:fs'
import { APP_ORIGIN } from '../engine/app.ts'
import type { Engine } from '../engine/engine.ts'
import { NativeWindow, type WindowOptions } from './nativeWindow.ts'

export interface WindowHost {
  create(options: WindowOptions): NativeWindow
  all(): NativeWindow[]
}

/**
 * Makes windows and hands each its page. Every new top-level page of the engine stops before its first script; the
 * number at the end of its address tells whose it is.
 *
 * `pageScriptFile` is the layer's half that runs in the interface page.
 */
export async function hostWindows(engine: Engine, pageScriptFile: string): Promise<WindowHost> {
  const pageScript = readFileSync(pageScriptFile, 'utf8')
  const windows = new Map<number, NativeWindow>()
  let lastId = 0

  function ownerOf(url: string): NativeWindow | undefined {
    const id = url.startsWith(`${APP_ORIGIN}/`) ? /#(\d+)$/.exec(url)?.[1] : undefined
    return id ? windows.get(Number(id)) : undefined
  }

  async function watchPages(): Promise<void> {
    const { browser } = engine
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (!waitingForDebugger) return
      const session = engine.session(sessionId)
      const owner = ownerOf(targetInfo.url)
      if (owner) owner.adopt(session, targetInfo.targetId)
      else session.tell('Runtime.runIfWaitingForDebugger')
    })
    await browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }, { type: 'app' }],
    })
  }

  await watchPages()
  engine.on('restarted', async () => {
    await watchPages()
    for (const window of windows.values()) window.open()
  })

  return {
    create(options) {
      const window = new NativeWindow(engine, pageScript, ++lastId, options)
      windows.set(window.id, window)
      window.once('closed', () => windows.delete(window.id))
      window.open()
      return window
    },
    all: () => [...windows.values()],
  }
}
