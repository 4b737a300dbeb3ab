import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { removeFolder } from '../../../main/util/removeFolder.ts'
import type { BotGroup } from '../../../messages/pageBot.ts'
import { keepTrying } from '../wait.ts'

/** What the stand-in can be made to do wrong. */
type Fault =
  | 'ends slowly'
  | 'exits'
  | 'floods'
  | 'hangs'
  | 'leaks'
  | 'never locks'
  | 'no answer'
  | 'stays signed in'
  | 'wrong answer'

interface BotRun {
  args: string[]
  pid: number
  /** The hash of each secret that it was given. */
  secrets: Record<string, string>
}

/** A business that knows the main knowledge base and answers nowhere yet. */
export const groupWith = (more: Partial<BotGroup> = {}): BotGroup => ({
  id: 'shop',
  name: 'Shop',
  business_name: '',
  kbs: ['main'],
  channels: { messenger: false, instagram: false, website: false, email: false },
  page_id: '',
  websites: [],
  gmail: { query: '' },
  ...more,
})

export const onMessenger = { messenger: true, instagram: false, website: false, email: false }

export const hashOf = (secret: unknown): string =>
  createHash('sha256')
    .update(typeof secret === 'string' ? secret : JSON.stringify(secret))
    .digest('hex')

/** A process that has ended can stay in the system's list for as long as nobody asks how. */
const isAlive = (pid: number) =>
  /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout.trim())

/** A folder with a bot of its own, in place of the one that a user has installed. */
export function makeBotFolder(files: Record<string, unknown> = {}) {
  const path = mkdtempSync(join(tmpdir(), 'corvella-bot-'))
  for (const name of ['bot.py', 'config.example.json']) {
    copyFileSync(new URL(name, import.meta.url), join(path, name))
  }

  const folder = {
    path,
    has: (name: string) => existsSync(join(path, name)),
    read: (name: string) => readFileSync(join(path, name), 'utf8'),
    // biome-ignore lint/suspicious/noExplicitAny: a test says by its expectation what it reads.
    json: (name: string): any => JSON.parse(folder.read(name)),
    write(name: string, content: unknown): void {
      const file = join(path, name)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
    },
    misbehave: (fault: Fault | '') => folder.write('fault', fault),
    /** Every call of the bot so far. */
    runs: (): BotRun[] =>
      folder.has('logs/runs.jsonl')
        ? folder
            .read('logs/runs.jsonl')
            .trim()
            .split('\n')
            .map(line => JSON.parse(line))
        : [],
    /** The bots that were started to stay and are still there. */
    running: () => folder.runs().filter(({ args, pid }) => args[0] === '--by' && isAlive(pid)),
    async remove(): Promise<void> {
      for (const { pid } of folder.running()) process.kill(pid, 'SIGKILL')
      await keepTrying('the end of all bots', () => folder.running().length === 0)
      removeFolder(path)
    },
  }
  for (const [name, content] of Object.entries(files)) folder.write(name, content)
  return folder
}
