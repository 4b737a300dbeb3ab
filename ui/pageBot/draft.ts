import { cleanAddress } from '../../ext/pageBot/names.ts'
import {
  BOT_LIMITS,
  type BotGroup,
  type BotSetup,
  type BotStatus,
  type KnowledgeBase,
  type PageBotSavePayload,
} from '../../messages/pageBot.ts'

interface EditedBase extends KnowledgeBase {
  /** Absent while they could not be read and nobody has typed any: a save then leaves them alone. */
  notes?: string
}

export interface EditedSite {
  name: string
  url: string
  /** Typed since the setup was loaded. A saved token never comes here. */
  token?: string
}

export interface EditedGroup extends Omit<BotGroup, 'websites'> {
  websites: EditedSite[]
  /** Like the token of a site. */
  page_token?: string
}

/** The setup as it stands on the screen, saved or not. */
export interface Draft extends Omit<BotSetup, 'knowledge_bases' | 'groups'> {
  kbs: EditedBase[]
  groups: EditedGroup[]
}

export function draftOf({ config, knowledge, models }: BotStatus): Draft {
  const { knowledge_bases, groups, ...rest } = config
  const bases = knowledge_bases.length > 0 ? knowledge_bases : [{ id: 'main', name: 'Main knowledge' }]
  return {
    ...rest,
    model: rest.model || models[0] || '',
    kbs: bases.map(base => ({ ...base, notes: knowledge[base.id]?.notes })),
    groups: structuredClone(groups),
  }
}

const nameOr = (name: string, other: string) => name.trim() || other

/** What a save of the screen sends. */
export function collect({ kbs, groups, ...rest }: Draft): PageBotSavePayload {
  const sites = groups.flatMap(({ websites }) => websites).filter(({ url }) => url.trim())
  const notes = kbs.flatMap(base => (base.notes === undefined ? [] : [[base.id, base.notes] as const]))
  return {
    config: {
      ...rest,
      knowledge_bases: kbs.map(({ id, name }) => ({ id, name: nameOr(name, 'Untitled') })),
      groups: groups.map(({ page_token: _, ...group }) => ({
        ...group,
        name: nameOr(group.name, 'Untitled group'),
        business_name: group.business_name.trim(),
        page_id: group.page_id.trim(),
        websites: group.websites
          .filter(({ url }) => url.trim())
          .map(({ name, url }) => ({ name: name.trim(), url: url.trim() })),
        gmail: { query: group.gmail.query.trim() },
      })),
    },
    kbNotes: Object.fromEntries(notes),
    pageTokens: Object.fromEntries(
      groups.flatMap(({ id, page_token }) => (page_token ? [[id, page_token]] : [])),
    ),
    siteTokens: Object.fromEntries(
      sites.flatMap(({ url, token }) => (token ? [[cleanAddress(url), token]] : [])),
    ),
  }
}

/** Whether a save would change what was loaded. A message that was only tried on the bot is no change. */
export const hasChanges = (draft: Draft, loaded: BotStatus): boolean =>
  JSON.stringify(collect(draft)) !== JSON.stringify(collect(draftOf(loaded)))

/** The sentence for a setup that is too large to be kept whole. */
export function tooLarge({ kbs, groups }: Draft): string | undefined {
  const most = (number: number) => number.toLocaleString('en')
  if (kbs.length > BOT_LIMITS.bases) return `Not saved: keep at most ${BOT_LIMITS.bases} knowledge bases.`
  if (groups.length > BOT_LIMITS.groups) return `Not saved: keep at most ${BOT_LIMITS.groups} groups.`
  const long = kbs.find(({ notes = '' }) => notes.length > BOT_LIMITS.notes)
  if (long) {
    return `Not saved: the notes of "${long.name}" are longer than ${most(BOT_LIMITS.notes)} characters. Move a part into another knowledge base or into a file.`
  }
  const wide = groups.find(({ websites }) => websites.length > BOT_LIMITS.websites)
  return wide && `Not saved: the group "${wide.name}" has more than ${BOT_LIMITS.websites} websites.`
}
