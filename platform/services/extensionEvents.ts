import { EventEmitter } from 'node:events'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { extensionId, runInExtension } from './ownExtension.ts'

/** What the engine tells nobody but extensions. It names a window by its own number. */
interface ExtensionEvents {
  /** Keys that are bound to a command were pressed. */
  command: [name: string, windowId: number | undefined]
  /** The user has gone to a window, which may be none of ours. */
  windowFocus: [windowId: number]
}

type Told = { command: string; windowId?: number } | { command?: undefined; windowId: number }

const NAME = 'events'
const BINDING = 'corvellaEvent'

/** What happens before the line to us is laid waits for it. */
const WORKER = `
  const waiting = []
  globalThis.tell = () => globalThis.${BINDING} && waiting.splice(0).forEach(event => ${BINDING}(JSON.stringify(event)))
  const report = event => {
    waiting.push(event)
    tell()
  }
  chrome.commands?.onCommand.addListener((command, tab) => report({ command, windowId: tab?.windowId }))
  chrome.windows.onFocusChanged.addListener(windowId => report({ windowId }))`

/** Whose the commands are. */
export const COMMAND_OWNER = extensionId(NAME)

/** Hears the engine through an extension of ours, which has these commands. */
export function hearExtensionEvents(
  engine: Engine,
  folder: string,
  commands: readonly string[],
): EventEmitter<ExtensionEvents> {
  const events = new EventEmitter<ExtensionEvents>()

  function onEvent(told: Told): void {
    if (told.command === undefined) events.emit('windowFocus', told.windowId)
    else events.emit('command', told.command, told.windowId)
  }

  const extension = runInExtension(engine, {
    name: NAME,
    folder,
    manifest: { commands: Object.fromEntries(commands.map(name => [name, { description: name }])) },
    worker: WORKER,
    script: '',
    async onStart(session) {
      session.on('Runtime.bindingCalled', ({ payload }) => onEvent(JSON.parse(payload)))
      // Without its worker the extension would swallow the keys.
      session.on('Inspector.targetCrashed', () => setImmediate(start))
      await Promise.all([
        session.send('Runtime.enable'),
        session.send('Runtime.addBinding', { name: BINDING }),
      ])
    },
  })
  function start(): void {
    // From its load on the extension takes the keys, and until its worker runs they would be lost.
    engine.holdPages('script', extension.call('tell').catch(swallow))
  }
  start()
  engine.on('restarted', start)
  return events
}
