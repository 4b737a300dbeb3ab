import type { Outcome } from '../../messages/agent.ts'
import { swallow } from '../../platform/debug.ts'
import { handle } from '../../platform/router.ts'
import { shell } from '../../platform/services/shell.ts'
import { neighbours } from '../neighbours.ts'
import { answering, refuse } from '../util/answers.ts'
import { corvProfile } from '../util/program.ts'
import { botDir, inBotDir, isAvailable } from './folder.ts'
import { pageTokens, siteTokens } from './tokens.ts'

const setup = () => import('./setup.ts')
const control = () => import('./process.ts')
const knowledge = () => import('./knowledge.ts')
const gmail = () => import('./gmail.ts')
const questions = () => import('./questions.ts')

const answer = answering('pageBot')

/** In another profile, or without the bot, nothing is done and no file is touched. */
const ifAvailable = <Args extends unknown[], Answer>(work: (...args: Args) => Promise<Answer>) =>
  answer(async (...args: Args) => (isAvailable() ? work(...args) : refuse('Not allowed')))

function answerSetup(): void {
  handle('pageBot:get', async () => {
    if (!isAvailable()) return { available: false as const, mainOnly: !corvProfile.isDefault }
    return (await import('./status.ts')).readStatus()
  })
  handle(
    'pageBot:save',
    ifAvailable(async payload => (await setup()).save(payload)),
  )
  handle(
    'pageBot:deleteKb',
    ifAvailable(async id => (await setup()).deleteKb(id)),
  )
  handle(
    'pageBot:addFiles',
    ifAvailable(async (base, window) => (await knowledge()).addFiles(base, window)),
  )
  handle(
    'pageBot:removeFile',
    ifAvailable(async file => (await knowledge()).removeFile(file)),
  )
  handle(
    'pageBot:addUrl',
    ifAvailable(async link => (await knowledge()).addUrl(link)),
  )
  handle(
    'pageBot:removeUrl',
    ifAvailable(async link => (await knowledge()).removeUrl(link)),
  )
  handle(
    'pageBot:buildKnowledge',
    ifAvailable(async base => (await knowledge()).buildKnowledge(base)),
  )
}

function answerControl(): void {
  handle(
    'pageBot:start',
    ifAvailable(async () => (await control()).startBot('Corvella settings')),
  )
  handle(
    'pageBot:stop',
    ifAvailable(async () => (await control()).stopBot()),
  )
  handle(
    'pageBot:resume',
    ifAvailable(async ids => (await import('./resume.ts')).resume(ids)),
  )
  handle(
    'pageBot:check',
    ifAvailable(async group => (await questions()).check(group)),
  )
  handle(
    'pageBot:test',
    ifAvailable(async message => (await questions()).test(message)),
  )
  handle(
    'pageBot:ollamaModels',
    ifAvailable(async () => (await questions()).ollamaModels()),
  )
  handle(
    'pageBot:gmailFile',
    ifAvailable(async (_, window) => (await gmail()).gmailFile(window)),
  )
  handle(
    'pageBot:gmailConnect',
    ifAvailable(async group => (await gmail()).gmailConnect(group)),
  )
  handle(
    'pageBot:gmailDisconnect',
    ifAvailable(async group => (await gmail()).gmailDisconnect(group)),
  )
  handle(
    'pageBot:openFolder',
    ifAvailable(async (which): Promise<Outcome> => {
      await shell.openPath(which === 'logs' ? inBotDir('logs') : botDir())
      return { ok: true }
    }),
  )
}

/** The user's outside bot that answers customers: its setup, its start and end, and what it tells. */
export function initialize(): void {
  answerSetup()
  answerControl()
  neighbours.corvPageBot = {
    available: isAvailable,
    isRunning: async () => isAvailable() && (await (await control()).lockInfo()) !== null,
    tokenKeys: () => ({ pageTokenGroups: pageTokens.names(), siteTokenUrls: siteTokens.names() }),
    syncSnapshot: async () => (isAvailable() ? (await import('./snapshot.ts')).takeSnapshot() : null),
  }
  if (isAvailable()) import('./launch.ts').then(({ launch }) => launch()).catch(swallow)
}
