import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import { claudeKey } from '../agent/keys.ts'
import { asRecord, asText, parseJSON } from '../util/json.ts'
import { userDataPath } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'
import { readText, writeWhole } from './folder.ts'

export type Tokens = Record<string, string>

/** The entries that hold a text, without blanks around it. */
export function textsOf(value: unknown): Tokens {
  const entries = Object.entries(asRecord(value)).map(([name, text]) => [name, asText(text).trim()] as const)
  return Object.fromEntries(entries.filter(([, text]) => text))
}

/** Fails when the text is there and can't be decrypted now. */
async function readSecret(name: string): Promise<string> {
  const encrypted = await readText(join(userDataPath, name))
  return encrypted ? secrets().decrypt(encrypted) : ''
}

function tokenFile(name: string) {
  const path = () => join(userDataPath, name)
  let names: string[] = []

  const remember = (tokens: Tokens) => {
    names = Object.keys(tokens)
    return tokens
  }

  async function read(): Promise<Tokens | undefined> {
    try {
      const stored = parseJSON((await readSecret(name)) || '{}')
      if (!isRecord(stored)) return undefined
      return remember(textsOf(stored))
    } catch {
      return undefined
    }
  }

  return {
    /** Whose tokens are saved, as far as they were read or written in this run. */
    names: () => names,

    /** Nothing when they are there and can't be read now: the keyring may be open again at the next start. */
    read,

    /** Adds tokens, and forgets those that `isKept` is false for. */
    async update(added: Tokens, isKept: (name: string) => boolean = () => true): Promise<void> {
      const saved = await read()
      const isAdding = Object.keys(added).length > 0
      if (!saved && !isAdding) return
      const all = Object.entries({ ...saved, ...added })
      const kept = all.filter(([name]) => isKept(name))
      if (!isAdding && kept.length === all.length) return
      const encrypted = await secrets()
        .encrypt(JSON.stringify(Object.fromEntries(kept)))
        .catch(cause => {
          throw new Error('Secure storage is not available on this PC.', { cause })
        })
      if (!saved) await copyFile(path(), `${path()}-unreadable-${Date.now()}`)
      await writeWhole(path(), encrypted, 0o600)
      remember(Object.fromEntries(kept))
    },
  }
}

/** Facebook Page tokens by group. */
export const pageTokens = tokenFile('pageBotPageTokens')
/** By the website's address. */
export const siteTokens = tokenFile('pageBotSiteTokens')

/** The one Page token of the time before groups. Fails like the others' reading, and is never changed. */
export const readOldPageToken = (): Promise<string> => readSecret('pageBotToken')

export async function areTokensReadable(): Promise<boolean> {
  const read = await Promise.all([
    pageTokens.read(),
    siteTokens.read(),
    readOldPageToken().catch(() => undefined),
  ])
  return read.every(each => each !== undefined)
}

/** Puts "<token hidden>" for every secret of the bot in a text, or in all texts of a value. */
export async function hideToken<Value>(value: Value): Promise<Value> {
  const [pages, sites, oldToken, key] = await Promise.all([
    pageTokens.read(),
    siteTokens.read(),
    readOldPageToken().catch(() => ''),
    claudeKey.read(),
  ])
  const all = [...Object.values(pages ?? {}), ...Object.values(sites ?? {}), oldToken, key ?? '']
  // One can be the beginning of another.
  const longestFirst = all.filter(Boolean).sort((one, other) => other.length - one.length)
  if (longestFirst.length === 0) return value
  const anySecret = new RegExp(longestFirst.map(secret => secret.replace(/\W/g, '\\$&')).join('|'), 'g')
  const hideIn = (text: string) => text.replace(anySecret, '<token hidden>')

  function hide(part: unknown): unknown {
    if (typeof part === 'string') return hideIn(part)
    if (Array.isArray(part)) return part.map(hide)
    if (!isRecord(part)) return part
    return Object.fromEntries(Object.entries(part).map(([name, inner]) => [hideIn(name), hide(inner)]))
  }
  return hide(value) as Value
}
