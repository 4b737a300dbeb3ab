import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { clickButton } from '../agent/panel.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { chooseFile } from '../support/fileChooser.ts'
import { groupWith, makeBotFolder, onMessenger } from '../support/pageBot/botFolder.ts'
import { openSite } from '../support/site.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { fill, isLoaded, press, SCREEN, says, textOf } from './screen.ts'

/** As far from UTC as a clock can be. */
const TIME_ZONE = 'Pacific/Kiritimati'
const localDay = (ago: number) =>
  new Intl.DateTimeFormat('sv', { timeZone: TIME_ZONE }).format(Date.now() - ago * 86_400_000)

const group = groupWith({ business_name: 'The Shop', channels: onMessenger, page_id: '12345' })
const MARKUP = '<img src=x onerror="document.title=1">'
const events = Array.from({ length: 25 }, (_, index) => ({
  at: `2030-01-01T10:00:${index}`,
  type: 'draft',
  channel: 'email',
  customer: `Customer ${index}`,
  customer_message: MARKUP,
  reply: 'Hello',
}))

const files = mkdtempSync(join(tmpdir(), 'corvella-bot-files-'))
const bot = makeBotFolder({
  'config.json': {
    knowledge_bases: [{ id: 'main', name: 'Main knowledge' }],
    groups: [group, { ...group, id: 'other', name: 'Shop & more', page_id: '54321' }],
  },
  'knowledge.md': 'Tea costs 3.',
  'state.json': {
    conversations: {
      'web:1': { paused_until: '2999-01-01T22:05:00Z', customer: 'Ada', group: 'shop' },
      'fb:2': { paused_until: '2999-01-02T22:05:00Z', customer: 'Bo', channel: 'messenger', group: 'shop' },
      'fb:3': { paused_until: '2020-01-01T22:05:00Z', customer: 'Cy' },
    },
    usage_groups: {
      shop: {
        name: 'Old name',
        days: {
          [localDay(0)]: { replies: 2, total: 2001, cost_usd: 0.5 },
          [localDay(6)]: { replies: 1, total: 999, cost_usd: 20 },
          [localDay(7)]: { replies: 7, total: 0, cost_usd: 0 },
        },
      },
    },
  },
  'logs/conversations.jsonl': `${events.map(event => JSON.stringify(event)).join('\n')}\n{"at": "20`,
})
let browser: Browser

before(async () => {
  browser = await startBrowser({ environment: { CORVELLA_BOT_DIR: bot.path, TZ: TIME_ZONE } })
  await browser.click('#agent-button')
  await clickButton(browser, 'Agent settings')
  await clickButton(browser, 'Set up Page Reply Bot (Facebook Messenger)')
  await isLoaded(browser)
})
after(async () => {
  await browser?.close()
  await bot.remove()
  rmSync(files, { recursive: true })
})

const lines = (selector: string) =>
  browser.evaluate<string[]>(
    `[...document.querySelectorAll('${SCREEN} ${selector}')].filter(each => each.checkVisibility())
      .map(each => each.innerText.replace(/\\s+/g, ' ').trim())`,
  )

const CHOOSER = `document.querySelector('.file-chooser .file-table')`

test('the overview tells what the bot did, by the clock of this computer', async () => {
  const shown = await lines('.bot-event')
  assert.equal(shown.length, 19)
  assert.equal(shown[0], `2030-01-01 10:00:24 · Draft · Gmail · Customer 24 “${MARKUP}” → Hello`)
  const usage = await lines('.bot-usage tbody tr')
  // How much of last week lies in this month depends on the day.
  assert.deepEqual(
    usage.filter(line => !line.startsWith('This month')),
    [
      'Today 2 ₱30.00 ₱15.00 1,001',
      'Last 7 days 3 ₱1,230.00 ₱410.00 1,000',
      'All time 10 ₱1,230.00 ₱123.00 300',
    ],
  )
  assert.deepEqual(await lines('.bot-item'), [
    'Ada Website · shop · Handed over to the team, paused until 12:05 PM Resume now',
    'Bo Messenger · shop · Handed over to the team, paused until 12:05 PM Resume now',
  ])
  await press(browser, 'Resume now')
  await says(browser, 'Resumed. The bot answers this chat again.')
  assert.equal(bot.json('state.json').conversations['web:1'].paused_until, null)
  assert.equal((await lines('.bot-item')).length, 1)
})

test('the bot goes live only after a question, and Escape closes nothing else', async () => {
  await press(browser, 'Live')
  await press(browser, 'Start bot')
  await browser.until(`document.activeElement?.textContent === 'Cancel'`)
  browser.press('Escape')
  await browser.until(`document.activeElement?.textContent === 'Start bot'`)
  assert.deepEqual(bot.running(), [])
  await press(browser, 'Start bot')
  await press(browser, 'Start live')
  await says(browser, 'The bot is running.')
  assert.equal(await textOf(browser, '.bot-pill'), 'Running live')

  await press(browser, 'Draft mode')
  await press(browser, 'Save settings')
  await says(browser, 'Saved. The bot restarted with the new settings.')
  assert.equal(await textOf(browser, '.bot-pill'), 'Running (draft)')
  await press(browser, 'Stop bot')
  await says(browser, 'The bot is stopped.')
  assert.equal(bot.has('logs/overlaps.log'), false)
})

test('files and links are read, and what is being typed stays', async () => {
  const file = join(files, 'price list.txt')
  writeFileSync(file, 'Tea: 3')
  await press(browser, 'Knowledge')
  await press(browser, 'Add files')
  await browser.until(CHOOSER)
  browser.press('Escape')
  await browser.until(`!${CHOOSER} && document.querySelector('${SCREEN}')`)
  for (const time of [1, 2]) {
    await press(browser, 'Add files')
    await chooseFile(browser, file)
    await says(browser, `Read ${time} of ${time} sources.`)
  }
  await fill(browser, 'Address of a website page', 'ftp://shop.example')
  browser.press('Return')
  await says(browser, 'Use an http or https address.')
  await fill(browser, 'Address of a website page', 'http://127.0.0.1:9/')
  browser.press('Return')
  await says(browser, 'Read 2 of 3 sources.')
  assert.deepEqual(await lines('.bot-item'), [
    'price list (2).txt 6 characters',
    'price list.txt 6 characters',
    'http://127.0.0.1:9/ not read yet',
  ])
  assert.match((await lines('.bot-results li'))[0]!, /^http:\/\/127\.0\.0\.1:9\/: .*refused/)

  await fill(browser, 'Notes', 'Tea costs 4.')
  await press(browser, 'Read files')
  await says(browser, 'Read 2 of 3 sources.')
  assert.equal(await browser.evaluate(`document.querySelector('${SCREEN} textarea').value`), 'Tea costs 4.')

  bot.misbehave('no answer')
  await press(browser, 'Save settings')
  await says(browser, 'Saved.')
  assert.equal(await browser.evaluate(`document.querySelector('${SCREEN} textarea').value`), 'Tea costs 4.')
  await press(browser, 'Save settings')
  await says(browser, 'Saved.')
  assert.equal(bot.read('knowledge.md'), 'Tea costs 4.')
  bot.misbehave('')
})

test('a customer’s message is tried, and the channels of one group are tested', async () => {
  await press(browser, 'Try it')
  const cases: [message: string, reply: string][] = [
    ['How much is tea?', 'The Shop on website: Tea costs 4.'],
    ['A complaint', 'The Shop on website: Tea costs 4.Hands over to your team: A complaint'],
    ['Our newsletter', 'The bot would skip this message: it does not look like it comes from a customer.'],
    ['This is broken', 'The model did not answer'],
  ]
  for (const [message, reply] of cases) {
    await fill(browser, 'Message of a customer', message)
    browser.press('Return')
    await becomes(() => textOf(browser, 'div.bot-output'), reply)
  }

  await press(browser, 'Groups & channels')
  await press(browser, 'Test this')
  await becomes(() => textOf(browser, 'pre.bot-output'), 'Shop · Messenger: PROBLEM: no Page token')
})

test('each group has a Gmail of its own', async () => {
  const client = join(files, 'client.json')
  await press(browser, 'Answer customer emails')
  for (const [kind, sentence] of [
    ['web', 'This client is a "Web application". Create an OAuth client of type "Desktop app" instead.'],
    ['installed', "Google file added. Now connect each group's Gmail."],
  ] as const) {
    writeFileSync(client, JSON.stringify({ [kind]: { client_id: 'a', client_secret: 'b' } }))
    await press(browser, 'Choose Google file')
    await chooseFile(browser, client)
    await says(browser, sentence)
  }
  await press(browser, "Connect this group's Gmail")
  await says(browser, 'Gmail connected for Shop: shop@example.com')
  bot.misbehave('stays signed in')
  await press(browser, 'Disconnect')
  await says(browser, 'Gmail was not disconnected: Google did not answer')
  bot.misbehave('')
  await press(browser, 'Disconnect')
  await browser.until(
    `document.querySelector('${SCREEN} .bot-message').textContent.startsWith('Gmail disconnected for Shop.')`,
  )
})

test('pages load while the bot hangs', async () => {
  bot.misbehave('hangs')
  await press(browser, 'Save settings')
  browser.press('Escape')
  await browser.until(`!document.querySelector('${SCREEN}')`)
  const site = await openSite({ tea: 'Tea.' })
  const page = await visit(browser, `${site.address}/tea`)
  assert.equal(await page.evaluate('document.body.textContent'), 'Tea.')
  site.close()
})
