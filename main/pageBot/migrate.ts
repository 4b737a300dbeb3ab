import { slugify } from '../../ext/pageBot/names.ts'
import { isRecord } from '../../messages/define.ts'
import { CHANNELS } from '../../messages/pageBot.ts'
import { asList, asRecord, asText } from '../util/json.ts'

/** The bot's file: besides what is set in the browser it holds keys that only the bot knows. */
export type BotConfig = Record<string, unknown>

const isFilled = (value: unknown) => asText(value).trim() !== ''
const firstText = (...values: unknown[]) => values.map(asText).find(Boolean) ?? ''

/**
 * From the time of one knowledge file with notes for each website and for Gmail: each of these notes becomes a
 * knowledge base with a group of its own. Nothing when the configuration has both already.
 */
export function migrate(config: BotConfig): { config: BotConfig; notes: Record<string, string> } | undefined {
  if (Array.isArray(config.knowledge_bases) && Array.isArray(config.groups)) return undefined
  const business = asText(config.business_name)
  const bases: unknown[] = Array.isArray(config.knowledge_bases)
    ? [...config.knowledge_bases]
    : [{ id: 'main', name: 'Main knowledge' }]
  const groups: unknown[] = Array.isArray(config.groups)
    ? [...config.groups]
    : [{ id: 'main', name: `${business || 'Main'} group`, business_name: business, kbs: ['main'] }]
  const notes: Record<string, string> = {}

  /** Gives the id that both the new base and its group have. */
  function separate(idText: string, text: unknown, names: { base: string; group: string; business: string }) {
    const id = slugify(
      idText,
      [...bases, ...groups].map(each => asText(asRecord(each).id)),
    )
    notes[id] = asText(text)
    bases.push({ id, name: names.base })
    groups.push({ id, name: names.group, business_name: names.business, kbs: [id] })
    return id
  }

  const websites = asList(config.websites).map(entry => {
    const { notes: own, business_name, ...site } = asRecord(entry)
    const name = firstText(site.name, site.url)
    const names = { base: `${name} notes`, group: name, business: firstText(business_name, site.name) }
    return { ...site, group: isFilled(own) ? separate(name, own, names) : firstText(site.group, 'main') }
  })

  const { notes: gmailNotes, business_name: gmailBusiness, ...gmail } = asRecord(config.gmail)
  if (isFilled(gmailNotes)) {
    const names = { base: 'Email notes', group: 'Email', business: firstText(gmailBusiness, business) }
    gmail.group = separate('gmail', gmailNotes, names)
  } else if (gmailBusiness) gmail.group = 'main'

  return {
    config: {
      ...config,
      ...(config.websites !== undefined && { websites }),
      ...(config.gmail !== undefined && { gmail }),
      knowledge_bases: bases,
      groups,
      facebook_group: config.facebook_group ?? 'main',
    },
    notes,
  }
}

/**
 * From the time when all groups shared their channels: each channel moves to the group that it belonged to. Nothing
 * when the groups have channels already.
 */
export function migrateChannels(
  config: BotConfig,
): { config: BotConfig; facebookGroup: string; emailGroup: string } | undefined {
  const old = asList(config.groups).map(asRecord)
  if (old.length === 0 || old.some(({ channels }) => isRecord(channels))) return undefined
  const { channels, page_id, facebook_group, websites, gmail, groups: _, ...kept } = config
  const wanted = asList(channels)
  const groups = old.map(group => ({
    ...group,
    id: asText(group.id),
    channels: Object.fromEntries(CHANNELS.map(channel => [channel, false])),
    page_id: asText(group.page_id),
    websites: [] as object[],
    gmail: { query: '' },
  }))
  const groupOf = (id: unknown) => groups.find(group => group.id === id) ?? groups[0]!

  const facebook = groupOf(facebook_group)
  facebook.channels.messenger = wanted.includes('messenger')
  facebook.channels.instagram = wanted.includes('instagram')
  if (/^\d+$/.test(String(page_id ?? ''))) facebook.page_id = String(page_id)

  for (const { name, url, group } of asList(websites).map(asRecord)) {
    const owner = groupOf(group)
    owner.websites.push({ name, url })
    if (wanted.includes('website')) owner.channels.website = true
  }

  const { group, query } = asRecord(gmail)
  const email = groupOf(group)
  email.channels.email = wanted.includes('email')
  email.gmail = { query: asText(query) }
  return { config: { ...kept, groups }, facebookGroup: facebook.id, emailGroup: email.id }
}
