import { isRecord, type Outcome } from '../../messages/define.ts'
import { refuse } from '../util/answers.ts'
import { asList, asRecord } from '../util/json.ts'
import { inBotDir, readJson, writeWhole } from './folder.ts'
import { inBotLine, lockInfo } from './process.ts'

const MAX_CHATS = 200
const CHAT_ID = /^[\w:.@-]{1,200}$/

/** Lets the bot answer these chats again. `pending`: the running bot will see to it on its next round. */
export const resume = (ids: string | readonly string[]): Promise<Outcome<{ pending: boolean }>> =>
  inBotLine(async () => {
    const wanted = [ids]
      .flat()
      .map(String)
      .filter(id => CHAT_ID.test(id))
      .slice(0, MAX_CHATS)
    if (wanted.length === 0) return refuse('Nothing to resume.')
    // The state is the bot's own file while it runs.
    if (await lockInfo()) {
      const file = inBotDir('resume.json')
      const all = new Set([...asList(await readJson(file)), ...wanted])
      await writeWhole(file, JSON.stringify([...all]))
      return { ok: true, pending: true }
    }
    const state = await readJson(inBotDir('state.json'))
    const conversations = asRecord(state).conversations
    if (!isRecord(conversations)) return refuse('No bot state yet.')
    const resumed = wanted
      .filter(id => Object.hasOwn(conversations, id))
      .map(id => [id, { ...asRecord(conversations[id]), paused_until: null, pause_reason: null }])
    const changed = {
      ...asRecord(state),
      conversations: { ...conversations, ...Object.fromEntries(resumed) },
    }
    await writeWhole(inBotDir('state.json'), JSON.stringify(changed, undefined, 1))
    return { ok: true, pending: false }
  })
