import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { clickButton } from '../agent/panel.ts'
import { type BrowserWithBridge, startWithBridge } from '../support/bridge.ts'
import { type Claude, startClaude } from '../support/claude.ts'
import { CLAUDE_CODE, type ClaudeHome, makeClaudeHome } from '../support/claudeCode.ts'
import { becomes } from '../support/wait.ts'

const LAN = '192.168.7.7'

let api: Claude
let home: ClaudeHome
let browser: BrowserWithBridge

const says = (text: string) =>
  browser.until(`document.querySelector('.agent-connections').innerText.includes(${JSON.stringify(text)})`)

/** Pastes into the composer what a button has copied. */
async function copyWith(button: string): Promise<string> {
  const input = `document.querySelector('.agent-input')`
  await clickButton(browser, button)
  await browser.until(`document.querySelector('[data-wanted]').textContent === 'Copied'`)
  await browser.evaluate(`${input}.value = ''; ${input}.focus()`)
  browser.press('ctrl+v')
  await browser.until(`${input}.value`)
  return browser.evaluate(`${input}.value`)
}

async function tick(label: string): Promise<void> {
  await browser.evaluate(`{
    const label = [...document.querySelectorAll('.agent-check')].find(each => each.textContent.includes('${label}'))
    label.scrollIntoView({ block: 'center' })
    label.dataset.label = '${label}'
  }`)
  await browser.click(`[data-label="${label}"] input`)
}

function snippet(key: string, host: string): string {
  const { port, token } = browser.record()
  const corvella = {
    type: 'http',
    url: `http://${host}:${port}/mcp`,
    headers: { Authorization: `Bearer ${token}` },
  }
  return JSON.stringify({ [key]: { corvella } }, undefined, 2)
}

before(async () => {
  api = await startClaude()
  home = makeClaudeHome(api)
  // The tests' network has no private address, so the program is told of one. Nothing is sent there.
  const adapter = join(home.folder, 'adapter.cjs')
  writeFileSync(
    adapter,
    `require('os').networkInterfaces = () => ({ wlan0: [{ family: 'IPv4', address: '${LAN}' }] })`,
  )
  browser = await startWithBridge({
    environment: { ...home.environment, NODE_OPTIONS: `--require ${adapter}` },
  })
  await browser.click('#agent-button')
  await says(`Address: http://127.0.0.1:${browser.record().port}/mcp`)
})

after(async () => {
  await browser.close()
  api.close()
})

test('every copy button gives its text', async () => {
  const { port, token } = browser.record()
  assert.equal(await copyWith('Copy VS Code settings'), snippet('servers', '127.0.0.1'))
  assert.equal(await copyWith('Copy for Cursor, Cline...'), snippet('mcpServers', '127.0.0.1'))
  assert.match(
    await copyWith('Copy VS Code debugger config'),
    /"name": "Attach to Corvella",\n {2}"port": 9223,/,
  )

  await tick('other computers')
  await says(`On the other computer, use: http://${LAN}:${port}/mcp`)
  assert.equal(await copyWith('VS Code settings (other PC)'), snippet('servers', LAN))
  assert.equal(await copyWith('Cursor, Cline... (other PC)'), snippet('mcpServers', LAN))
  assert.equal(
    await copyWith('Claude Code command (other PC)'),
    `claude mcp add --scope user --transport http corvella http://${LAN}:${port}/mcp --header "Authorization: Bearer ${token}"`,
  )
})

test('the pairing code leads a phone to this computer', async () => {
  await tick('my phone')
  await says('Claude Code is not installed on this PC yet.')
  await clickButton(browser, 'New phone token (unpairs phones)')
  await says('New phone token made.')
  const [scheme, code] = (await copyWith('Copy pairing code')).split(':')
  const { v, name, port, addresses, token } = JSON.parse(Buffer.from(code!, 'base64url').toString())
  assert.deepEqual([scheme, v, port, addresses], ['corv-pc', 1, browser.record().port, [LAN]])
  assert.equal((await browser.ask('/phone/info', { token })).body.name, name)
})

test('a new token that cannot be saved is not told as made', async () => {
  const file = join(browser.userDataPath, 'claudeCodeBridge.json')
  const old = readFileSync(file)
  rmSync(file)
  mkdirSync(file)
  await clickButton(browser, 'New token (disconnects old setups)')
  await says('it could not be saved')
  rmdirSync(file)
  writeFileSync(file, old)
  await clickButton(browser, 'New token (disconnects old setups)')
  await says('New token made.')
})

test('"Add to VS Code" writes its user settings', async () => {
  await clickButton(browser, 'Add to VS Code')
  await says('VS Code was not found on this computer.')
  const folder = join(home.folder, '.config/Code/User')
  mkdirSync(folder, { recursive: true })
  await clickButton(browser, 'Add to VS Code')
  await says('Added to VS Code.')
  assert.equal(readFileSync(join(folder, 'mcp.json'), 'utf8'), snippet('servers', '127.0.0.1'))
})

test('after "Add to Claude Code", also over an old entry, Claude Code connects', async () => {
  // One that can't be told the token but in its arguments.
  home.install(
    `case "$*" in *add-json*) echo 'Invalid configuration' >&2;; *) echo "Bad header: $*" >&2;; esac; exit 1`,
  )
  await clickButton(browser, 'Add to Claude Code')
  await says('Bearer [key] Use "Copy VS Code settings" or the Claude Code command instead.')

  const log = join(home.folder, 'arguments')
  home.install(`echo "$*" >> '${log}'; exec '${CLAUDE_CODE}' "$@"`)
  const isConnected = async () => /Status: \S+ Connected/.test(await home.claude('mcp', 'get', 'corvella'))
  await clickButton(browser, 'Add to Claude Code')
  await says('Added. New Claude Code sessions')
  assert.equal(await isConnected(), true)
  const old = browser.record().token
  await clickButton(browser, 'New token (disconnects old setups)')
  await becomes(() => browser.record().token === old, false)
  assert.equal(await isConnected(), false)
  await clickButton(browser, 'Add to Claude Code')
  await says('Added. New Claude Code sessions')
  assert.equal(await isConnected(), true)
  for (const token of [old, browser.record().token]) assert.ok(!readFileSync(log, 'utf8').includes(token))
})
