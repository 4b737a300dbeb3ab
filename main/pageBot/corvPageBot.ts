import type { BotSetup } from '../../messages/pageBot.ts'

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
export interface CorvPageBot {
  available(): boolean
  isRunning(): Promise<boolean>
  tokenKeys(): PageBotTokenKeys
  /** Nothing while the bot is not available. */
  syncSnapshot(): Promise<PageBotSnapshot | null>
}
