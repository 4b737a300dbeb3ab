import { asRecord } from '../../util/json.ts'
import { contentPlacesOf } from '../contentScripts.ts'
import { CrxError, type Extension } from '../extension.ts'
import { require_ } from './access.ts'
import type { Methods } from './caller.ts'

/** The engine keeps an extension's storage. Content scripts reach it through here. */

const METHODS: unknown[] = ['get', 'set', 'remove', 'clear', 'getBytesInUse', 'getKeys']
const ALWAYS_OPEN: unknown[] = ['local', 'sync', 'managed']

const withOpenSession = new WeakSet<Extension>()

const isOpen = (ext: Extension, area: unknown) =>
  ALWAYS_OPEN.includes(area) || (area === 'session' && withOpenSession.has(ext))

export const useStorage: Methods[string] = ({ ext }, area, method, args) => {
  require_(ext, 'storage')
  if (!isOpen(ext, area) || !METHODS.includes(method) || !Array.isArray(args)) {
    throw new CrxError('Access to storage is not allowed from this context.')
  }
  return ext.callEngine(`storage.${area}.${method}`, ...args)
}

export const setSessionAccess: Methods[string] = ({ ext }, options) => {
  if (asRecord(options).accessLevel === 'TRUSTED_AND_UNTRUSTED_CONTEXTS') withOpenSession.add(ext)
  else withOpenSession.delete(ext)
}

export function tellStorageChanged(ext: Extension, changes: unknown, area: string): void {
  if (!isOpen(ext, area)) return
  for (const { world } of contentPlacesOf(ext)) {
    if (world.line.listening.has('storage.onChanged')) world.line.tell('storage.onChanged', changes, area)
  }
}
