import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import type { Collection } from '../../messages/sync.ts'
import { swallow } from '../../platform/debug.ts'
import type { Secrets } from '../../platform/services/secrets.ts'
import { asRecord, asText } from '../util/json.ts'
import { oneAtATime } from '../util/overlap.ts'
import type { OldRows, SyncFiles } from './context.ts'
import type { RemoteData } from './records.ts'
import { shadowFromFile, shadowToFile } from './shadowFile.ts'
import { readState } from './state.ts'

/** Writes the whole file or leaves the old one. */
export type WriteFile = (file: string, content: string | Buffer) => Promise<void>

async function writeWhole(file: string, content: string | Buffer): Promise<void> {
  const { default: writeFileAtomic } = await import('write-file-atomic')
  await writeFileAtomic(file, content, { mode: 0o600 })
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
  /** Some requests go on beside others: of two versions of a file, the later one has to stay. */
  const inOrder = oneAtATime()
  const remove = (name: string) => inOrder(() => rm(pathOf(name), { force: true }))

  const write = (name: string, content: string | Buffer | (() => Promise<string>)) =>
    inOrder(async () => {
      await mkdir(folder, { recursive: true })
      await writeFile(pathOf(name), typeof content === 'function' ? await content() : content)
    })

  function writeSecret(name: string, value: unknown): Promise<void> {
    const text = JSON.stringify(value)
    return write(name, () => secrets.encrypt(text))
  }

  /** Nothing for a file that is missing or damaged, or was written by another user of the computer. */
  async function read<Value>(
    name: string,
    parse: (text: string) => Promise<Value | undefined>,
  ): Promise<Value | undefined> {
    try {
      return await parse(await readFile(pathOf(name), 'utf8'))
    } catch (error) {
      return swallow(error)
    }
  }

  const readSecret = <Value>(name: string, from: (stored: unknown) => Value | undefined) =>
    read(name, async text => from(JSON.parse(await secrets.decrypt(text))))

  const files: SyncFiles = {
    loadState: () => read('state.json', async text => readState(JSON.parse(text))),
    saveState: state => write('state.json', JSON.stringify(state, undefined, 2)),

    loadSecret: () =>
      readSecret('secret.bin', stored => {
        const { token, syncKey } = asRecord(stored)
        return { token: asText(token) || null, syncKey: asText(syncKey) || null }
      }),
    saveSecret: secret =>
      secret.token || secret.syncKey ? writeSecret('secret.bin', secret) : remove('secret.bin'),

    loadRemote: () => readSecret('remote.bin', remoteFromJson),
    saveRemote: remote => writeSecret('remote.bin', remote),
    removeRemote: () => remove('remote.bin'),

    loadOldRows: () => readSecret('old-rows.bin', oldRowsFromJson),
    saveOldRows: rows => writeSecret('old-rows.bin', rows),
    removeOldRows: () => remove('old-rows.bin'),

    async loadShadow(collection) {
      const known = await read(shadowFile(collection), text => shadowFromFile(text, secrets.decrypt))
      if (known) return known
      const legacy = await read(legacyShadowFile(collection), text =>
        shadowFromFile(text, async line => line),
      )
      if (legacy) await files.saveShadow(collection, legacy)
      return legacy
    },
    async saveShadow(collection, shadow) {
      await write(shadowFile(collection), await shadowToFile(shadow, secrets.encrypt))
      await remove(legacyShadowFile(collection))
    },
    async removeShadow(collection) {
      await Promise.all([remove(shadowFile(collection)), remove(legacyShadowFile(collection))])
    },
  }
  return files
}
