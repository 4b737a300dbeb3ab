import { isRecord } from '../../messages/define.ts'
import type {
  BotEvent,
  BotLock,
  BotReply,
  BuildResult,
  GroupUsage,
  KnowledgeSources,
  OllamaModels,
  PausedChat,
  UsageDay,
} from '../../messages/pageBot.ts'
import { asList, asRecord, asText } from '../util/json.ts'

// All that the bot prints and writes is read here: the rest of the program can trust the types. Each reader gives
// nothing for a value that has not the shape of its answer.

const asNumber = (value: unknown): number => (Number.isFinite(value) ? (value as number) : 0)
const numberIn = (value: unknown): number | undefined =>
  Number.isFinite(value) ? (value as number) : undefined

const mapValues = <Value>(value: unknown, read: (inner: Record<string, unknown>, name: string) => Value) =>
  Object.fromEntries(
    Object.entries(asRecord(value)).flatMap(([name, inner]) =>
      isRecord(inner) ? [[name, read(inner, name)] as const] : [],
    ),
  )

export function readSummary(value: unknown): Record<string, KnowledgeSources> | undefined {
  if (!isRecord(value) || !Object.values(value).every(isRecord)) return undefined
  return mapValues(value, base => ({
    files: asList(base.files)
      .map(asRecord)
      .map(({ name, chars }) => ({ name: asText(name), chars: numberIn(chars) })),
    urls: asList(base.urls)
      .map(asRecord)
      .map(({ url, chars }) => ({ url: asText(url), chars: numberIn(chars) })),
    total_chars: numberIn(base.total_chars),
    max_chars: numberIn(base.max_chars),
  }))
}

export function readBuildResults(value: unknown): BuildResult[] | undefined {
  if (!Array.isArray(value) || !value.every(isRecord)) return undefined
  return value.map(({ source, ok, truncated, error }) => ({
    source: asText(source),
    ok: ok === true,
    truncated: truncated === true,
    error: asText(error),
  }))
}

export function readReply(value: unknown): BotReply | { error: string } | undefined {
  if (!isRecord(value)) return undefined
  const { reply, needs_human, reason, skip, error } = value
  if (typeof error === 'string' && error) return { error }
  if (typeof reply !== 'string' && skip !== true && needs_human !== true) return undefined
  return {
    reply: asText(reply),
    needs_human: needs_human === true,
    reason: asText(reason),
    skip: skip === true,
  }
}

export function readOllamaModels(value: unknown): OllamaModels | undefined {
  if (!isRecord(value) || typeof value.ok !== 'boolean') return undefined
  const models = asList(value.models)
    .map(asRecord)
    .map(({ name, size, running }) => ({ name: asText(name), size: asText(size), running: running === true }))
  return { ok: value.ok, models: models.filter(({ name }) => name), error: asText(value.error) }
}

export function readGmailAnswer(value: unknown): { ok: boolean; email: string; error: string } | undefined {
  if (!isRecord(value) || typeof value.ok !== 'boolean') return undefined
  return { ok: value.ok, email: asText(value.email), error: asText(value.error) }
}

export function readLock(value: unknown): BotLock | undefined {
  const { pid, started, mode, started_by } = asRecord(value)
  // 0 and below would name whole groups of processes, and 1 starts the computer.
  if (!Number.isSafeInteger(pid) || (pid as number) <= 1) return undefined
  return { pid: pid as number, started: asText(started), mode: asText(mode), started_by: asText(started_by) }
}

export function readEvent(value: unknown): BotEvent | undefined {
  if (!isRecord(value)) return undefined
  const text = (name: string) => asText(value[name])
  return {
    at: text('at'),
    type: text('type'),
    channel: text('channel'),
    customer: text('customer'),
    needs_human: value.needs_human === true,
    customer_message: text('customer_message'),
    reply: text('reply'),
    error: text('error'),
  }
}

/** Those whose pause has not ended, the next to end first. */
export function readPausedChats(state: unknown): PausedChat[] {
  const chats = mapValues(asRecord(state).conversations, (chat, id) => ({
    id,
    end: Date.parse(asText(chat.paused_until)),
    reason: asText(chat.pause_reason) || 'Handed over to the team',
    customer: asText(chat.customer),
    channel: asText(chat.channel) || (id.startsWith('web:') ? 'website' : ''),
    group: asText(chat.group),
  }))
  return Object.values(chats)
    .filter(({ end }) => end > Date.now())
    .sort((one, other) => one.end - other.end)
    .map(({ end, ...chat }) => ({ ...chat, until: new Date(end).toISOString() }))
}

const readDay = ({ replies, total, cost_usd }: Record<string, unknown>): UsageDay => ({
  replies: asNumber(replies),
  total: asNumber(total),
  cost_usd: asNumber(cost_usd),
})

export const readUsage = (state: unknown): Record<string, GroupUsage> =>
  mapValues(asRecord(state).usage_groups, ({ name, days }) => ({
    name: asText(name),
    days: mapValues(days, readDay),
  }))
