import { isBotId } from '../../ext/pageBot/names.ts'
import { BOT_LIMITS } from '../../messages/pageBot.ts'
import { inSetupLine, loadConfigMigrated, setupIn } from './config.ts'
import type { PageBotSnapshot } from './corvPageBot.ts'
import { kbNotesFile, readText } from './folder.ts'

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

/** Whatever is not named here stays on this computer. */
export async function takeSnapshot(): Promise<PageBotSnapshot> {
  const { engine, model, ollama_model, ...stored } = await inSetupLine(loadConfigMigrated)
  const { knowledge_bases, groups } = setupIn(stored)
  const kbNotes: Record<string, string> = {}
  for (const { id } of knowledge_bases) {
    kbNotes[id] = ((await readText(kbNotesFile(id))) ?? '').slice(0, BOT_LIMITS.notes)
  }
  return {
    config: {
      engine: textOrNull(engine),
      model: textOrNull(model),
      ollama_model: textOrNull(ollama_model),
      knowledge_bases: knowledge_bases.map(({ id, name }) => ({ id, name: name.slice(0, 80) })),
      groups: groups.map(group => ({
        ...group,
        name: group.name.slice(0, 80),
        business_name: group.business_name.slice(0, 120),
        kbs: group.kbs.filter(isBotId),
        page_id: group.page_id.slice(0, 25),
        websites: group.websites.map(({ name, url }) => ({
          name: name.slice(0, 80),
          url: url.slice(0, 2048),
        })),
        gmail: { query: group.gmail.query.slice(0, 300) },
      })),
    },
    kbNotes,
  }
}
