import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import type { Collection } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import type { Secrets } from '../../platform/services/secrets.ts'
import { asRecord, asText } from '../util/json.ts'
import type { OldRows, StoredShadow, SyncFiles } from './context.ts'
import type { RemoteData, Shadow, ShadowEntry, StoreState } from './records.ts'
import { readState } from './state.ts'

/** Writes the whole file or leaves the old one. */
export type WriteFile = (file: string, text: string) => Promise<void>

async function writeWhole(file: string, text: string): Promise<void> {
  const { default: writeFileAtomic } = await import('write-file-atomic')
  await writeFileAtomic(file, text, { mode: 0o600 })
}

type StoredEntry = [m: number, hash: string, deleted: 0 | 1, seen: 0 | 1, extra: number]

const toStored = ({ m, hash, deleted, seen, extra }: ShadowEntry): StoredEntry => [
  m,
  hash,
  deleted ? 1 : 0,
  seen ? 1 : 0,
  extra,
]

function shadowFromJson(stored: unknown): StoredShadow | undefined {
  if (!isRecord(stored) || !isRecord(stored.items)) return undefined
  const items: Shadow = new Map()
  for (const [key, entry] of Object.entries(stored.items)) {
    if (!Array.isArray(entry) || entry.length < 4 || !Number.isFinite(entry[0])) continue
    const [m, hash, deleted, seen, extra] = entry
    items.set(key, {
      m,
      hash: asText(hash),
      deleted: Boolean(deleted),
      seen: Boolean(seen),
      extra: Number(extra) || 0,
    })
  }
  const { id, changes } = asRecord(stored.store)
  const store: StoreState | null =
    typeof id === 'string' && typeof changes === 'number' ? { id, changes } : null
  return { items, store }
}

function remoteFromJson(stored: unknown): RemoteData | undefined {
  if (!isRecord(stored)) return undefined
  const { tabs, extOffers, pagebotPending } = stored
  return {
    tabs: asRecord(tabs) as RemoteData['tabs'],
    extOffers: asRecord(extOffers) as RemoteData['extOffers'],
    pagebotPending: isRecord(pagebotPending) ? (pagebotPending as never) : null,
  }
}

function oldRowsFromJson(stored: unknown): OldRows | undefined {
  const { keyCheck, ofOldKey, ofNewKey } = asRecord(stored)
  return typeof keyCheck === 'string' && isRecord(ofOldKey) && isRecord(ofNewKey)
    ? { keyCheck, ofOldKey, ofNewKey }
    : undefined
}

/**
 * The folder of one profile's sync. All but the state is encrypted: the keys of a shadow are the addresses of pages.
 */
export function openSyncFiles(
  folder: string,
  secrets: Pick<Secrets, 'encrypt' | 'decrypt'>,
  writeFile: WriteFile = writeWhole,
): SyncFiles {
  const pathOf = (name: string) => join(folder, name)
  const shadowFile = (collection: Collection) => `shadow-${collection}.bin`
  const legacyShadowFile = (collection: Collection) => `shadow-${collection}.json`
  const remove = (name: string) => rm(pathOf(name), { force: true })

  async function write(name: string, text: string): Promise<void> {
    await mkdir(folder, { recursive: true })
    await writeFile(pathOf(name), text)
  }

  const writeSecret = async (name: string, value: unknown) =>
    write(name, await secrets.encrypt(JSON.stringify(value)))

  /** Nothing for a file that is missing or damaged, or was written by another user of the computer. */
  async function read<Value>(
    name: string,
    parse: (stored: unknown) => Value | undefined,
    decrypt: (text: string) => Promise<string> = secrets.decrypt,
  ): Promise<Value | undefined> {
    try {
      return parse(JSON.parse(await decrypt(await readFile(pathOf(name), 'utf8'))))
    } catch (error) {
      return swallow(error)
    }
  }

  const files: SyncFiles = {
    loadState: () => read('state.json', readState, async text => text),
    saveState: state => write('state.json', JSON.stringify(state, undefined, 2)),

    loadSecret: () =>
      read('secret.bin', stored => {
        const { token, syncKey } = asRecord(stored)
        return { token: asText(token) || null, syncKey: asText(syncKey) || null }
      }),
    saveSecret: secret =>
      secret.token || secret.syncKey ? writeSecret('secret.bin', secret) : remove('secret.bin'),

    loadRemote: () => read('remote.bin', remoteFromJson),
    saveRemote: remote => writeSecret('remote.bin', remote),
    removeRemote: () => remove('remote.bin'),

    loadOldRows: () => read('old-rows.bin', oldRowsFromJson),
    saveOldRows: rows => writeSecret('old-rows.bin', rows),
    removeOldRows: () => remove('old-rows.bin'),

    async loadShadow(collection) {
      const known = await read(shadowFile(collection), shadowFromJson)
      if (known) return known
      const legacy = await read(legacyShadowFile(collection), shadowFromJson, async text => text)
      if (legacy) await files.saveShadow(collection, legacy)
      return legacy
    },
    async saveShadow(collection, { items, store }) {
      const entries = [...items].map(([key, entry]) => [key, toStored(entry)])
      await writeSecret(shadowFile(collection), { v: 2, items: Object.fromEntries(entries), store })
      await remove(legacyShadowFile(collection))
    },
    async removeShadow(collection) {
      await Promise.all([remove(shadowFile(collection)), remove(legacyShadowFile(collection))])
    },
  }
  return files
}
