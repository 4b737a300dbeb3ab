import { mkdir, rename } from 'node:fs/promises'
import { isBotId } from '../../ext/pageBot/names.ts'
import {
  BOT_ENGINES,
  type BotGroup,
  type BotSetup,
  CHANNELS,
  type Channel,
  type KnowledgeBase,
} from '../../messages/pageBot.ts'
import { swallow } from '../../platform/debug.ts'
import { asList, asRecord, asText } from '../util/json.ts'
import { oneAtATime } from '../util/overlap.ts'
import { inBotDir, kbNotesFile, listFolder, readJson, readToChange, writeWhole } from './folder.ts'
import { type BotConfig, migrate, migrateChannels } from './migrate.ts'
import { pageTokens, readOldPageToken } from './tokens.ts'

/** The line of all that changes the configuration, the notes or the tokens: each step builds on the files. */
export const inSetupLine = oneAtATime()

const configFile = () => inBotDir('config.json')

async function withDefaults(config: BotConfig): Promise<BotConfig> {
  return { ...asRecord(await readJson(inBotDir('config.example.json'))), ...config }
}

/** The bot's own defaults, with what was set over them. */
export const readConfig = async (): Promise<BotConfig> => withDefaults(asRecord(await readJson(configFile())))

export const writeConfig = (config: BotConfig): Promise<void> =>
  writeWhole(configFile(), JSON.stringify({ ...config, page_access_token: '' }, undefined, 2))

/** False when a token can't be read or kept now. */
async function adoptOldPageToken(group: string): Promise<boolean> {
  try {
    const [token, saved] = await Promise.all([readOldPageToken(), pageTokens.read()])
    if (token && saved && !Object.hasOwn(saved, group)) await pageTokens.update({ [group]: token })
    return saved !== undefined
  } catch {
    return false
  }
}

async function moveGmailSignIn(group: string): Promise<void> {
  if (!(await listFolder(inBotDir('gmail'))).includes('token.json')) return
  await mkdir(inBotDir('gmail', group), { recursive: true })
  for (const name of ['account.json', 'token.json']) {
    await rename(inBotDir('gmail', name), inBotDir('gmail', group, name)).catch(swallow)
  }
}

/** Call it in the setup line. An older configuration is brought to today's form, and written. */
export async function loadConfigMigrated(): Promise<BotConfig> {
  const { value, isDamaged } = await readToChange(configFile())
  const stored = await withDefaults(value)
  const parted = migrate(stored)
  const moved = migrateChannels(parted?.config ?? stored)
  const config = moved?.config ?? parted?.config ?? stored
  if (config === stored && !isDamaged) return stored

  for (const [id, notes] of Object.entries(parted?.notes ?? {})) await writeWhole(kbNotesFile(id), notes)
  if (moved) {
    await moveGmailSignIn(moved.emailGroup)
    const isAdopted = await adoptOldPageToken(moved.facebookGroup)
    // The keyring may be open at the next start: until then the old form stays, and with it the token's place.
    if (!isAdopted && !isDamaged) return config
  }
  await writeConfig(config)
  return config
}

const baseOf = (entry: Record<string, unknown>): KnowledgeBase => ({
  id: asText(entry.id),
  name: asText(entry.name) || asText(entry.id),
})

const groupOf = (entry: Record<string, unknown>): BotGroup => {
  const channels = asRecord(entry.channels)
  return {
    ...baseOf(entry),
    business_name: asText(entry.business_name),
    kbs: asList(entry.kbs).map(asText).filter(Boolean),
    channels: Object.fromEntries(CHANNELS.map(name => [name, channels[name] === true])) as Record<
      Channel,
      boolean
    >,
    page_id: String(entry.page_id ?? ''),
    websites: asList(entry.websites).map(site => ({
      name: asText(asRecord(site).name),
      url: asText(asRecord(site).url),
    })),
    gmail: { query: asText(asRecord(entry.gmail).query) },
  }
}

/** What the configuration says about all that people set in the browser, each value with its right type. */
export function setupIn(config: BotConfig): BotSetup {
  const entries = (value: unknown) =>
    asList(value)
      .map(asRecord)
      .filter(({ id }) => isBotId(id))
  return {
    engine: BOT_ENGINES.find(engine => engine === config.engine) ?? 'claude_code',
    model: asText(config.model),
    ollama_model: asText(config.ollama_model),
    dry_run: config.dry_run !== false,
    autostart: config.autostart === true,
    knowledge_bases: entries(config.knowledge_bases).map(baseOf),
    groups: entries(config.groups).map(groupOf),
  }
}
