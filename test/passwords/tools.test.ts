import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { ACCOUNT, openBitwardenServer } from './bitwardenServer.ts'
import {
  answer,
  assertUnreadable,
  DIALOG,
  dialogSays,
  holds,
  keyTurnsRed,
  type LoginSite,
  newFolder,
  noDialog,
  openLoginSite,
  pressKey,
} from './support.ts'

const BOX = '#manager-setup-drop-box'
const RETRY = "Make sure you're using the right file"
const folder = newFolder()
const userDataPath = newFolder()
const commandLines = join(folder, 'arguments')
const environment = { BITWARDENCLI_APPDATA_DIR: folder }

/** A tool as the user has unpacked it: one file, which may not be run yet. It notes its arguments. */
function unpacked(name: string, script: string, first = ''): string {
  const file = join(folder, name)
  const run = `tool() { '${process.execPath}' '${resolve(script)}' "$@"; }\n${first}\ntool "$@"`
  writeFileSync(file, `#!/bin/sh\necho "$@" >> '${commandLines}'\n${run}\n`)
  return file
}

/** The real one does so by itself once in some dozens of sign-ins: the first key that it gives is void. */
const LOCKS_ONCE = `if [ "$1" = unlock ] && [ ! -e '${folder}/locked' ]; then
  tool "$@" && tool lock > '${folder}/locked'
  exit
fi`
const bw = unpacked('bw', 'test/node_modules/@bitwarden/cli/build/bw.js', LOCKS_ONCE)
const op = unpacked('op', 'test/passwords/onePasswordTool.mjs')
const installed = (name: string) => join(userDataPath, 'tools', name)

let server: { close(): void }
let site: LoginSite
let browser: Browser
let settings: TabPage

before(async () => {
  site = await openLoginSite()
  server = await openBitwardenServer(folder, [
    ['https://www.shop.localhost/login', 'ada', 'from-bitwarden'],
    ['https://shop.localhost', null, null],
  ])
  browser = await startBrowser({ userDataPath, environment })
})

after(() => {
  server.close()
  site.close()
})

const MANAGER = `document.getElementById('selected-password-manager')`

async function openSettings(): Promise<TabPage> {
  await typeAddress(browser, 'zuli://settings')
  const page = await browser.findPage('/settings/index.html')
  await page.until(`${MANAGER}.value`)
  return page
}

async function chooseManager(name: string): Promise<void> {
  await settings.evaluate(`${MANAGER}.value = '${name}'; ${MANAGER}.dispatchEvent(new Event('change'))`)
  await dialogSays(browser, `Finish setting up ${name} to use Autofill`)
}

test('leaving the set-up goes back to the built-in manager, whose passwords Settings can show', async () => {
  settings = await openSettings()
  await chooseManager('Bitwarden')
  assert.ok(await browser.evaluate(`document.getElementById('passwords-button').hidden`))
  await browser.click('#manager-setup-disable')
  await becomes(() => settings.evaluate(`${MANAGER}.value`), 'Built-in password manager')
  await settings.evaluate(`document.querySelector('#keychain-view-link:not([hidden])').click()`)
  await dialogSays(browser, 'Create a PIN')
  browser.press('Escape')
  await noDialog(browser)
})

test('an archive, a failed copy and a refused key each give their sentence; then the tool signs in', async () => {
  await chooseManager('Bitwarden')
  await browser.dropFile(unpacked('bw.zip', ''), BOX)
  await dialogSays(browser, RETRY)

  mkdirSync(join(installed('bw'), 'in the way'), { recursive: true })
  await browser.dropFile(bw, BOX)
  await dialogSays(browser, 'The tool could not be installed: ')
  rmSync(installed('bw'), { recursive: true })

  await browser.dropFile(bw, BOX)
  await answer(browser, 'View API Key', ACCOUNT.clientID, 'wrong')
  await dialogSays(browser, 'Failed to unlock the password store: client_id or client_secret is incorrect.')
  assert.ok(!existsSync(installed('bw')))

  await browser.dropFile(bw, BOX)
  await answer(browser, 'View API Key', ` ${ACCOUNT.clientID} `, ACCOUNT.clientSecret)
  await noDialog(browser)
  assert.equal(statSync(installed('bw')).mode & 0o777, 0o755)
})

let commandsSeen = 0

/** Waits for the tool's next commands one by one: on a busy computer each takes many seconds. */
async function toolRuns(...commands: string[]): Promise<void> {
  for (const command of commands) {
    commandsSeen = await keepTrying(`the tool runs "${command}"`, () => {
      const lines = readFileSync(commandLines, 'utf8').split('\n')
      return lines.findIndex((line, index) => index >= commandsSeen && line.startsWith(command)) + 1
    })
  }
}

const MASTER_PROMPT = 'Enter your Bitwarden master password'

test('Bitwarden asks again after a wrong master password, fills, and is open in a second window too', async () => {
  const page = await visit(browser, site.at('shop', 'login'))
  await pressKey(page)
  await answer(browser, MASTER_PROMPT, 'wrong')
  await answer(browser, 'Invalid master password.', ACCOUNT.password)
  await toolRuns('sync', 'list')
  await holds(page, 'ada', 'from-bitwarden')

  await browser.evaluate('globalThis.isFirst = true')
  browser.press('ctrl+shift+n')
  await browser.findWindow(
    `!globalThis.isFirst && document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`,
  )
  const address = site.at('www.shop.localhost', 'login')
  browser.type(`${address}\n`)
  await holds(await browser.findPage(address), 'ada', 'from-bitwarden')
  browser.press('ctrl+shift+w')
  await becomes(browser.countWindows, 1)
  await page.until('document.hasFocus()')
})

test("another host of the domain is filled only at the user's request; a look-alike host never", async () => {
  const sibling = await visit(browser, site.at('blog.shop.localhost', 'login'))
  await toolRuns('list items --url blog.shop.localhost')
  await sibling.evaluate(`globalThis.fills = 0; pass.oninput = () => fills++`)
  await pressKey(sibling)
  await holds(sibling, 'ada', 'from-bitwarden')
  assert.equal(await sibling.evaluate('fills'), 1)

  const lookAlike = await visit(browser, site.at('sh_op', 'login'))
  await pressKey(lookAlike)
  await keyTurnsRed(lookAlike)
})

test('after the vault was locked outside, the next request of the user asks again', async () => {
  await promisify(execFile)(installed('bw'), ['lock'], {
    env: { ...process.env, ...environment },
    timeout: 60_000,
  })
  const page = await visit(browser, site.at('shop', 'login'))
  await pressKey(page)
  await answer(browser, MASTER_PROMPT, ACCOUNT.password)
  await toolRuns('sync', 'list')
  await holds(page, 'ada', 'from-bitwarden')
})

const ONE_PASSWORD = ['ada@example.com', 'one-master', 'A3-SECRET-KEY']

test("1Password refuses an old tool, and shows the tool's words as text", async () => {
  settings = await openSettings()
  await chooseManager('1Password')
  await browser.dropFile(
    unpacked('old-op', 'test/passwords/onePasswordTool.mjs', 'export STAND_IN_VERSION=2.1.9'),
    BOX,
  )
  await dialogSays(browser, 'The tool is older than version 2.2.0.')
  await browser.dropFile(op, BOX)
  await answer(browser, 'Sign in to your password manager', 'ada@example.com', 'one-master', 'wrong')
  await dialogSays(browser, `[ERROR] <b>invalid</b> credentials ${RETRY}`)
  assert.ok(!existsSync(installed('op')))
  await browser.dropFile(op, BOX)
  await answer(browser, 'Sign in to your password manager', ...ONE_PASSWORD)
  await noDialog(browser)
})

test('1Password signs in again when its tool has lost the account, and fills the login of this host', async () => {
  rmSync(join(homedir(), 'op-account'))
  const page = await visit(browser, site.at('shop', 'login'))
  await pressKey(page)
  await answer(browser, 'Enter your 1Password master password', 'one-master')
  await answer(browser, 'Sign in to your password manager', ...ONE_PASSWORD)
  await holds(page, 'ada', 'from-1password')
  assert.equal(await browser.evaluate(`${DIALOG}?.textContent`), undefined)
})

test("no secret stands among a tool's arguments, in the profile or in the output", async () => {
  await browser.close()
  const secrets = [
    ACCOUNT.password,
    ACCOUNT.clientSecret,
    'from-bitwarden',
    'from-1password',
    ...ONE_PASSWORD.slice(1),
  ]
  const lines = readFileSync(commandLines, 'utf8')
  for (const secret of [...secrets, '--session ', '==']) assert.ok(!lines.includes(secret), secret)
  assertUnreadable(userDataPath, secrets)
})
