import { baseOf, type LocaleMessage, type WorldStart } from '../../shared/wire.ts'
import { makeListeners, withCallback } from '../api.ts'
import { call, handle, type Names, send } from '../line.ts'
import { hearMessages, openPort } from '../messaging.ts'

const AREAS = ['local', 'sync', 'managed', 'session']
const AREA_METHODS = ['get', 'set', 'remove', 'clear', 'getBytesInUse', 'getKeys']

function makeStorage(): Names {
  const listen = () => send({ type: 'listen', name: 'storage.onChanged' })
  const all = makeListeners(listen)
  const ofArea = new Map(AREAS.map(area => [area, makeListeners(listen)]))
  handle('storage.onChanged', (changes: unknown, area: string) => {
    ofArea.get(area)?.raise(changes)
    all.raise(changes, area)
  })
  const storage: Names = { onChanged: all.event }
  for (const [area, { event }] of ofArea) {
    const use = (name: string) => withCallback((...args) => call('storage.use', area, name, args))
    storage[area] = { ...Object.fromEntries(AREA_METHODS.map(name => [name, use(name)])), onChanged: event }
  }
  return storage
}

function makeI18n({ id, language, messages }: WorldStart): Names {
  let table: Record<string, LocaleMessage> | undefined
  const predefined: Record<string, string> = {
    '@@extension_id': id,
    '@@ui_locale': language.replace('-', '_'),
  }
  return {
    getUILanguage: () => language,
    getAcceptLanguages: withCallback(async () => [...navigator.languages]),
    getMessage(name: string, substitutions: unknown = []): string {
      table ??= JSON.parse(messages) as Record<string, LocaleMessage>
      const key = String(name).toLowerCase()
      if (!Object.hasOwn(table, key)) return predefined[key] ?? ''
      const { message, placeholders = {} } = table[key]!
      const contentOf = (wanted: string) =>
        Object.entries(placeholders).find(([each]) => each.toLowerCase() === wanted.toLowerCase())?.[1]
          .content
      return message
        .replace(/\$([\w@]+)\$/g, (whole, placeholder) => contentOf(placeholder) ?? whole)
        .replace(/\$([1-9$])/g, (_, which) =>
          which === '$' ? '$' : String([substitutions].flat()[which - 1] ?? ''),
        )
    },
  }
}

/** The `chrome` of a content script. */
export function makeChrome(start: WorldStart): Names {
  const { id, manifest } = start
  const [messages, connections] = [makeListeners(), makeListeners()]
  hearMessages(messages.listeners, connections.listeners)
  const getURL = (path: unknown) => baseOf(id) + String(path).replace(/^\//, '')
  const hasStorage = Array.isArray(manifest.permissions) && manifest.permissions.includes('storage')
  return {
    runtime: {
      id,
      getURL,
      getManifest: () => structuredClone(manifest),
      onMessage: messages.event,
      onConnect: connections.event,
      sendMessage: withCallback((...args) => {
        const namesReceiver = args.length > 1 && (args[0] == null || /^[a-p]{32}$/.test(String(args[0])))
        return namesReceiver
          ? call('runtime.sendMessage', args[1], args[0])
          : call('runtime.sendMessage', args[0])
      }),
      connect: (...args: unknown[]) => openPort(args.find(arg => typeof arg === 'object' && arg)),
    },
    i18n: makeI18n(start),
    extension: { getURL, inIncognitoContext: false },
    ...(hasStorage && { storage: makeStorage() }),
  }
}
