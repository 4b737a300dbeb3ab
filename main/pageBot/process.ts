import type { ChildProcess } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Outcome } from '../../messages/define.ts'
import type { BotLock } from '../../messages/pageBot.ts'
import { commandLineOf } from '../../platform/services/commandLine.ts'
import { refuse } from '../util/answers.ts'
import { oneAtATime } from '../util/overlap.ts'
import { startDetached, stopProcess } from '../util/processRunner.ts'
import { lastLines, withoutTime } from './activity.ts'
import { readLock } from './answers.ts'
import { botDir, inBotDir, readJson } from './folder.ts'
import { backgroundPython, botEnv, FAILURES } from './run.ts'
import { hideToken } from './tokens.ts'

const CHECKS = 40
const CHECK_PAUSE = 300
/** Long enough for the bot's first look at the inboxes. */
const FIRST_ROUND = 2500
const STOP_LIMIT = 5000
const STOP_PAUSE = 100

/** Two bots would answer the same customer twice: whatever depends on whether one runs waits here for its turn. */
export const inBotLine = oneAtATime()

/** After a restart of the computer, the number in an old lock is that of another program. */
const isBot = async (pid: number) => /(?:^|[\s"'/\\])bot\.py(?:["'\s]|$)/.test(await commandLineOf(pid))

const lockOnDisk = async () => readLock(await readJson(inBotDir('bot.lock')))

/** The running bot, whoever has started it. */
export async function lockInfo(): Promise<BotLock | null> {
  const lock = await lockOnDisk()
  return lock && (await isBot(lock.pid)) ? lock : null
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess) => exitCode !== null || signalCode !== null

async function staysAlive(bot: ChildProcess): Promise<boolean> {
  for (let check = 0; check < CHECKS; check++) {
    await sleep(CHECK_PAUSE)
    if (hasEnded(bot)) return false
    if (!(await lockInfo())) continue
    await sleep(FIRST_ROUND)
    return (await lockInfo()) !== null && !hasEnded(bot)
  }
  return false
}

async function start(who: string): Promise<Outcome<{ running: BotLock | null }>> {
  if (await lockInfo()) return refuse('The bot is already running.')
  let bot: ChildProcess
  try {
    bot = await startDetached(backgroundPython(), ['bot.py', '--by', who], {
      cwd: botDir(),
      env: await botEnv(),
    })
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    return refuse(FAILURES[code ?? ''] ?? `The bot could not be started: ${message}`)
  }
  if (await staysAlive(bot)) return { ok: true, running: await lockInfo() }
  // Without a lock it could go on answering customers while it counts as stopped.
  await stopProcess(bot)
  const [words = ''] = await lastLines(inBotDir('logs/bot.log'), 1)
  return refuse(await hideToken(`The bot stopped right away. ${withoutTime(words)}`.trim()))
}

async function stop(): Promise<Outcome> {
  const lock = await lockInfo()
  if (!lock) return { ok: true }
  const { pid } = lock
  try {
    process.kill(pid)
    const limit = Date.now() + STOP_LIMIT
    while (await isBot(pid)) {
      if (Date.now() > limit) throw new Error('it did not end in time.')
      await sleep(STOP_PAUSE)
    }
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code !== 'ESRCH') return refuse(`Could not stop process ${pid}: ${message}`)
  }
  if ((await lockOnDisk())?.pid === pid) await rm(inBotDir('bot.lock'), { force: true })
  return { ok: true }
}

/** `who` is what the bot tells of its start. It goes on when the browser has ended. */
export const startBot = (who: string) => inBotLine(() => start(who))
export const stopBot = () => inBotLine(stop)
/** Nothing when none runs by then: the user may be stopping it. */
export const restartBot = (who: string) =>
  inBotLine(async () => {
    if (!(await lockInfo())) return undefined
    const stopped = await stop()
    return stopped.ok ? start(who) : stopped
  })
