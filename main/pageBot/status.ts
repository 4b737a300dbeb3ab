import type { BotStatus } from '../../messages/pageBot.ts'
import { isClaudeCodeFound } from '../agent/engineChoice.ts'
import { claudeKey } from '../agent/keys.ts'
import { recentEvents } from './activity.ts'
import { readPausedChats, readUsage } from './answers.ts'
import { MODELS } from './checkSetup.ts'
import { inSetupLine, loadConfigMigrated, setupIn } from './config.ts'
import { botDir, damagedCopies, inBotDir, listFolder, readJson } from './folder.ts'
import { gmailState } from './gmail.ts'
import { readKnowledge, sourcesFile } from './knowledge.ts'
import { lockInfo } from './process.ts'
import { areTokensReadable, hideToken, pageTokens, siteTokens } from './tokens.ts'

const USUAL_RATE = 58

async function findWarnings(bases: readonly string[]): Promise<string[]> {
  const files = [inBotDir('config.json'), ...bases.map(sourcesFile)]
  const copies = (await Promise.all(files.map(damagedCopies))).flat()
  const warnings = copies.map(
    copy =>
      `A damaged file was replaced. What it held is kept in ${copy}: mend it and put it back, or delete it.`,
  )
  if (!(await areTokensReadable())) {
    warnings.push(
      'The saved tokens cannot be read. If your keyring is locked, unlock it and restart Corvella. A token that you save before takes the place of all of them, and the old file is kept beside it.',
    )
  }
  return warnings
}

/** All that the screen shows of the bot, without any secret. */
export async function readStatus(): Promise<BotStatus> {
  const stored = await inSetupLine(loadConfigMigrated)
  const config = setupIn(stored)
  // It can take half a minute: whatever changes meanwhile is read afterwards.
  const knowledge = await readKnowledge(config.knowledge_bases)
  const state = await readJson(inBotDir('state.json'))
  const [pages, sites] = await Promise.all([pageTokens.read(), siteTokens.read()])
  const pageTokensSaved = Object.keys(pages ?? {})
  const fromBot = await hideToken({
    running: await lockInfo(),
    paused: readPausedChats(state),
    events: await recentEvents(),
    usage: readUsage(state),
  })
  return {
    available: true,
    botDir: botDir(),
    config,
    knowledge,
    pageTokensSaved,
    siteTokensSaved: Object.keys(sites ?? {}),
    apiKeySaved: Boolean(await claudeKey.read()),
    gmail: await gmailState(),
    claudeFound: isClaudeCodeFound(),
    ...fromBot,
    usdToPhp: Number(stored.usd_to_php) || USUAL_RATE,
    models: MODELS,
    usedIds: {
      bases: await listFolder(inBotDir('knowledge/kb')),
      groups: [...pageTokensSaved, ...(await listFolder(inBotDir('gmail')))],
    },
    warnings: await findWarnings(config.knowledge_bases.map(({ id }) => id)),
  }
}
