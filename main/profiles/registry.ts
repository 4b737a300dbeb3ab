import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, watch, writeFileSync } from 'node:fs'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../platform/debug.ts'
import { renameWhenFree } from '../util/renameWhenFree.ts'
import { normalizeRegistry, type Registry } from './entries.ts'
import { withLock } from './lock.ts'

const FILE = 'profiles.json'
const READ_ATTEMPTS = 6
const READ_PAUSE = 60
/** Some systems refuse to replace a file while another program reads it. */
const RENAMING = { attempts: 15, pause: 40 }
const BROADCAST_DELAY = 150

/**
 * The list of all profiles, which all their processes share. Nobody keeps it in memory: every change reads the file,
 * changes it and writes it whole, and a file that can't be read is never written over.
 */
export interface ProfileRegistry {
  /** `fresh` while there is no file yet. Fails when the file is busy or damaged. */
  readRegistry(): Promise<{ reg: Registry; fresh: boolean }>
  readonly lastGoodRegistry: Registry | undefined
  /** `change` edits the registry in place. Nothing is written when it throws. */
  mutate<Value>(change: (registry: Registry) => Value): Promise<Value>
  /** Settles when the changes that were asked for so far are over. */
  whenIdle(): Promise<unknown>
  /** Tells of a change, once for all that come close together. */
  broadcast(): void
  /** From now on the changes of other processes are told too. */
  watchRegistry(): void
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code

export function openRegistry(base: string, onChange: () => void): ProfileRegistry {
  const file = join(base, FILE)
  const makeFolder = () => mkdirSync(base, { recursive: true, mode: 0o700 })
  let lastGoodRegistry: Registry | undefined
  let queue: Promise<unknown> = Promise.resolve()
  let timer: NodeJS.Timeout | undefined

  async function readRegistry(): Promise<{ reg: Registry; fresh: boolean }> {
    for (let attempt = 1; ; attempt++) {
      let content: Buffer | undefined
      try {
        content = await readFile(file)
        lastGoodRegistry = normalizeRegistry(JSON.parse(content.toString()))
        // A change that is not written after all must not show in the last good one.
        return { reg: structuredClone(lastGoodRegistry), fresh: false }
      } catch (error) {
        if (codeOf(error) === 'ENOENT') return { reg: normalizeRegistry(undefined), fresh: true }
        if (attempt === READ_ATTEMPTS) {
          if (!content) throw new Error(`${FILE} is busy (${codeOf(error) ?? 'read error'})`)
          keepCopy(content)
          throw new Error(`${FILE} is unreadable`)
        }
      }
      await sleep(READ_PAUSE)
    }
  }

  /** Every look at the list fails anew; the same damage is kept once. */
  function keepCopy(content: Buffer): void {
    try {
      const copies = readdirSync(base).filter(name => name.startsWith(`${FILE}.bad-`))
      if (copies.some(name => readFileSync(join(base, name)).equals(content))) return
      writeFileSync(`${file}.bad-${Date.now()}`, content, { mode: 0o600 })
    } catch (error) {
      swallow(error)
    }
  }

  async function writeRegistry(registry: Registry): Promise<void> {
    const temporary = `${file}.${process.pid}-${randomBytes(4).toString('hex')}.tmp`
    try {
      // Whoever writes has the lock: these are from programs that were killed.
      for (const name of readdirSync(base).filter(each => /^profiles\.json\..+\.tmp$/.test(each))) {
        await rm(join(base, name), { force: true })
      }
      await writeFile(temporary, JSON.stringify(normalizeRegistry(registry), null, 2), { flush: true })
      await renameWhenFree(temporary, file, RENAMING)
    } catch (error) {
      await rm(temporary, { force: true }).catch(swallow)
      throw error
    }
  }

  function broadcast(): void {
    clearTimeout(timer)
    timer = setTimeout(onChange, BROADCAST_DELAY).unref()
  }

  return {
    readRegistry,
    broadcast,
    whenIdle: () => queue,

    get lastGoodRegistry() {
      return lastGoodRegistry
    },

    mutate(change) {
      const done = queue.then(() => {
        makeFolder()
        return withLock(`${file}.lock`, async () => {
          const { reg } = await readRegistry()
          const result = change(reg)
          await writeRegistry(reg)
          broadcast()
          return result
        })
      })
      queue = done.catch(swallow)
      return done
    },

    watchRegistry() {
      try {
        makeFolder()
        // The folder, as every write puts a new file in the old one's place.
        watch(base, { persistent: false }, (_, name) => {
          if (!name || name.toLowerCase() === FILE) broadcast()
        }).on('error', swallow)
      } catch (error) {
        console.warn('profiles: cannot watch the registry', error)
      }
    },
  }
}
