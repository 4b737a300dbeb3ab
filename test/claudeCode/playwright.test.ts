import assert from 'node:assert/strict'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { isProfileRunning } from '../../main/startup/singleInstance.ts'
import { startWithBridge } from '../support/bridge.ts'
import { type BrowserWindow, freePort } from '../support/browser.ts'
import { startClaude } from '../support/claude.ts'
import { makeClaudeHome } from '../support/claudeCode.ts'
import { choose } from '../support/menu.ts'
import { openSite } from '../support/site.ts'
import { showsTabs, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { press, shows } from './wizard.ts'

test('"Turn on" registers Playwright, and the restart brings the tabs back with the port open', async context => {
  const api = await startClaude()
  const site = await openSite({})
  const home = makeClaudeHome(api)
  home.install()
  // Tests need the engine's own port from the start. This keeps the tabs-only one shut until the restart.
  const port = await freePort()
  const squatter = createServer().listen(port, '127.0.0.1')
  await once(squatter, 'listening')
  const browser = await startWithBridge({
    environment: home.environment,
    settings: { playwrightTabsPort: port, darkMode: 1 },
  })
  let window: BrowserWindow = browser
  context.after(async () => {
    await window.evaluate(`corvellaWindow.endpoint.send('quit')`)
    await becomes(() => isProfileRunning(browser.userDataPath), false)
    await browser.close()
    api.close()
    site.close()
  })
  async function openWizard(): Promise<void> {
    await window.click('#menu-button')
    await choose({ ...browser, ...window }, 'Set up Claude Code...')
  }
  const claudeFile = (name: string) => JSON.parse(readFileSync(join(home.folder, 'claude', name), 'utf8'))
  const portSetting = () =>
    JSON.parse(readFileSync(join(browser.userDataPath, 'settings.json'), 'utf8')).playwrightPort

  await visit(browser, `${site.address}/Teapots`)
  await browser.evaluate('globalThis.isOld = true')
  await openWizard()
  await press(window, 'Turn on')
  await shows(window, 'Almost done')
  assert.deepEqual(claudeFile('.claude.json').mcpServers['corvella-playwright'].args, [
    '-y',
    '@playwright/mcp@0.0.83',
    '--cdp-endpoint',
    `http://127.0.0.1:${port}`,
  ])
  assert.deepEqual(claudeFile('settings.json').permissions.allow, ['mcp__corvella-playwright'])

  squatter.close()
  await press(window, 'Restart Corvella now')
  window = await browser.findWindow(`!globalThis.isOld && document.querySelector('.tab-item') !== null`)
  await showsTabs(window, '[Teapots]')
  const listed = async () =>
    (await (await fetch(`http://127.0.0.1:${port}/json`)).json()) as { url: string }[]
  await becomes(async () => (await listed()).map(({ url }) => url), [`${site.address}/Teapots`])
  assert.equal(portSetting(), 9222)

  await openWizard()
  await shows(window, 'On: Claude Code')
  await press(window, 'Turn off')
  await shows(window, 'Removed from Claude Code. Restart Corvella to close the connection.')
  assert.deepEqual([claudeFile('.claude.json').mcpServers, portSetting()], [{}, false])
})
