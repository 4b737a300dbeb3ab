import assert from 'node:assert/strict'
import { rmSync } from 'node:fs'
import { after, before, test } from 'node:test'
import type { BotGroup } from '../../messages/pageBot.ts'
import { askHost, profileWith, writeExtension } from '../extensions/support.ts'
import type { Browser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { groupWith, makeBotFolder, onMessenger } from '../support/pageBot/botFolder.ts'
import { startSyncServer } from '../support/syncServer.ts'
import { newProfile, openPanel, panelSays, press, removeProfile, startComputer, turnOn } from './computers.ts'

const TOKEN = 'EAABpagetoken77'
const botWith = (group: Partial<BotGroup>) =>
  makeBotFolder({
    'config.json': { knowledge_bases: [{ id: 'main', name: 'Main knowledge' }], groups: [groupWith(group)] },
  })
const bots = [
  botWith({ name: 'Tea shop', channels: onMessenger, page_id: '70000' }),
  botWith({ id: 'old', name: 'Old shop', channels: onMessenger, page_id: '42000' }),
] as const
const extension = writeExtension('Tea timer', {})
// As an install leaves it: its name is known before it has been loaded.
const fromStore = { ...extension, source: 'webstore', name: 'Tea timer' }
const folders = [profileWith([fromStore]), newProfile()] as const
let server: Awaited<ReturnType<typeof startSyncServer>>
let left: Browser
let right: Browser

const includeBot = (browser: Browser) => invoke(browser, 'sync:setTypes', { types: { pagebot: true } })

const groupsOf = (bot: (typeof bots)[number]) =>
  bot.json('config.json').groups.map(({ name }: { name: string }) => name)

before(async () => {
  server = await startSyncServer()
  left = await startComputer('left', folders[0], server.address, { CORVELLA_BOT_DIR: bots[0].path })
  await includeBot(left)
  await turnOn(left, 'sync:setupPassphrase')
  right = await startComputer('right', folders[1], server.address, { CORVELLA_BOT_DIR: bots[1].path })
  const saved = await invoke(right, 'pageBot:save', { pageTokens: { old: TOKEN } })
  assert.deepEqual(saved, { ok: true })
  await includeBot(right)
  await turnOn(right, 'sync:unlock')
})

after(async () => {
  await left?.close()
  await right?.close()
  server?.close()
  folders.forEach(removeProfile)
  rmSync(extension.path, { recursive: true, force: true })
  for (const bot of bots) await bot.remove()
})

test("another computer's bot setup waits for the user, who learns which tokens it costs", async () => {
  assert.deepEqual(groupsOf(bots[1]), ['Old shop'])
  await right.click('#sync-toast .primary')
  await panelSays(right, 'Tea shop')
  await panelSays(right, 'Saved tokens for these will be deleted on this PC')
  await press(right, '#sync-pagebot-apply')
  await panelSays(right, 'Page Reply Bot setup applied.')
  assert.deepEqual(groupsOf(bots[1]), ['Tea shop'])
  assert.ok(!server.requests.some(({ body }) => body.includes(TOKEN)))
})

test("another computer's extension is offered, and not installed", async () => {
  await openPanel(right)
  await panelSays(right, 'Tea timer')
  const { extensions } = await askHost<{ extensions: unknown[] }>(right, 'list')
  assert.deepEqual(extensions, [])
})
