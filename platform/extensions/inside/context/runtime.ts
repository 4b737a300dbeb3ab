import { makeEvent, method, withCallback } from '../api.ts'
import { type Callback, call, type Names, send, tell } from '../line.ts'
import { hearMessages } from '../messaging.ts'

interface EngineEvent {
  addListener(listener: Callback): void
  removeListener(listener: Callback): void
}

export type Chrome = Record<string, Names | undefined> & {
  runtime: Names & { getManifest(): Names; onMessage: EngineEvent; onConnect: EngineEvent }
}

/** What the engine forgets at each start, and by which calls it changes. */
const KEPT: Record<string, string[]> = {
  alarms: ['create', 'clear', 'clearAll', 'get', 'getAll'],
  declarativeNetRequest: [
    ...['updateDynamicRules', 'updateSessionRules', 'updateEnabledRulesets', 'updateStaticRules'],
    ...['getDynamicRules', 'getEnabledRulesets'],
  ],
}

/** Whenever it loads another extension the engine puts its own namespaces back, but for those that can't be changed. */
export function fix(object: Names, name: string, value: unknown): void {
  if (Object.getOwnPropertyDescriptor(object, name)?.configurable === false) {
    object[name] = value
    return
  }
  let current = value
  const set = (next: unknown) => {
    current = next
  }
  Object.defineProperty(object, name, { get: () => current, set, enumerable: true, configurable: false })
}

/** The engine takes the window that shows a page of the extension for its tab. */
function withoutTab(sender: unknown): unknown {
  const { tab: _tab, frameId: _frameId, ...rest } = (sender ?? {}) as Names
  return rest
}

/** The extension's pages talk through the engine; the same listeners hear its content scripts through the host. */
function shareListeners(event: EngineEvent, name: string, adapt: (listener: Callback) => Callback) {
  const listeners = new Map<Callback, Callback>()
  const [add, remove] = [event.addListener.bind(event), event.removeListener.bind(event)]
  Object.assign(event, {
    addListener(listener: Callback) {
      if (typeof listener !== 'function' || listeners.has(listener)) return
      listeners.set(listener, adapt(listener))
      add(listeners.get(listener)!)
      send({ type: 'listen', name })
    },
    removeListener(listener: Callback) {
      remove(listeners.get(listener) ?? listener)
      listeners.delete(listener)
    },
    hasListener: (listener: Callback) => listeners.has(listener),
  })
  return listeners
}

let kept: Promise<unknown> = Promise.resolve()

/** Settles when the host has every change that was made before. */
export const whenKept = (): Promise<unknown> => kept

/** No call sees the state before the host has put it back, and no change is reported done before the host has it. */
function keepAcrossStarts(chrome: Chrome): void {
  let restored: Promise<unknown> | undefined
  for (const [space, names] of Object.entries(KEPT)) {
    const namespace = chrome[space]
    if (!namespace) continue
    for (const name of names) {
      const original = (namespace[name] as Callback).bind(namespace)
      const act = async (args: unknown[]) => {
        restored ??= call('kept.whenRestored')
        await restored
        const result = await original(...args)
        if (!name.startsWith('get')) await call('kept.changed', space)
        return result
      }
      namespace[name] = withCallback((...args) => {
        const result = act(args)
        kept = Promise.allSettled([kept, result])
        return result
      })
    }
    fix(chrome, space, namespace)
  }
}

function reportSessionAccess(session: Names | undefined): void {
  if (!session) return
  const original = (session.setAccessLevel as Callback).bind(session)
  session.setAccessLevel = withCallback(async options => {
    await original(options)
    await call('storage.setSessionAccess', options)
  })
}

export function takeOverRuntime(chrome: Chrome, manifest: Names): void {
  const { runtime } = chrome
  // To the engine every start is an install; the host knows better.
  for (const name of ['onInstalled', 'onStartup']) Object.assign(runtime[name]!, makeEvent(`runtime.${name}`))
  Object.assign(runtime, {
    getManifest: () => structuredClone(manifest),
    reload: () => tell('runtime.reload'),
    openOptionsPage: method('runtime.openOptionsPage'),
    getContexts: method('runtime.getContexts'),
  })
  hearMessages(
    shareListeners(
      runtime.onMessage,
      'runtime.onMessage',
      listener => (message, sender, respond) => listener(message, withoutTab(sender), respond),
    ),
    shareListeners(runtime.onConnect, 'runtime.onConnect', listener => port => {
      Reflect.defineProperty(port as object, 'sender', { value: withoutTab((port as Names).sender) })
      return listener(port)
    }),
  )
  fix(chrome, 'runtime', runtime)
  // The engine would delete the extension's storage, and we would go on listing it.
  if (chrome.management) chrome.management.uninstallSelf = method('management.uninstallSelf')

  const no = withCallback(async () => false)
  const extension = Object.assign(chrome.extension ?? {}, {
    isAllowedFileSchemeAccess: no,
    isAllowedIncognitoAccess: no,
  })
  fix(
    chrome,
    'extension',
    manifest.manifest_version === 2 ? Object.assign(extension, { getURL: runtime.getURL }) : extension,
  )
  reportSessionAccess(chrome.storage?.session as Names | undefined)
  keepAcrossStarts(chrome)
}
