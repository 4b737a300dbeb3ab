import type { BotSetup } from '../../messages/pageBot.ts'
import { isAvailable } from './folder.ts'
import { pageTokens, siteTokens } from './tokens.ts'

/** The names of the saved tokens, never a token. */
export interface PageBotTokenKeys {
  pageTokenGroups: string[]
  siteTokenUrls: string[]
}

/** The setup without tokens, keys and the bot's own settings. */
export interface PageBotSnapshot {
  config: Pick<BotSetup, 'knowledge_bases' | 'groups'> & {
    engine: string | null
    model: string | null
    ollama_model: string | null
  }
  /** By knowledge base. */
  kbNotes: Record<string, string>
}

/** What sync learns of the bot. */
export const corvPageBot = {
  available: isAvailable,
  isRunning: async (): Promise<boolean> =>
    isAvailable() && (await (await import('./process.ts')).lockInfo()) !== null,
  tokenKeys: (): PageBotTokenKeys => ({
    pageTokenGroups: pageTokens.names(),
    siteTokenUrls: siteTokens.names(),
  }),
  /** Nothing while the bot is not available. */
  syncSnapshot: async (): Promise<PageBotSnapshot | null> =>
    isAvailable() ? (await import('./snapshot.ts')).takeSnapshot() : null,
}
