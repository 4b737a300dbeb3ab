import type { PageBotSnapshot } from '../../pageBot/corvPageBot.ts'
import { RULES } from '../collections/index.ts'
import { fittingSetup } from '../collections/pagebot.ts'
import { pagebotAllowed } from '../phase.ts'
import type { Adapter } from '../records.ts'

/** Gives nothing while the bot has not been set up. */
export type ReadBotSetup = () => Promise<PageBotSnapshot | null>

const SET_UP = [{ id: 'set up', changes: 0 }]

export const createPagebotAdapter = (readSetup: ReadBotSetup): Adapter => ({
  ...RULES.pagebot,
  async snapshot({ sync }) {
    if (!pagebotAllowed(sync)) return undefined
    const stored = await readSetup()
    const setup = stored && fittingSetup(stored)
    // A setup that was lost comes back as one that waits for the user.
    return { L: new Map(setup ? [['setup', setup]] : []), store: setup ? SET_UP : [] }
  },
  /** A setup from another computer waits for the user. */
  apply: async () => ({ written: new Map() }),
})
