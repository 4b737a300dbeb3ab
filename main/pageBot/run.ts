import { existsSync } from 'node:fs'
import { claudeKey } from '../agent/keys.ts'
import { parseJSON } from '../util/json.ts'
import { runProcess } from '../util/processRunner.ts'
import { readConfig } from './config.ts'
import { botDir, inBotDir } from './folder.ts'
import { hideToken, pageTokens, siteTokens, type Tokens } from './tokens.ts'

const MAX_OUTPUT = 10 * 1024 * 1024
const USUAL_LIMIT = 60_000
const REASON_LENGTH = 400

const isWindows = process.platform === 'win32'

/** The bot can bring an environment of its own. */
function python(): string {
  const own = isWindows ? inBotDir('.venv/Scripts/python.exe') : inBotDir('.venv/bin/python')
  if (existsSync(own)) return own
  return isWindows ? 'python' : 'python3'
}

/** For the bot that runs for long: it must not open a console. */
export function backgroundPython(): string {
  const own = inBotDir('.venv/Scripts/pythonw.exe')
  return isWindows && existsSync(own) ? own : python()
}

const inOneText = (tokens: Tokens = {}) =>
  Object.keys(tokens).length > 0 ? JSON.stringify(tokens) : undefined

/** The only way in which the bot gets its secrets. */
export async function botEnv(): Promise<NodeJS.ProcessEnv> {
  const [config, pages, sites] = await Promise.all([readConfig(), pageTokens.read(), siteTokens.read()])
  const secrets = {
    META_PAGE_TOKENS: inOneText(pages),
    SITE_TOKENS: inOneText(sites),
    ANTHROPIC_API_KEY: config.engine === 'api' ? await claudeKey.read() : undefined,
  }
  const given = Object.entries(secrets).filter(([, value]) => value)
  return { PYTHONIOENCODING: 'utf-8', ...Object.fromEntries(given) }
}

/** For failures about which the bot itself says nothing. */
export const FAILURES: Partial<Record<string, string>> = {
  ETIMEDOUT: 'Timed out',
  ENOENT: 'Python was not found. Install Python 3, then try again.',
  ENOBUFS: 'The bot printed more than can be read.',
}

export interface BotRun {
  ok: boolean
  out: string
  errOut: string
  /** Why it gave no answer; it counts only where an answer is missing. */
  reason: string
}

/** Runs one command of the bot. Never fails: the result tells how it went. */
export async function runBot(
  args: readonly string[],
  timeout = USUAL_LIMIT,
  reasonLength = REASON_LENGTH,
): Promise<BotRun> {
  const options = { cwd: botDir(), env: await botEnv(), timeout, maxOutput: MAX_OUTPUT }
  const { failure, out, errOut } = await runProcess(python(), ['bot.py', ...args], options)
  // Hidden before the cut, which could leave half a token.
  const words = (await hideToken(errOut)).trim().slice(-reasonLength)
  const reason = (failure && FAILURES[failure]) || words || 'No answer from the bot.'
  return { ok: !failure, out, errOut, reason }
}

/** The last line that holds an answer; the bot prints its log before it. `read` gives nothing for anything else. */
function lastJSONLine<Answer>(
  text: string,
  read: (value: unknown) => Answer | undefined,
): Answer | undefined {
  for (let end = text.length; end > 0; ) {
    const start = text.lastIndexOf('\n', end - 1) + 1
    const line = text.slice(start, end).trim()
    // Most lines of a long log need no parser.
    const answer = /^[[{]/.test(line) ? read(parseJSON(line)) : undefined
    if (answer !== undefined) return answer
    end = start - 1
  }
  return undefined
}

/** Asks the bot something. Without an answer, `error` says why. */
export async function askBot<Answer>(
  args: readonly string[],
  read: (value: unknown) => Answer | undefined,
  timeout: number,
  reasonLength?: number,
): Promise<{ answer: Answer; error?: undefined } | { answer?: undefined; error: string }> {
  const { out, reason } = await runBot(args, timeout, reasonLength)
  const answer = lastJSONLine(out, read)
  return answer === undefined ? { error: reason } : { answer: await hideToken(answer) }
}
