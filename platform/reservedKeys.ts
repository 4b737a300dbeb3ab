import { join } from 'node:path'
import { swallow } from './debug.ts'
import type { Engine } from './engine/engine.ts'
import { changePreferences } from './engine/preferences.ts'
import type { BoundKey } from './inPage/wire.ts'
import type { PageView } from './pages/pageView.ts'
import { boundKeyEvents } from './pages/remote/keyEvents.ts'
import { extensionId, runInExtension } from './services/ownExtension.ts'
import type { WindowHost } from './windows/host.ts'

/**
 * A listener in a page hears no keys while the page hangs, shows the list of a `<select>` or may run no scripts. The
 * commands of an extension come before any page, and in place of Chromium's own: so the few keys that must always
 * work are commands of an extension of ours.
 */

const NAME = 'keys'
const BINDING = 'corvellaKey'
const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'windows' }
const KEY_NAMES: Readonly<Record<string, string>> = {
  ',': 'Comma',
  '.': 'Period',
  tab: 'Tab',
  home: 'Home',
  end: 'End',
  pageup: 'PageUp',
  pagedown: 'PageDown',
  insert: 'Insert',
  delete: 'Delete',
  arrowleft: 'Left',
  arrowright: 'Right',
  arrowup: 'Up',
  arrowdown: 'Down',
}

/** What happens before the line to us is laid waits for it. */
const WORKER = `
  const waiting = []
  globalThis.tell = () => globalThis.${BINDING} && waiting.splice(0).forEach(event => ${BINDING}(JSON.stringify(event)))
  const report = event => {
    waiting.push(event)
    tell()
  }
  chrome.commands.onCommand.addListener((command, tab) => report({ command, windowId: tab?.windowId }))
  chrome.windows.onFocusChanged.addListener(windowId => report({ windowId }))`

/** Chromium's name of a press, such as "Ctrl+Shift+T"; none for one that it lets no extension have. */
function acceleratorOf({ key, control, alt, meta, shift }: BoundKey): string | undefined {
  const name = /^[a-z\d]$/.test(key) ? key.toUpperCase() : KEY_NAMES[key]
  const held = [control && 'Ctrl', alt && 'Alt', meta && 'Command'].filter(Boolean)
  if (!name || held.length !== 1 || (meta && process.platform !== 'darwin')) return undefined
  return [...held, ...(shift ? ['Shift'] : []), name].join('+')
}

/** Each press is a command of its own name. */
const commandsOf = (keys: readonly BoundKey[]) =>
  new Map(
    keys.flatMap(key => {
      const accelerator = acceleratorOf(key)
      return accelerator ? [[accelerator, key] as const] : []
    }),
  )

/** Call it before the engine starts, which reads the keys of commands from its preferences. */
export function bindReservedKeys(engineFolder: string, keys: readonly BoundKey[]): void {
  const system = SYSTEMS[process.platform] ?? 'linux'
  const extension = extensionId(NAME)
  const commands = Object.fromEntries(
    [...commandsOf(keys).keys()].map(name => [
      `${system}:${name}`,
      { command_name: name, extension, global: false },
    ]),
  )
  try {
    changePreferences(join(engineFolder, 'Default'), preferences => {
      preferences.extensions = { ...preferences.extensions, commands }
    })
  } catch (error) {
    // The engine replaces a damaged file; until the next start the pages report these keys as they do all others.
    swallow(error)
  }
}

/** The commands hold in the windows of the developer tools too, which have their own use for some of the keys. */
async function handToDevTools(
  engine: Engine,
  windowId: number | undefined,
  pressed: BoundKey,
): Promise<void> {
  const { browser } = engine
  const { key } = pressed
  const { targetInfos } = await browser.send('Target.getTargets')
  for (const { targetId, url } of targetInfos) {
    if (!url.startsWith('devtools:') || !/^[a-z]$/.test(key)) continue
    if ((await browser.send('Browser.getWindowForTarget', { targetId })).windowId !== windowId) continue
    if (key === 'w') return browser.tell('Target.closeTarget', { targetId })
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    await engine.session(sessionId).send('Input.dispatchKeyEvent', boundKeyEvents(pressed)[0])
    browser.tell('Target.detachFromTarget', { sessionId })
  }
}

/** For a page that may use the key itself. */
export function handToPage(page: PageView, pressed: BoundKey): void {
  for (const event of boundKeyEvents(pressed)) page.live?.guest.session.tell('Input.dispatchKeyEvent', event)
}

/** Raises "reservedKey" on the window in which one of the keys is pressed, and "front" on the one the user goes to. */
export function hearReservedKeys(
  engine: Engine,
  windows: WindowHost,
  folder: string,
  keys: readonly BoundKey[],
): void {
  const commands = commandsOf(keys)
  if (commands.size === 0) return

  function onEvent({ command, windowId }: { command?: string; windowId?: number }): void {
    const window = windows.all().find(each => each.engineId === windowId)
    if (command === undefined) window?.emit('front')
    const key = command && commands.get(command)
    if (!key) return
    if (window) window.emit('reservedKey', key)
    else handToDevTools(engine, windowId, key).catch(swallow)
  }

  const extension = runInExtension(engine, {
    name: NAME,
    folder,
    manifest: {
      commands: Object.fromEntries([...commands.keys()].map(name => [name, { description: name }])),
    },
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
}
