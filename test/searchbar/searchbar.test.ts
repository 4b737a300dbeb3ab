import assert from 'node:assert/strict'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { openDatabase } from '../../main/places/database.ts'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { openSearchServices, type SearchServices } from '../support/searchServices.ts'
import { openSite, type Site } from '../support/site.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const HOUR = 60 * 60 * 1000
const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-searchbar-'))

let site: Site
let services: SearchServices
let browser: Browser
/** As the rows show it. */
let host: string

const textOf = (page: string) => `The page ${page} tells of a quick brown fox.`

function fillHistory(): void {
  const now = Date.now()
  const place = (url: string, title: string, hours: number, isBookmarked = false) => ({
    url,
    title,
    visitCount: 2,
    lastVisit: now - hours * HOUR,
    isBookmarked,
    tags: [],
    extractedText: textOf(title),
  })
  const database = openDatabase(join(userDataPath, 'browsingData2.sqlite'))
  database.transaction(() => {
    database.save(place(`${site.address}/apple`, 'apple', 30))
    database.save(place(`${site.address}/pear`, 'pear', 50, true))
    database.save({ ...place('https://fruit.test/list/all', 'all', 55), visitCount: 9, extractedText: '' })
    for (const [index, title] of ['new', 'old', 'rare'].entries()) {
      const known = place(`https://fruit.test/list/${title}`, title, 56 + index)
      database.save({ ...known, visitCount: 8, extractedText: '' })
    }
    database.save({ ...place('https://fruit.test/list', 'list', 60), extractedText: '' })
    database.save(place('https://www.example.com/watch?v=1', 'video', 70))
    database.save({ ...place('http://wikis/all', 'wikis', 80), visitCount: 9, extractedText: '' })
    database.save({ ...place('http://wiki/start', 'wiki', 90), extractedText: '' })
    database.save(place(`${site.address}/plum`, 'plum', 100))
  })
  database.close()
}

/** Waits until the list has exactly these rows. */
async function shows(...titles: string[]): Promise<void> {
  const read = () =>
    browser.evaluate<string[]>(
      `[...document.querySelectorAll('#searchbar .title')].map(title => title.textContent)`,
    )
  await becomes(read, titles)
}

const fieldHolds = (text: string) =>
  browser.until(`document.getElementById('tab-editor-input').value === ${JSON.stringify(text)}`)

/** Waits until the page has taken the place of the list, and the keyboard. */
const opens = (path: string) =>
  browser.until(`document.activeElement?.localName === 'controlledframe' &&
    document.getElementById('omnibox-path').textContent.startsWith(${JSON.stringify(path)})`)

before(async () => {
  site = await openSite({ apple: textOf('apple'), pear: textOf('pear') })
  services = await openSearchServices()
  host = new URL(site.address).host
  fillHistory()
  browser = await startBrowser({ userDataPath, environment: services.environment })
})

after(async () => {
  await browser?.close()
  services?.close()
  site?.close()
  removeFolder(userDataPath)
})

beforeEach(async () => {
  await browser.click('#omnibox')
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
  browser.press('ctrl+a', 'BackSpace')
  await fieldHolds('')
})

test('the history is listed by age, and what is removed there is forgotten', async () => {
  browser.type('!history ')
  await shows('apple', 'pear', 'all', 'new', 'old', 'rare', 'list', 'video', 'wikis', 'wiki', 'plum')
  await browser.click('#searchbar .searchbar-item:last-of-type .action-button')
  await shows('apple', 'pear', 'all', 'new', 'old', 'rare', 'list', 'video', 'wikis', 'wiki')
  browser.press('ctrl+a')
  browser.type('plum')
  await shows('plum one', 'plum two')
})

test('a known site is completed, and the arrow keys lead on to its pages', async () => {
  browser.type('127.0')
  await fieldHolds(host)
  await shows(host, `${host}/apple`, `${host}/pear`, '127.0 one', '127.0 two')
  browser.press('Down', 'Return')
  await opens('/apple')
})

test('an address is completed only until it is typed in whole', async () => {
  browser.type('fruit.test/lis')
  await fieldHolds('fruit.test/list/all')
  browser.type('t')
  await fieldHolds('fruit.test/list')
  browser.type('/')
  await fieldHolds('fruit.test/list/')
  browser.press('ctrl+a')
  browser.type('https://fruit.tes')
  await fieldHolds('https://fruit.test/list/all')
  browser.type('t')
  await fieldHolds('https://fruit.test')
  browser.press('ctrl+a')
  browser.type('example.com/wat')
  await fieldHolds('example.com/watch?v=1')
  browser.type('ch')
  await shows('example.com/watch', 'example.com/watch one', 'example.com/watch two')
  await fieldHolds('example.com/watch')
  browser.press('ctrl+a')
  browser.type('wik')
  await fieldHolds('wikis')
  browser.type('i')
  await fieldHolds('wiki')
})

test('a new page at a known host of an intranet opens, also before the list is there', async () => {
  await browser.evaluate(`(async () => {
    // What was asked before it is answered by then.
    await corvellaWindow.endpoint.invoke('placesRequest', { action: 'getAllPlaces' })
    document.execCommand('insertText', false, 'wiki/new-page')
    const enter = new KeyboardEvent('keypress', { key: 'Enter', bubbles: true, cancelable: true })
    document.activeElement.dispatchEvent(enter)
  })()`)
  await browser.until(`document.getElementById('omnibox-path').textContent === '/new-page'`)
  assert.equal(await browser.evaluate(`document.getElementById('omnibox-host').textContent`), 'wiki')
})

test('a deletion is not undone by a completion', async () => {
  browser.type('example')
  await fieldHolds('example.com')
  browser.press('BackSpace')
  await shows('example.com/watch', 'example one', 'example two')
  await fieldHolds('example')
})

test('words of a page find its passage', async () => {
  browser.type('brown fox')
  await shows(`${host}/apple`, `${host}/pear`, 'example.com/watch', 'brown fox one', 'brown fox two')
  await browser.until(`document.querySelector('#searchbar b').textContent === 'brown'`)
  await browser.click('#searchbar [data-url*="pear"]')
  await opens('/pear#:~:text=')
})

test('an answer to an older text does not replace a newer one', async () => {
  services.delays.set('slow', 1000)
  browser.type('slow')
  await keepTrying('the question about the older text', () => services.asked.includes('slow'))
  browser.type('er')
  await shows('slower one', 'slower two')
  await keepTrying('the answer to the older text', () => services.answered.includes('slow'))
  await browser.evaluate(
    `corvellaWindow.endpoint.invoke('getSearchSuggestions', { engine: 'DuckDuckGo', text: 'last' })`,
  )
  await shows('slower one', 'slower two')
})

test('with the key held a row opens in the background and the list stays', async () => {
  browser.type('pear')
  await shows(`${host}/pear`, 'pear one', 'pear two')
  browser.press('Down', 'ctrl+Return')
  await browser.until(`document.querySelectorAll('#tabs-inner > *').length === 2`)
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
})

test('with the key held a name opens as that of a site, and an empty field opens nothing', async () => {
  browser.press('ctrl+Return')
  browser.type('fruit ')
  await fieldHolds('fruit ')
  browser.press('ctrl+Return')
  await browser.until(`document.getElementById('omnibox-host').textContent === 'fruit.com'`)
})

test('arithmetic is worked out, and a click copies the result', async () => {
  browser.type('2*pi')
  await shows('6.283185307179586', '2*pi one', '2*pi two')
  await browser.click('#searchbar .searchbar-item')
  await browser.until(`document.querySelector('#searchbar .description-block').textContent === 'Copied!'`)
  assert.equal(await browser.evaluate('navigator.clipboard.readText()'), '6.283185307179586')
})

test('what the search engine knows stands with its suggestions', async () => {
  browser.type('#ff8800')
  await shows('#ff8800', '#ff8800 one', '#ff8800 two')
  const swatch = `document.querySelector('.top-answer-area .color-circle')`
  assert.equal(await browser.evaluate(`getComputedStyle(${swatch}).backgroundColor`), 'rgb(255, 136, 0)')

  browser.press('ctrl+a')
  browser.type('capital of italy')
  await shows('rome.example', 'capital of italy one', 'capital of italy two', 'Rome', 'Rome')
})

test('the commands are listed also when the search engine does not answer', async () => {
  services.isBroken = true
  browser.type('!c')
  await shows('Clear All History', 'Close a Task')
  services.isBroken = false
})

test('a task is closed by its name, whatever number that begins with', async () => {
  for (const name of ['3d printing', 'Third']) {
    browser.type(`!newtask ${name}`)
    browser.press('Return')
    await fieldHolds('')
  }
  browser.type('!task ')
  await shows('3d printing', 'Task 1')
  browser.press('ctrl+a')
  browser.type('!closetask 3d printing')
  browser.press('Return')
  await browser.click('#omnibox')
  browser.type('!task ')
  await shows('Task 1')
})

test('a page that is a bookmark leaves the history only after a question', async () => {
  const pear = '#searchbar .searchbar-item:has([class~="carbon:star"])'
  const isThere = () => browser.evaluate<boolean>(`document.querySelector('${pear}') !== null`)
  const QUESTION = `document.querySelector('.dialog.message-box')`
  browser.type('!history ')
  await keepTrying('the bookmark is listed', isThere)
  await browser.click(`${pear} .action-button`)
  await browser.until(`${QUESTION} !== null`)
  browser.press('Escape')
  await browser.until(`${QUESTION} === null`)
  assert.ok(await isThere())
})

test('clearing the history leaves the bookmarks', async () => {
  browser.type('!history ')
  await browser.click('.searchbar-floating-button')
  await browser.click('.dialog button:last-child')
  await shows('pear')
})
