import { readFileSync } from 'node:fs'
import type { Protocol } from 'devtools-protocol'
import type { WindowKind } from '../../messages/define.ts'
import { swallow } from '../debug.ts'
import { APP_ORIGIN } from '../engine/app.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import { NativeWindow, type WindowOptions } from './nativeWindow.ts'

export interface WindowHost {
  create<Kind extends WindowKind = 'window'>(options: WindowOptions<Kind>): NativeWindow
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
  const opening = new Set<NativeWindow>()
  let lastId = 0

  function ownerOf(url: string): NativeWindow | undefined {
    const id = url.startsWith(`${APP_ORIGIN}/`) ? /#(\d+)$/.exec(url)?.[1] : undefined
    return id ? windows.get(Number(id)) : undefined
  }

  /**
   * New pages stop before their first script while this is on. It also stops for good whatever window a tab's page
   * opens meanwhile, so it is on only for as long as it takes to make one of ours.
   */
  const holdNewPages = (isOn: boolean) =>
    engine.browser.send('Target.setAutoAttach', {
      autoAttach: isOn,
      waitForDebuggerOnStart: isOn,
      flatten: true,
      ...(isOn && { filter: [{ type: 'page' }, { type: 'app' }] }),
    })

  function watchPages(): void {
    const { browser } = engine
    opening.clear()
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (waitingForDebugger) onHeld(engine.session(sessionId), targetInfo).catch(swallow)
    })
  }

  async function onHeld(held: Session, { targetId, url }: Protocol.Target.TargetInfo): Promise<void> {
    const owner = ownerOf(url)
    if (owner) {
      // The session that holds the page ends with the holding.
      const { sessionId } = await engine.browser.send('Target.attachToTarget', { targetId, flatten: true })
      owner.adopt(engine.session(sessionId), targetId)
      opening.delete(owner)
    }
    held.tell('Runtime.runIfWaitingForDebugger')
    if (opening.size === 0) await holdNewPages(false)
  }

  async function open(window: NativeWindow): Promise<void> {
    opening.add(window)
    // An engine that dies meanwhile is started again, and opens its windows then.
    await holdNewPages(true).catch(swallow)
    await window.open()
  }

  watchPages()
  engine.on('restarted', () => {
    watchPages()
    for (const window of windows.values()) open(window)
  })

  return {
    create(options) {
      const window = new NativeWindow(engine, pageScript, ++lastId, options)
      windows.set(window.id, window)
      window.once('closed', () => windows.delete(window.id))
      // What the page starts from may depend on the window that the caller is about to get.
      queueMicrotask(() => open(window))
      return window
    },
    all: () => [...windows.values()],
  }
}
