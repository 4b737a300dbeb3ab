import { isBotId } from '../../ext/pageBot/names.ts'
import type { Outcome } from '../../messages/define.ts'
import { type BotReply, CHANNELS, type OllamaModels } from '../../messages/pageBot.ts'
import { refuse } from '../util/answers.ts'
import { withoutTime } from './activity.ts'
import { readOllamaModels, readReply } from './answers.ts'
import { askBot, FAILURES, runBot } from './run.ts'
import { hideToken } from './tokens.ts'

const MAX_MESSAGE = 2000
const MAX_CHECK_TEXT = 2000

/** Tests all channels, and gives the lines about the group with this name. */
export async function check(group: string): Promise<{ ok: boolean; text: string; error?: string }> {
  const { ok, out, errOut, reason } = await runBot(['--check'])
  const lines = `${out}\n${errOut}`.trim().split(/\r?\n/).map(withoutTime)
  const own = lines.filter(line => line.startsWith(`${group} ·`)).join('\n')
  // Hidden before the cut, which could leave half a token.
  const text = (await hideToken(own)).slice(-MAX_CHECK_TEXT)
  // It also counts as a failure that some channel has a problem, be it one of another group.
  const isWhole = / ·|PROBLEM/.test(lines.at(-1)!) && !Object.values(FAILURES).includes(reason)
  return { ok, text, ...(!ok && !isWhole && { error: reason }) }
}

interface TestMessage {
  message: string
  group: string
  channel: string
}

/** Lets the bot answer a message that nobody has sent. */
export async function test({ message, group, channel }: TestMessage): Promise<Outcome<{ result: BotReply }>> {
  const text = String(message).replaceAll('\0', '').slice(0, MAX_MESSAGE)
  const args = [
    '--reply-test',
    // It would be taken for an option.
    text.startsWith('-') ? ` ${text}` : text,
    ...(isBotId(group) ? ['--group', group] : []),
    ...(CHANNELS.some(each => each === channel) ? ['--channel', channel] : []),
  ]
  const { answer, error } = await askBot(args, readReply, 200_000)
  if (!answer) return refuse(error)
  return 'error' in answer ? refuse(answer.error) : { ok: true, result: answer }
}

/** The bot asks the Ollama that it also uses itself. */
export async function ollamaModels(): Promise<OllamaModels> {
  const { answer } = await askBot(['--ollama-models'], readOllamaModels, 20_000)
  return answer ?? { ...refuse('No answer from the bot.'), models: [] }
}
