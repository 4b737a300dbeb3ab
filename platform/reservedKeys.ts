import { join } from 'node:path'
import { swallow } from './debug.ts'
import type { Engine } from './engine/engine.ts'
import { changePreferences } from './engine/preferences.ts'
import type { BoundKey } from './inPage/wire.ts'
import { callWindow } from './pages/guest.ts'
import type { PageView } from './pages/pageView.ts'
import { boundKeyEvents } from './pages/remote/keyEvents.ts'
import type { Session } from './protocol/session.ts'
import { COMMAND_OWNER, type hearExtensionEvents } from './services/extensionEvents.ts'
import { windowManager } from './services/windowManager.ts'
import type { WindowHost } from './windows/host.ts'
import type { NativeWindow } from './windows/nativeWindow.ts'
import { noteEnter } from './windows/realEnter.ts'

/**
 * A listener in a page hears no keys while the page hangs, shows the list of a `<select>` or may run no scripts. The
 * commands of an extension come before any page, and in place of Chromium's own: so the few keys that must always
 * work are commands of an extension of ours.
 */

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
  const commands = Object.fromEntries(
    [...commandsOf(keys).keys()].map(name => [
      `${system}:${name}`,
      { command_name: name, extension: COMMAND_OWNER, global: false },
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

/**
 * The commands hold in the engine's own windows too: those of extensions, and those of the developer tools, which have
 * their own use for some of the keys.
 */
async function handToEngineWindow(
  engine: Engine,
  windowId: number | undefined,
  pressed: BoundKey,
): Promise<void> {
  const { browser } = engine
  const { key } = pressed
  const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'page' }] })
  for (const { targetId, url } of targetInfos) {
    const isMeant = url.startsWith('devtools:')
      ? /^[a-z]$/.test(key)
      : url.startsWith('chrome-extension:') && key === 'w'
    if (!isMeant) continue
    // A hidden page has no window.
    const place = await browser.send('Browser.getWindowForTarget', { targetId }).catch(swallow)
    if (place?.windowId !== windowId) continue
    const session = await engine.attach(targetId)
    // The page may ask first.
    if (key === 'w') await session.send('Page.close')
    else await session.send('Input.dispatchKeyEvent', boundKeyEvents(pressed)[0])
    engine.detach(session)
  }
}

/** For a page that may use the key itself. */
export function handToPage(page: PageView, pressed: BoundKey): void {
  for (const event of boundKeyEvents(pressed)) page.live?.guest.session.tell('Input.dispatchKeyEvent', event)
}

const hasTaken = new WeakSet<Session>()

/** What the display does better than an extension. */
export async function takeKeysFromDisplay(window: NativeWindow, keys: readonly BoundKey[]): Promise<void> {
  if (window.kind !== 'window' || hasTaken.has(window.session)) return
  hasTaken.add(window.session)
  await windowManager.whileOpen(window, async (display, id, end) => {
    // No extension can have a function key: the display keeps those from the engine.
    const raise = (key: BoundKey) => window.emit('reservedKey', key)
    for (const key of keys) {
      const [, number] = /^f(\d+)$/.exec(key.key) ?? []
      if (number)
        display.takeKey(id, { ...key, number: Number(number) }, () => raise(key), end).catch(swallow)
    }

    // What is typed after a key that opens a field waits until the interface has the keyboard: a page that has just taken
    // the place of another would lose it.
    const opening = keys.filter(({ key, opensField }) => opensField && key.length === 1)
    async function raiseCaught(key: BoundKey): Promise<void> {
      // What was typed before it goes through the engine, which takes longer.
      await callWindow(window, 'keysHaveCome').catch(swallow)
      raise(key)
    }
    const hearing = { onCaught: raiseCaught, onEnter: () => noteEnter(window) }
    const letGo = await display.holdAfter(id, opening, hearing, end).catch(swallow)
    async function letGoInTime({ opensField }: BoundKey): Promise<void> {
      if (!opensField) return
      await callWindow(window, 'keyboardComes').catch(swallow)
      letGo?.()
    }
    window.on('reservedKey', letGoInTime)
    await end
    window.off('reservedKey', letGoInTime)
  })
}

/** The names under which an extension of ours hears these presses. */
export const commandNames = (keys: readonly BoundKey[]): string[] => [...commandsOf(keys).keys()]

/** Raises "reservedKey" on the window in which one of the keys is pressed. */
export function raiseReservedKeys(
  engine: Engine,
  windows: WindowHost,
  events: ReturnType<typeof hearExtensionEvents>,
  keys: readonly BoundKey[],
): void {
  const commands = commandsOf(keys)
  events.on('command', (name, windowId) => {
    const key = commands.get(name)
    if (!key) return
    const window = windows.withEngineId(windowId)
    if (window) window.emit('reservedKey', key)
    else handToEngineWindow(engine, windowId, key).catch(swallow)
  })
}
