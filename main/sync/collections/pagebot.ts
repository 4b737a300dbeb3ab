import { cutText } from '../../../ext/cleanText.ts'
import { isBotId } from '../../../ext/pageBot/names.ts'
import { isRecord } from '../../../messages/define.ts'
import { BOT_LIMITS, CHANNELS } from '../../../messages/pageBot.ts'
import type { PagebotGroup, PagebotSetup, PagebotSummary } from '../../../messages/sync.ts'
import type { PageBotSnapshot, PageBotTokenKeys } from '../../pageBot/corvPageBot.ts'
import { asList, asRecord } from '../../util/json.ts'
import { isStr, plaintextBytes, webUrl } from '../values.ts'

/** A larger item may not fit on the server. */
export const SOFT_ITEM_BYTES = 60_000

const LOOKS_SECRET = /token|secret|password|credential|api[_-]?key/i

function stripSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stripSecrets)
  if (!isRecord(value)) return value
  const kept = Object.entries(value).filter(([key]) => !LOOKS_SECRET.test(key))
  return Object.fromEntries(kept.map(([key, member]) => [key, stripSecrets(member)]))
}

/** The first elements of a list that have an id, each id once. */
function withId(list: unknown, limit: number): (Record<string, unknown> & { id: string })[] {
  const found = new Map<string, Record<string, unknown> & { id: string }>()
  for (const entry of asList(list).slice(0, limit)) {
    const { id, ...rest } = asRecord(entry)
    if (isBotId(id) && !found.has(id)) found.set(id, { ...rest, id })
  }
  return [...found.values()]
}

function normGroup(
  group: Record<string, unknown> & { id: string },
  bases: ReadonlySet<unknown>,
): PagebotGroup {
  const { id, name, business_name, kbs, channels, page_id, websites, gmail } = group
  const isOn = (channel: string) => asRecord(channels)[channel] === true
  const pageId = cutText(page_id, 25)
  return {
    id,
    name: cutText(name, 80) || id,
    business_name: cutText(business_name, 120),
    kbs: asList(kbs).filter((base): base is string => bases.has(base)),
    channels: {
      messenger: isOn('messenger'),
      instagram: isOn('instagram'),
      website: isOn('website'),
      email: isOn('email'),
    },
    page_id: /^\d*$/.test(pageId) ? pageId : '',
    websites: asList(websites)
      .slice(0, BOT_LIMITS.websites)
      .map(asRecord)
      .flatMap(site => (webUrl(site.url) ? [{ name: cutText(site.name, 80), url: site.url }] : [])),
    gmail: { query: cutText(asRecord(gmail).query, 300) },
  }
}

export function normPagebot(value: unknown): PagebotSetup | undefined {
  if (!isRecord(value) || !isRecord(value.config)) return undefined
  const { engine, model, ollama_model, knowledge_bases, groups } = value.config
  const bases = withId(knowledge_bases, BOT_LIMITS.bases)
  const ids = bases.map(({ id }) => id)
  const notes = asRecord(value.kbNotes)
  const noted = ids.filter(id => Object.hasOwn(notes, id) && typeof notes[id] === 'string')
  const setup = {
    config: {
      engine: isStr(engine, 20) ? engine : null,
      model: isStr(model, 80) ? model : null,
      ollama_model: isStr(ollama_model, 120) ? ollama_model : null,
      knowledge_bases: bases.map(({ id, name }) => ({ id, name: cutText(name, 80) || id })),
      groups: withId(groups, BOT_LIMITS.groups).map(group => normGroup(group, new Set(ids))),
    },
    kbNotes: Object.fromEntries(noted.map(id => [id, cutText(notes[id], BOT_LIMITS.notes)])),
  }
  const kept = stripSecrets(setup) as typeof setup
  // The name of a knowledge base can look like a secret's. Its notes then stay at home, and the other side is told.
  const omitted = ids.filter(id => !Object.hasOwn(kept.kbNotes, id))
  const listed = asList(value.notesOmitted).filter(
    id => omitted.includes(id as string) && !noted.includes(id as string),
  )
  const stripped = omitted.filter(id => noted.includes(id))
  return { ...kept, notesOmitted: [...new Set([...(listed as string[]), ...stripped])] }
}

/** This computer's setup as it is sent, with as many notes as fit, the shortest first. */
export function fittingSetup({ config, kbNotes }: PageBotSnapshot): PagebotSetup | undefined {
  // Empty notes are left out altogether, so that they blank none on another computer.
  const ids = Object.keys(kbNotes).filter(id => kbNotes[id])
  let setup = normPagebot({ config, kbNotes: {}, notesOmitted: ids })
  if (!setup) return undefined
  const length = (id: string) => kbNotes[id]!.length
  const shortestFirst = ids.sort((a, b) => length(a) - length(b) || (a < b ? -1 : 1))
  for (const id of shortestFirst) {
    const trial = normPagebot({
      config: setup.config,
      kbNotes: { ...setup.kbNotes, [id]: kbNotes[id] },
      notesOmitted: setup.notesOmitted.filter(each => each !== id),
    })
    if (trial && plaintextBytes('setup', trial, Date.now()) <= SOFT_ITEM_BYTES) setup = trial
  }
  return setup
}

const withoutSlashes = (url: string): string => url.replace(/\/+$/, '')

export interface LocalBot {
  tokens: PageBotTokenKeys
  isRunning: boolean
}

/** What the user is shown of a setup. */
export function summarise(value: unknown, { tokens, isRunning }: LocalBot): PagebotSummary {
  const empty = { config: {} }
  const { config, kbNotes, notesOmitted } = (normPagebot(value) ?? normPagebot(empty))!
  const groupIds = config.groups.map(({ id }) => id)
  const sites = config.groups.flatMap(({ websites }) => websites.map(({ url }) => withoutSlashes(url)))
  return {
    groups: config.groups.map(({ name, channels, websites, page_id }) => ({
      name,
      channels: CHANNELS.filter(channel => channels[channel]),
      websites: websites.length,
      pageId: page_id !== '',
    })),
    kbs: config.knowledge_bases.length,
    engine: config.engine,
    model: config.engine === 'ollama' ? config.ollama_model : config.model,
    notesIncluded: Object.keys(kbNotes).length,
    notesOmitted: notesOmitted.length,
    tokensLost: [
      ...tokens.pageTokenGroups.filter(id => !groupIds.includes(id)),
      ...tokens.siteTokenUrls.filter(url => !sites.includes(withoutSlashes(url))),
    ],
    botRunning: isRunning,
  }
}
