import type { PageBotSnapshot } from '../../pageBot/corvPageBot.ts'
import { RULES } from '../collections/index.ts'
import { fittingSetup } from '../collections/pagebot.ts'
import { pagebotAllowed } from '../phase.ts'
import type { Adapter } from '../records.ts'

/** Gives nothing while there is no bot. */
export type ReadBotSetup = () => Promise<PageBotSnapshot | null>

const SET_UP = [{ id: 'set up', changes: 0 }]

/** As a bot is before anybody has set it up, and again when its configuration was lost. */
function isUntouched({ config, kbNotes }: PageBotSnapshot): boolean {
  const isUsed = ({ channels, page_id, websites, gmail }: PageBotSnapshot['config']['groups'][number]) =>
    Object.values(channels).includes(true) || page_id !== '' || websites.length > 0 || gmail.query !== ''
  return !config.groups.some(isUsed) && !Object.values(kbNotes).some(Boolean)
}

export const createPagebotAdapter = (readSetup: ReadBotSetup): Adapter => ({
  ...RULES.pagebot,
  async snapshot({ sync }) {
    if (!pagebotAllowed(sync)) return undefined
    const stored = await readSetup()
    const setup = stored && !isUntouched(stored) ? fittingSetup(stored) : undefined
    // A setup that was lost comes back as one that waits for the user.
    return { L: new Map(setup ? [['setup', setup]] : []), store: setup ? SET_UP : [] }
  },
  /** A setup from another computer waits for the user. */
  apply: async () => ({ written: new Map() }),
})
