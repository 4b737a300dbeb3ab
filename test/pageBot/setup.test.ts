import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, NO_WARNING, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { hashOf, makeBotFolder } from '../support/pageBot/botFolder.ts'
import { typeAddress } from '../support/tabs.ts'
import { fill, isLoaded, openScreen, press, SCREEN, says, textOf } from './screen.ts'

const PAGE_TOKEN = 'EAABpagetoken77'
const SITE_TOKEN = 'sitetoken55'
const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-bot-profile-'))
const bot = makeBotFolder()
const environment = { CORVELLA_BOT_DIR: bot.path }

after(async () => {
  await bot.remove()
  removeFolder(userDataPath)
})

/** Everywhere a token could have been left behind: files, command lines and the window itself. */
async function findToken(browser: Browser, token: string): Promise<string[]> {
  const { stdout } = spawnSync('grep', ['-rl', token, bot.path, userDataPath], { encoding: 'utf8' })
  const processes = spawnSync('ps', ['-ewwo', 'args='], { encoding: 'utf8' }).stdout.split('\n')
  const inWindow = await browser.evaluate<boolean>(
    `(document.documentElement.outerHTML + [...document.querySelectorAll('input')].map(each => each.value)).includes('${token}')`,
  )
  return [
    ...stdout.trim().split('\n'),
    ...processes.filter(line => line.includes(token)),
    inWindow ? 'the window' : '',
  ].filter(Boolean)
}

test('a business is set up, and its bot outlives the browser', async () => {
  const first = await startBrowser({ userDataPath, environment })
  await openScreen(first)
  await press(first, 'Knowledge')
  await fill(first, 'Notes', 'Tea costs 3.')
  first.press('Escape')
  await first.until(`!document.querySelector('${SCREEN}')`)
  await openScreen(first)
  assert.equal(await first.evaluate(`document.querySelector('${SCREEN} textarea').value`), '')
  await press(first, 'Bring them back')
  await press(first, 'New knowledge base')
  first.type('Roofs')
  await press(first, 'Groups & channels')
  await press(first, 'New group')
  first.type('Tea shop')

  const before = bot.read('config.json')
  await press(first, 'Main knowledge')
  await press(first, 'Messenger')
  await press(first, 'Answer the live chat')
  await press(first, 'Add website')
  first.type('Shop')
  await fill(first, 'Website address', 'shop.example')
  await press(first, 'Save settings')
  await says(
    first,
    'Group "Tea shop" needs at least one knowledge base. Group "Tea shop": add the Facebook Page ID, or switch Messenger and Instagram off. Group "Tea shop": "Shop" needs a full address like http://localhost:8092.',
  )
  assert.equal(bot.read('config.json'), before)

  await press(first, 'Roofs')
  await fill(first, 'Page ID', '102938475610293')
  await fill(first, 'Page access token', PAGE_TOKEN)
  await fill(first, 'Website address', 'http://LOCALHOST:8092/')
  await fill(first, 'Site token', SITE_TOKEN)
  await press(first, 'Save settings')
  await says(first, 'Saved.')
  assert.equal(bot.read('knowledge.md'), 'Tea costs 3.')
  assert.equal(bot.json('config.json').poll_seconds, 20)

  await press(first, 'Overview')
  await press(first, 'Start bot')
  await says(first, 'The bot is running.')
  assert.equal(await textOf(first, '.bot-pill'), 'Running (draft)')
  assert.deepEqual(bot.runs().findLast(({ args }) => args[0] === '--by')?.secrets, {
    META_PAGE_TOKENS: hashOf({ 'group-2': PAGE_TOKEN }),
    SITE_TOKENS: hashOf({ 'http://localhost:8092': SITE_TOKEN }),
  })
  for (const token of [PAGE_TOKEN, SITE_TOKEN]) assert.deepEqual(await findToken(first, token), [])

  await first.kill('program')
  assert.equal(bot.running().length, 1)
  const second = await startBrowser({ userDataPath, environment })
  await typeAddress(second, 'zuli://app/pages/settings/index.html')
  const settings = await second.findPage('/settings/index.html')
  await settings.until(`document.querySelector('#page-bot button')`)
  await settings.evaluate(`document.querySelector('#page-bot').scrollIntoView({ behavior: 'instant' })`)
  await settings.click('#page-bot button')
  await isLoaded(second)
  assert.equal(await textOf(second, '.bot-pill'), 'Running (draft)')
  assert.match(
    (await textOf(second, '.bot-where'))!,
    /Main group.*Tea shop.*Page 102938475610293.*Shop \(http/s,
  )
  await press(second, 'Stop bot')
  await says(second, 'The bot is stopped.')
  await second.close()
  assert.deepEqual(bot.running(), [])
})

test('without the bot, and in another profile, nothing can be set up and no file is written', async () => {
  const empty = mkdtempSync(join(tmpdir(), 'corvella-no-bot-'))
  const other = makeBotFolder()
  const cases = [
    { folder: empty, args: [], sentence: /^The Page Reply Bot files were not found/ },
    { folder: other.path, args: ['--profile=work'], sentence: /^The Page Reply Bot is set up from the Main/ },
  ]
  const base = mkdtempSync(join(tmpdir(), 'corvella-two-profiles-'))
  // Each profile warns once by itself.
  mkdirSync(join(base, 'Profiles/work'), { recursive: true })
  writeFileSync(join(base, 'Profiles/work/settings.json'), JSON.stringify(NO_WARNING))
  for (const { folder, args, sentence } of cases) {
    const files = readdirSync(folder)
    const browser = await startBrowser({
      userDataPath: base,
      environment: { CORVELLA_BOT_DIR: folder },
      args,
    })
    await browser.click('#menu-button')
    await choose(browser, 'Page Reply Bot...')
    for (const tab of ['Overview', 'Groups & channels']) {
      await press(browser, tab)
      await browser.until(`document.querySelector('${SCREEN} .bot-content').innerText`)
      assert.match(
        await browser.evaluate(`document.querySelector('${SCREEN} .bot-content').innerText`),
        sentence,
      )
    }
    assert.ok(await browser.evaluate(`document.querySelector('${SCREEN} .bot-foot .primary').disabled`))
    const refused = await invoke<{ ok: boolean }>(browser, 'pageBot:save', { kbNotes: { main: 'x' } })
    assert.equal(refused.ok, false)
    assert.deepEqual(readdirSync(folder), files)
    for (const profile of ['', 'Profiles/work'])
      assert.ok(!existsSync(join(base, profile, 'pageBotPageTokens')))
    await browser.close()
  }
  await other.remove()
  for (const folder of [empty, base]) removeFolder(folder)
})
