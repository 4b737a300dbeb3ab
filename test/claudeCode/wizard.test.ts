import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { answerApproval, type BrowserWithBridge, startWithBridge } from '../support/bridge.ts'
import { CLAUDE_KEY, type Claude, startClaude } from '../support/claude.ts'
import { type ClaudeHome, makeClaudeHome, otherTools, RUN_REAL, viaBridge } from '../support/claudeCode.ts'
import { openSite, type Site } from '../support/site.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { marks, press, shows, WIZARD } from './wizard.ts'

let api: Claude
let home: ClaudeHome
let site: Site
let browser: BrowserWithBridge

const inHome = (name: string) => join(home.folder, name)
const terminals = () => readFileSync(inHome('terminals'), 'utf8').split('\n').filter(Boolean)

async function openFromSettings(): Promise<void> {
  const page = await browser.findPage('/pages/settings/index.html')
  await page.until(
    `document.querySelector('#claude-code-setup-button').scrollIntoView({ behavior: 'instant' }), true`,
  )
  await page.click('#claude-code-setup-button')
  await shows(browser, '1. Claude Code is installed')
}

before(async () => {
  api = await startClaude()
  home = makeClaudeHome(api)
  site = await openSite({})
  for (const folder of ['bin', 'claude']) mkdirSync(inHome(folder))
  writeFileSync(inHome('terminals'), '')
  writeFileSync(inHome('bin/x-terminal-emulator'), '#!/bin/sh\necho "$*" >> terminals', { mode: 0o755 })
  const PATH = inHome('bin') + delimiter + process.env.PATH
  browser = await startWithBridge({
    environment: { ...home.environment, ANTHROPIC_API_KEY: undefined, PATH },
    settings: { agentEngine: 'api' },
  })
  await visit(browser, `${site.address}/Teapots`)
  await openTab(browser, 'zuli://settings')
})

after(async () => {
  await browser.close()
  api.close()
  site.close()
})

test('"Stop waiting" and closing the wizard end a wait, and the walk with it', async () => {
  await openFromSettings()
  assert.equal(await marks(browser), '--+--')
  await press(browser, 'Install Claude Code')
  await shows(browser, 'this page notices when it is done.')
  await press(browser, 'Stop waiting')
  await browser.until(`!${WIZARD}.textContent.includes('this page notices')`)
  await press(browser, 'Set up everything')
  await shows(browser, 'A terminal window is installing Claude Code.')
  assert.deepEqual(
    await browser.evaluate(
      `[...${WIZARD}.querySelectorAll('.corv-sd-btn:enabled')].map(each => each.textContent)`,
    ),
    ['Stop waiting'],
  )
  browser.press('Escape')
  await browser.until(`!${WIZARD}`)
  await openFromSettings()
  await shows(browser, 'Set up everything')
  const command = '-e bash -lc curl -fsSL https://claude.ai/install.sh | bash; exec bash'
  assert.deepEqual(terminals(), [command, command])
})

test('"Set up everything" waits for the user, and stops at settings that it would have to spoil', async () => {
  const broken = '{ "model": "opus", }'
  writeFileSync(inHome('claude/settings.json'), broken)
  await press(browser, 'Set up everything')
  await becomes(() => terminals().length, 3)
  home.install()
  await becomes(() => terminals().slice(3), [`-e bash -lc '${inHome('.local/bin/claude')}'; exec bash`])
  writeFileSync(
    inHome('claude/.claude.json'),
    JSON.stringify({ oauthAccount: { emailAddress: 'ada@example.com' } }),
  )
  await shows(browser, "Connected, but Claude Code's settings file has comments or a typo")
  await shows(browser, 'Signed in as ada@example.com.')
  await shows(browser, 'Update connection')
  assert.equal(readFileSync(inHome('claude/settings.json'), 'utf8'), broken)
})

test('it ends with five green steps, and keeps what the settings held', async () => {
  const own = JSON.stringify({ theme: 'dark', permissions: { allow: ['Bash(ls)'] } })
  writeFileSync(inHome('claude/settings.json'), own)
  await press(browser, 'Set up everything')
  await shows(browser, 'All set.')
  await shows(browser, 'The agent panel runs on Claude Code.')
  assert.equal(await marks(browser), '+++++')
  assert.deepEqual(JSON.parse(readFileSync(inHome('claude/settings.json'), 'utf8')), {
    theme: 'dark',
    permissions: { allow: ['Bash(ls)', 'mcp__corvella'] },
  })
  assert.equal(readFileSync(inHome('claude/settings.json.bak-corvella'), 'utf8'), own)
})

test('the live test fails while signed out, and else names the tabs with no tools but ours', async () => {
  await press(browser, 'Run a live test')
  await shows(browser, 'Live test failed: Not logged in')

  home.install(`export ANTHROPIC_API_KEY=${CLAUDE_KEY}; ${RUN_REAL}`)
  api.plan = [{ calls: [[viaBridge('list_tabs')]] }, tabs => ({ text: `Connected: ${/Teapots/.exec(tabs)}` })]
  await press(browser, 'Run a live test')
  await answerApproval(browser, 'Always allow')
  await shows(browser, 'Claude Code answered: Connected: Teapots')
  assert.deepEqual(otherTools(api), [])

  await press(browser, 'Check again')
  await press(browser, 'Forget "Always allow" (ask me again)')
  await shows(browser, 'Corvella asks you once instead.')
})
