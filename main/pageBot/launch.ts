import { inSetupLine, loadConfigMigrated } from './config.ts'
import { lockInfo, startBot } from './process.ts'
import { importPendingTokens } from './setup.ts'
import { pageTokens, siteTokens } from './tokens.ts'

const warn = (what: string) => (error: Error) => console.warn(what, error.message)

/** What the bot has left for the browser is taken over, and the bot is started if the user wants that. */
export async function launch(): Promise<void> {
  await importPendingTokens().catch(warn('page bot token import failed:'))
  const config = await inSetupLine(loadConfigMigrated).catch(warn('page bot config migration failed:'))
  await Promise.all([pageTokens.read(), siteTokens.read()])
  if (config?.autostart !== true || (await lockInfo())) return
  const outcome = await startBot('Corvella (autostart)')
  if (!outcome.ok) console.warn('page bot autostart:', outcome.error)
}
