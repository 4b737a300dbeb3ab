import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import Sqlite from 'better-sqlite3'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { Place } from '../../messages/places/places.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { makeChromiumProfile } from '../support/chromiumProfile.ts'
import { chooseFile } from '../support/fileChooser.ts'
import { choose } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'

const PAGES = 20_000
const home = mkdtempSync(join(tmpdir(), 'corvella-import-test-'))
const chromium = join(home, 'Local/Google/Chrome/User Data')
const edge = join(home, 'Local/Microsoft/Edge/User Data')

let site: Site
let browser: Browser

function makeLargeHistory(): void {
  mkdirSync(join(edge, 'Default'), { recursive: true })
  const database = new Sqlite(join(edge, 'Default/History'))
  const now = (BigInt(Date.now()) + 11_644_473_600_000n) * 1000n
  database.exec(
    'CREATE TABLE urls (url, title, visit_count INTEGER, last_visit_time INTEGER, hidden INTEGER)',
  )
  const add = database.prepare('INSERT INTO urls VALUES (?, ?, 1, ?, 0)')
  database.transaction(() => {
    for (let page = 0; page < PAGES; page++) add.run(`https://${page}.example/`, `Page ${page}`, now)
  })()
  database.close()
}

async function openImport(): Promise<void> {
  await browser.click('#menu-button')
  await choose(browser, 'Import from another browser...')
  await browser.until(`document.querySelector('#corv-browser-import form')`)
}

const headlineIs = (text: string) =>
  browser.until(`document.querySelector('.import-headline')?.textContent === ${JSON.stringify(text)}`)

before(async () => {
  site = await openSite({ tea: 'Tea.', milk: 'Milk.' })
  const pages = ['tea', 'milk'].map(name => `${site.address}/${name}`)
  await makeChromiumProfile(chromium, { name: 'Tea', url: `${site.address}/tea` }, pages)
  makeLargeHistory()
  browser = await startBrowser({ environment: { CORVELLA_TEST_BROWSER_ROOTS: home } })
})

after(async () => {
  await browser?.close()
  site?.close()
  removeFolder(home)
})

test('a profile of Chromium moves in, and a second time adds nothing', async () => {
  await openImport()
  await browser.click('#corv-browser-import .primary')
  await headlineIs('Imported 1 bookmark, 2 history entries')
  const places = await browser.evaluate<Place[]>(
    `corvellaWindow.endpoint.invoke('placesRequest', { action: 'getAllPlaces' })`,
  )
  const found = places.map(({ url, title, tags, visitCount }) => ({ url, title, tags, visitCount }))
  assert.deepEqual(
    found.sort((a, b) => b.url.localeCompare(a.url)),
    [
      { url: `${site.address}/tea`, title: 'Tea', tags: ['To-read'], visitCount: 1 },
      { url: `${site.address}/milk`, title: 'milk', tags: [], visitCount: 1 },
    ],
  )
  await browser.click('.dialog-buttons .button')
  await browser.click('#corv-browser-import .primary')
  await headlineIs('Imported 0 bookmarks, 0 history entries')
  browser.press('Escape')
})

test('the window answers while many pages move in', async () => {
  const { added, waits } = await browser.evaluate<{ added: number; waits: number[] }>(`(async () => {
    const { invoke } = corvellaWindow.endpoint
    const { browsers } = await invoke('import:detect')
    const { id, profiles } = browsers.find(({ id }) => id === 'edge')
    const options = { browser: id, profile: profiles[0].key, bookmarks: false, history: 'all' }
    let result
    const run = invoke('import:run', options).then(answer => { result = answer })
    const waits = []
    while (!result) {
      const asked = performance.now()
      await invoke('skills:isRecording')
      waits.push(performance.now() - asked)
      await new Promise(requestAnimationFrame)
    }
    await run
    return { added: result.history.added, waits: waits.sort((a, b) => a - b) }
  })()`)
  assert.equal(added, PAGES)
  const usual = waits[Math.floor(waits.length * 0.9)]!
  assert.ok(usual < 100, `An answer takes ${usual} ms`)
})

test('a file of passwords is counted, and deleted when the user agrees', async () => {
  const file = join(home, 'Chrome Passwords.csv')
  writeFileSync(
    file,
    'name,url,username,password\na,https://a.example,me,"two\nlines"\nb,https://b.example,me,x\n',
  )
  await openImport()
  await browser.click('.import-box .button')
  await browser.click('.import-passwords [data-autofocus]')
  await chooseFile(browser, file)
  await browser.until(`document.querySelector('.import-outcome').textContent
    .startsWith('Chrome Passwords.csv: 2 saved passwords (Chrome')`)

  const deletion = '.import-passwords section .import-row'
  await browser.click(`${deletion} .button`)
  await browser.until(`document.activeElement?.textContent === 'Delete'`)
  browser.press('Escape')
  await browser.until(`document.activeElement?.textContent === 'Delete the CSV file'`)
  assert.ok(existsSync(file))
  await browser.click(`${deletion} .button`)
  await browser.click(`${deletion} .primary`)
  await browser.until(`document.querySelector('.toast')?.textContent === 'Chrome Passwords.csv was deleted.'`)
  assert.ok(!existsSync(file))
})
