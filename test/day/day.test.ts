import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { clickButton, entries, runTask } from '../agent/panel.ts'
import { IS_APP_WINDOW } from '../apps/support.ts'
import { profileWith, whenLoaded, writeExtension } from '../extensions/support.ts'
import { answer, assertUnreadable, dialogSays, focusField, HAS_TAB, holds } from '../passwords/support.ts'
import { fillIn, showView, texts } from '../skills/views.ts'
import {
  answerApproval,
  type BrowserWithBridge,
  callTool,
  profileWithBridge,
  startWithBridge,
} from '../support/bridge.ts'
import type { Browser } from '../support/browser.ts'
import { makeChromiumProfile } from '../support/chromiumProfile.ts'
import { CLAUDE_KEY, type Claude, startClaude } from '../support/claude.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { idOf } from '../support/modelPlan.ts'
import { startSyncServer } from '../support/syncServer.ts'
import { editAddress, openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import {
  isSynced,
  newProfile,
  openPanel,
  panelSays,
  startComputer,
  syncNow,
  turnOn,
} from '../sync/computers.ts'
import { ADS, type Board, EXPORT, openBoard, PASSWORD } from './board.ts'

const PIN = '48151623'

/** Adds to the board's title how many tickets there are. */
const counter = writeExtension(
  'Ticket counter',
  {
    content_scripts: [
      { matches: ['http://kiln.localhost/', 'http://kiln.localhost/?app'], js: ['count.js'] },
    ],
  },
  { 'count.js': `document.title += ' ' + document.querySelectorAll('li').length` },
)

const home = mkdtempSync(join(tmpdir(), 'corvella-day-'))
const userDataPath = profileWith([counter])
const secondProfile = newProfile()
let board: Board
let claude: Claude
let server: Awaited<ReturnType<typeof startSyncServer>>
let browser: BrowserWithBridge
let editor: Client
let networkLog: string
let second: Browser | undefined

const start = (options: Parameters<typeof startWithBridge>[0]) =>
  startWithBridge({
    userDataPath,
    environment: {
      ANTHROPIC_BASE_URL: claude.address,
      CORVELLA_SYNC_URL: server.address,
      CORVELLA_TEST_BROWSER_ROOTS: home,
    },
    ...options,
  })

before(async () => {
  ;[board, claude, server] = await Promise.all([openBoard(), startClaude(), startSyncServer()])
  await makeChromiumProfile(
    join(home, 'Local/Google/Chrome/User Data'),
    { name: 'Kiln board', url: `${board.address}/` },
    [`${board.address}/guide`],
  )
  await profileWithBridge(userDataPath)
  const settings = { ...board.settings, agentEngine: 'api', filtering: { blockingLevel: 1 } }
  browser = await start({ settings })
  await invoke(browser, 'agent:setKey', CLAUDE_KEY)
  await whenLoaded(browser, counter)
  await turnOn(browser, 'sync:setupPassphrase')
})

after(async () => {
  await second?.close()
  await browser?.close()
  for (const each of [board, claude, server]) each?.close()
  for (const folder of [home, userDataPath, secondProfile, counter.path]) removeFolder(folder)
})

test('a day with everything on: each feature finds what the others have left', async () => {
  await moveInFromChromium()
  await signInAndSavePassword()
  await letAgentFileTicket()
  await recordSkill()
  await letEditorLook()
  await readAndDownload()
  await installApp()
  await comeBackAfterKill()
  await runSkill()
  await openSecondBrowser()
  await searchForPassword()
})

async function moveInFromChromium(): Promise<void> {
  await browser.click('#menu-button')
  await choose(browser, 'Import from another browser...')
  await browser.click('#corv-browser-import .primary')
  await browser.until(
    `document.querySelector('.import-headline')?.textContent === 'Imported 1 bookmark, 1 history entry'`,
  )
  browser.press('Escape')
  await findBookmark(browser)
  await browser.click('.searchbar-item')
}

async function findBookmark(window: Browser): Promise<void> {
  await editAddress(window)
  window.type('kiln bo')
  await window.until(`document.querySelector('.searchbar-item')?.textContent.includes('Kiln board')`)
}

async function signInAndSavePassword(): Promise<void> {
  const page = await browser.findPage('/login')
  await focusField(page, '[name=username]')
  browser.type(`ada\t${PASSWORD}`)
  await holds(page, 'ada', PASSWORD)
  browser.press('Return')
  await browser.click('#password-capture-save')
  await answer(browser, 'Create a PIN', PIN, PIN)
  await showsTabs(browser, '[Kiln 0]')
}

async function letAgentFileTicket(): Promise<void> {
  claude.plan = [
    { calls: [['navigate', { url: `${board.address}/leave` }], ['fill_saved_login'], ['read_page']] },
    page => ({ calls: [['click', { id: idOf(page, 'Sign in') }], ['read_page']] }),
    page => ({
      calls: [
        ['type_text', { id: idOf(page, 'input(text)'), text: 'Crack in the lid' }],
        ['select_option', { id: idOf(page, 'select'), option: 'Fault' }],
        ['click', { id: idOf(page, 'File ticket') }],
        ['screenshot'],
      ],
    }),
    { text: 'It is filed.' },
  ]
  await browser.click('#agent-button')
  assert.equal((await runTask(browser, 'file the crack')).at(-1), 'assistant: It is filed.')
  assert.deepEqual(board.tickets, ['Fault: Crack in the lid'])
  await showsTabs(browser, '[Kiln 1]')
}

async function recordSkill(): Promise<void> {
  await typeAddress(browser, `${board.address}/leave`)
  const page = await browser.findPage('/login', `document.readyState === 'complete' && document.hasFocus()`)
  await holds(page, 'ada', PASSWORD)
  await showView(browser, 'Skills')
  await clickButton(browser, 'Record a new skill')
  await becomes(() => texts(browser, '.skill-banner strong'), ['1 step'])
  await page.click('button')
  await showsTabs(browser, '[Kiln 1]')
  await page.click('[name=title]')
  await page.until(`document.activeElement.name === 'title' && document.hasFocus()`)
  browser.type('Weekly check')
  browser.press('Return')
  await showsTabs(browser, '[Kiln 2]')
  await clickButton(browser, 'Stop')
  await becomes(
    () => texts(browser, '.skill-review li > :first-child'),
    [
      `Open ${new URL(board.address).host}/login`,
      'Fill your saved login',
      'Click "Sign in"',
      'Type "Weekly check" in "Title"',
      'Press Enter',
    ],
  )
  await fillIn(browser, '.agent-sub-view input[type="text"]', 'Weekly')
  browser.press('Return')
  await browser.until(`document.querySelector('.agent-card[aria-label="Weekly"]')`)
}

async function letEditorLook(): Promise<void> {
  editor = await browser.connect('Editor')
  const log = callTool(editor, 'get_network_log')
  await answerApproval(browser, 'Always allow')
  networkLog = await log
  assert.match(networkLog, /POST {2}303 .*\/session/)
  const { content } = await editor.callTool({ name: 'screenshot' })
  assert.equal((content as { type: string }[]).at(-1)?.type, 'image')
}

async function readAndDownload(): Promise<void> {
  const shown = (path: string, isWanted: string) =>
    browser.findPage(`?url=${encodeURIComponent(board.address + path)}`, isWanted)
  await visit(browser, `${board.address}/guide`)
  await browser.click('.tab-item.active .reader-button')
  await shown(
    '/guide',
    `document.querySelector('.reader-frame')?.contentDocument.querySelector('.reader-main')`,
  )
  await openTab(browser, `${board.address}/manual.pdf`)
  await shown(
    '/manual.pdf',
    `document.querySelector('.textLayer')?.textContent.includes('Page 1 of the book')`,
  )

  const page = await visit(browser, `${board.address}/`)
  await page.click('[download]')
  const file = join(home, 'tickets.csv')
  await answerSaveDialog(browser, file)
  await becomes(() => readFileSync(file, 'utf8'), EXPORT)
}

async function installApp(): Promise<void> {
  await browser.click('#corv-app-btn')
  await browser.until(`document.activeElement?.id === 'corv-app-name'`)
  browser.press('Return')
  const app = await browser.findWindow(IS_APP_WINDOW)
  await app.findPage('/?app', `document.title === 'Kiln 2'`)
}

async function comeBackAfterKill(): Promise<void> {
  await editor.close()
  await browser.kill('program')
  browser = await start({ isReady: HAS_TAB })
  await browser.until(`document.querySelector('#ntp-apps .ntp-tile')?.title.startsWith('Kiln')`)
  await browser.until(`document.querySelector('.searchbar-item')?.textContent.startsWith('Return to')`)
  await browser.click('.searchbar-item')
  await showsTabs(browser, 'How to fire the kiln', '[Kiln 2]')

  browser.press('ctrl+j')
  await browser.until(`document.querySelector('.corv-dl-item')?.textContent.includes('tickets.csv')`)
  browser.press('Escape')
}

async function runSkill(): Promise<void> {
  await showView(browser, 'Skills')
  await clickButton(browser, 'Run')
  await dialogSays(browser, 'Enter your PIN')
  // The skill asks for it, and has not taken the keyboard from whoever was typing.
  await browser.click('#pin-current')
  await answer(browser, 'Enter your PIN', PIN)
  await keepTrying('the end', async () => (await entries(browser)).includes('action: Skill "Weekly": done'))
  assert.deepEqual(board.tickets, ['Fault: Crack in the lid', 'Wish: Weekly check', 'Wish: Weekly check'])
}

async function openSecondBrowser(): Promise<void> {
  await isSynced(browser)
  await syncNow(browser)
  second = await startComputer('right', secondProfile, server.address)
  await turnOn(second, 'sync:unlock')
  await findBookmark(second)
  second.press('Escape')
  await openPanel(second)
  await panelSays(second, 'How to fire the kiln')
}

async function searchForPassword(): Promise<void> {
  await second?.close()
  await browser.close()
  for (const profile of [userDataPath, secondProfile]) assertUnreadable(profile, [PASSWORD, PIN])
  const synced = server.requests.map(({ url, body }) => `${url} ${body}`)
  const told = JSON.stringify([claude.requests, networkLog, synced])
  assert.match(told, /input\(password\) \\+"\(filled\)/)
  assert.doesNotMatch(told, new RegExp(`${PASSWORD}|${PIN}`))
  assert.ok(!board.heard.some(address => address.startsWith(ADS)))
}
