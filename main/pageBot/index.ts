import type { Outcome } from '../../messages/define.ts'
import { swallow } from '../../platform/debug.ts'
import { handle } from '../../platform/router.ts'
import { shell } from '../../platform/services/shell.ts'
import { answerAll } from '../util/answers.ts'
import { corvProfile } from '../util/program.ts'
import { botDir, inBotDir, isAvailable } from './folder.ts'

const setup = () => import('./setup.ts')
const control = () => import('./process.ts')
const knowledge = () => import('./knowledge.ts')
const gmail = () => import('./gmail.ts')
const questions = () => import('./questions.ts')

/** In another profile, or without the bot, nothing is done and no file is touched. */
const reasonToRefuse = () => (isAvailable() ? undefined : 'Not allowed')

async function readStatus() {
  if (!isAvailable()) return { available: false as const, mainOnly: !corvProfile.isDefault }
  return (await import('./status.ts')).readStatus()
}

async function openFolder(which: 'logs' | 'bot'): Promise<Outcome> {
  await shell.openPath(which === 'logs' ? inBotDir('logs') : botDir())
  return { ok: true }
}

/** The user's outside bot that answers customers: its setup, its start and end, and what it tells. */
export function initialize(): void {
  handle('pageBot:get', readStatus)
  answerAll(
    'pageBot',
    {
      'pageBot:save': async payload => (await setup()).save(payload),
      'pageBot:deleteKb': async id => (await setup()).deleteKb(id),
      'pageBot:addFiles': async (base, window) => (await knowledge()).addFiles(base, window),
      'pageBot:removeFile': async file => (await knowledge()).removeFile(file),
      'pageBot:addUrl': async link => (await knowledge()).addUrl(link),
      'pageBot:removeUrl': async link => (await knowledge()).removeUrl(link),
      'pageBot:buildKnowledge': async base => (await knowledge()).buildKnowledge(base),
      'pageBot:start': async () => (await control()).startBot('Corvella settings'),
      'pageBot:stop': async () => (await control()).stopBot(),
      'pageBot:resume': async ids => (await import('./resume.ts')).resume(ids),
      'pageBot:check': async group => (await questions()).check(group),
      'pageBot:test': async message => (await questions()).test(message),
      'pageBot:ollamaModels': async () => (await questions()).ollamaModels(),
      'pageBot:gmailFile': async (_, window) => (await gmail()).gmailFile(window),
      'pageBot:gmailConnect': async group => (await gmail()).gmailConnect(group),
      'pageBot:gmailDisconnect': async group => (await gmail()).gmailDisconnect(group),
      'pageBot:openFolder': openFolder,
    },
    reasonToRefuse,
  )
  if (isAvailable()) import('./launch.ts').then(({ launch }) => launch()).catch(swallow)
}
