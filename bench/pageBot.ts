import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { openScreen } from '../test/pageBot/screen.ts'
import { startBrowser } from '../test/support/browser.ts'
import { makeBotFolder } from '../test/support/pageBot/botFolder.ts'
import { report } from './support/figures.ts'
import { watchPauses } from './support/pauses.ts'

const LOG_SIZE = 200 * 2 ** 20

const bot = makeBotFolder({ 'logs/conversations.jsonl': '' })
const event = `${JSON.stringify({ at: '2030-01-01T10:00:00', type: 'reply', reply: 'Hello. '.repeat(100) })}\n`
const block = event.repeat(2000)
for (let size = 0; size < LOG_SIZE; size += block.length)
  appendFileSync(join(bot.path, 'logs/conversations.jsonl'), block)

const pauses = watchPauses(bot.path)
const browser = await startBrowser({ environment: { CORVELLA_BOT_DIR: bot.path, ...pauses.environment } })
await pauses.longest(browser)
await openScreen(browser)
report(
  'longest stall of the main process while the screen opens, with 200 MB of events',
  await pauses.longest(browser),
  50,
  ' ms',
)
await browser.close()
await bot.remove()
