import { rm } from 'node:fs/promises'
import { cleanAddress } from '../../ext/pageBot/names.ts'
import { isRecord, type Outcome } from '../../messages/define.ts'
import { BOT_LIMITS, type PageBotSavePayload } from '../../messages/pageBot.ts'
import { neighbours } from '../neighbours.ts'
import { refuse } from '../util/answers.ts'
import { asRecord, parseJSON } from '../util/json.ts'
import { checkSetup } from './checkSetup.ts'
import { inSetupLine, loadConfigMigrated, setupIn, writeConfig } from './config.ts'
import { damagedCopies, inBotDir, kbDir, kbNotesFile, readText, writeWhole } from './folder.ts'
import { restartBot } from './process.ts'
import { pageTokens, siteTokens, type Tokens, textsOf } from './tokens.ts'

const byAddress = (given: unknown): Tokens =>
  Object.fromEntries(Object.entries(textsOf(given)).map(([url, token]) => [cleanAddress(url), token]))

async function storeTokens(
  payload: PageBotSavePayload,
  groups: string[],
  siteUrls?: string[],
): Promise<void> {
  // What a damaged configuration said of groups and websites can still be put back.
  const isComplete = (await damagedCopies(inBotDir('config.json'))).length === 0
  const given = Object.entries(textsOf(payload.pageTokens)).filter(([group]) => groups.includes(group))
  await pageTokens.update(Object.fromEntries(given), group => !isComplete || groups.includes(group))
  await siteTokens.update(
    byAddress(payload.siteTokens),
    url => !isComplete || !siteUrls || siteUrls.includes(url),
  )
}

/** Gives the mistakes in one text; with any, nothing is written. */
async function store(payload: PageBotSavePayload): Promise<string> {
  const { config, errors, siteUrls } = checkSetup(await loadConfigMigrated(), asRecord(payload.config))
  if (errors.length > 0) return errors.join(' ')
  await writeConfig(config)
  const { knowledge_bases, groups } = setupIn(config)
  for (const { id } of knowledge_bases) {
    const notes = asRecord(payload.kbNotes)[id]
    if (typeof notes === 'string') await writeWhole(kbNotesFile(id), notes.slice(0, BOT_LIMITS.notes))
  }
  await storeTokens(
    payload,
    groups.map(({ id }) => id),
    siteUrls,
  )
  return ''
}

export async function save(
  payload: PageBotSavePayload,
): Promise<Outcome<{ restarted?: boolean; restartError?: string }>> {
  const mistakes = await inSetupLine(() => store(payload))
  if (mistakes) return refuse(mistakes)
  neighbours.corvSyncNotify?.('pagebot')
  // It knows only the settings that it read as it started.
  const outcome = await restartBot('Corvella settings (restarted after saving)')
  if (!outcome) return { ok: true }
  return { ok: true, restarted: outcome.ok, restartError: outcome.ok ? '' : outcome.error }
}

export const deleteKb = (id: string): Promise<Outcome> =>
  inSetupLine(async () => {
    if (id === 'main') return refuse('The main knowledge base cannot be deleted.')
    const folder = kbDir(id)
    const config = await loadConfigMigrated()
    const { knowledge_bases, groups } = setupIn(config)
    const dependent = groups.find(({ kbs }) => kbs.length > 0 && kbs.every(each => each === id))
    if (dependent) {
      return refuse(`Group "${dependent.name}" only uses this knowledge base. Give it another one first.`)
    }
    await writeConfig({
      ...config,
      knowledge_bases: knowledge_bases.filter(base => base.id !== id),
      groups: groups.map(group => ({ ...group, kbs: group.kbs.filter(each => each !== id) })),
    })
    await rm(folder, { recursive: true, force: true })
    neighbours.corvSyncNotify?.('pagebot')
    return { ok: true }
  })

/** The bot prints a website's token once, and leaves it in a file for us. */
export const importPendingTokens = (): Promise<void> =>
  inSetupLine(async () => {
    const file = inBotDir('pending-site-tokens.json')
    const text = await readText(file)
    if (text === undefined) return
    const pending = parseJSON(text)
    if (!isRecord(pending)) return
    // Written over the saved ones while those can't be read, they would take their place.
    if (!(await siteTokens.read())) return
    await siteTokens.update(byAddress(pending))
    await rm(file)
  })
