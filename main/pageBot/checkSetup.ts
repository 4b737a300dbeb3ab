import { cleanAddress, isBotId } from '../../ext/pageBot/names.ts'
import {
  BOT_ENGINES,
  BOT_LIMITS,
  type BotGroup,
  CHANNELS,
  type Channel,
  type KnowledgeBase,
} from '../../messages/pageBot.ts'
import { asList, asRecord, asText } from '../util/json.ts'
import type { BotConfig } from './migrate.ts'

export const MODELS = ['claude-opus-5-5', 'claude-sonnet-5-5', 'claude-haiku-5-5', 'claude-fable-5-1']

const OLLAMA_MODEL = /^[\w.:/-]{1,120}$/

interface CheckedSetup {
  config: BotConfig
  /** A sentence for each mistake; with one of them nothing may be written. */
  errors: string[]
  /** Of all groups; absent when no groups were given. */
  siteUrls?: string[]
}

type Entry = Record<string, unknown>

const idOf = ({ id }: Entry) => String(id ?? '')

/** The first entries, without those whose id is no good or was there before. */
function usable(list: unknown, limit: number): Entry[] {
  const entries = asList(list).slice(0, limit).map(asRecord)
  return entries.filter(
    (entry, index) => isBotId(idOf(entry)) && entries.findIndex(each => idOf(each) === idOf(entry)) === index,
  )
}

const nameOf = (entry: Entry) => (asText(entry.name) || idOf(entry)).slice(0, 80)

function checkBases(given: unknown): KnowledgeBase[] {
  const bases = usable(given, BOT_LIMITS.bases).map(entry => ({ id: idOf(entry), name: nameOf(entry) }))
  return bases.some(({ id }) => id === 'main') ? bases : [{ id: 'main', name: 'Main knowledge' }, ...bases]
}

/** Takes what is good of the given settings into the stored configuration. */
export function checkSetup(stored: BotConfig, given: Entry): CheckedSetup {
  const config = { ...stored }
  const errors: string[] = []
  const siteUrls: string[] = []

  function checkSite(site: Entry, group: string): BotGroup['websites'] {
    const typed = asText(site.url)
    if (!URL.canParse(typed.trim())) {
      const label = asText(site.name) || typed || 'a website'
      errors.push(`Group "${group}": "${label}" needs a full address like http://localhost:8092.`)
      return []
    }
    const { protocol, host } = new URL(typed.trim())
    if (!/^https?:$/.test(protocol)) {
      errors.push('Website addresses must start with http:// or https://.')
      return []
    }
    const url = cleanAddress(typed)
    if (siteUrls.includes(url)) {
      errors.push(`${url} is listed twice. A website belongs to one group.`)
      return []
    }
    siteUrls.push(url)
    return [{ name: (asText(site.name) || host).slice(0, 80), url }]
  }

  function checkGroup(entry: Entry, bases: readonly string[]): BotGroup {
    const name = nameOf(entry)
    const kbs = asList(entry.kbs)
      .map(String)
      .filter(id => bases.includes(id))
    if (kbs.length === 0) errors.push(`Group "${name}" needs at least one knowledge base.`)

    const wanted = asRecord(entry.channels)
    const channels = Object.fromEntries(
      CHANNELS.map(channel => [channel, Boolean(wanted[channel])]),
    ) as Record<Channel, boolean>
    const pageId = String(entry.page_id ?? '').trim()
    if (pageId && !/^\d{5,25}$/.test(pageId))
      errors.push(`Group "${name}": the Page ID should be numbers only.`)
    if (!pageId && (channels.messenger || channels.instagram)) {
      errors.push(`Group "${name}": add the Facebook Page ID, or switch Messenger and Instagram off.`)
    }
    return {
      id: idOf(entry),
      name,
      business_name: asText(entry.business_name).slice(0, 120),
      kbs,
      channels,
      page_id: pageId,
      websites: asList(entry.websites)
        .slice(0, BOT_LIMITS.websites)
        .flatMap(site => checkSite(asRecord(site), name)),
      gmail: { query: asText(asRecord(entry.gmail).query).slice(0, 300) },
    }
  }

  if (BOT_ENGINES.some(engine => engine === given.engine)) config.engine = given.engine
  if (OLLAMA_MODEL.test(asText(given.ollama_model))) config.ollama_model = given.ollama_model
  if (config.engine === 'ollama' && !config.ollama_model) {
    errors.push('Choose an Ollama model, or switch the engine back to Claude.')
  }
  if (MODELS.includes(asText(given.model))) config.model = given.model
  for (const name of ['dry_run', 'autostart']) {
    if (given[name] !== undefined) config[name] = Boolean(given[name])
  }
  if (Array.isArray(given.knowledge_bases)) config.knowledge_bases = checkBases(given.knowledge_bases)
  if (!Array.isArray(given.groups)) return { config, errors }

  const bases = asList(config.knowledge_bases).map(base => idOf(asRecord(base)))
  const groups = usable(given.groups, BOT_LIMITS.groups).map(entry => checkGroup(entry, bases))
  if (groups.length === 0) errors.push('Keep at least one group.')
  return { config: { ...config, groups }, errors, siteUrls }
}
