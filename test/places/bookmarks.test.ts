import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { openDatabase } from '../../main/places/database.ts'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { Place } from '../../messages/places/places.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { chooseFile } from '../support/fileChooser.ts'
import { type Listening, listen } from '../support/listen.ts'
import { choose } from '../support/menu.ts'
import { xdotool } from '../support/pointer.ts'
import { openSite, openSlowSite, type Site } from '../support/site.ts'
import { closeOtherTabs, editAddress, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-bookmarks-'))

let site: Site
let silent: Listening
let browser: Browser

const titles = `[...document.querySelectorAll('#searchbar .bookmark-item .title')].map(title => title.textContent)`
const chips = `[...document.querySelectorAll('#corv-bookmarks-bar .bookmark')].map(chip => chip.textContent.slice(1))`
const shows = (list: string, ...expected: string[]) =>
  browser.until(`JSON.stringify(${list}) === ${JSON.stringify(JSON.stringify(expected))}`)

async function open(text: string): Promise<void> {
  await editAddress(browser)
  browser.press('ctrl+a')
  browser.type(text)
}

async function visitPage(page: string): Promise<void> {
  await visit(browser, `${site.address}/${page}`)
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === '${page}'`)
}

const readBookmarks = async (): Promise<Pick<Place, 'url' | 'title' | 'tags'>[]> => {
  const places = await browser.evaluate<Place[]>(
    `corvellaWindow.endpoint.invoke('placesRequest', { action: 'getAllPlaces' })`,
  )
  return places
    .filter(({ isBookmarked }) => isBookmarked)
    .map(({ url, title, tags }) => ({ url, title, tags: tags.toSorted() }))
    .sort((a, b) => a.url.localeCompare(b.url))
}

const pageHeight = () =>
  browser.evaluate<number>(
    `[...document.querySelectorAll('controlledframe')].find(page => page.style.visibility !== 'hidden').clientHeight`,
  )

async function toggleBar(): Promise<void> {
  await browser.click('#menu-button')
  await choose(browser, 'View')
  await choose(browser, 'Show bookmarks bar')
}

/** Gives a file of the program once it is written. */
const readWritten = (file: string) => keepTrying(`${file} is written`, () => readFileSync(file, 'utf8'))

/** Bookmarks from earlier days, which the bar does not show. */
function fillBookmarks(): void {
  const database = openDatabase(join(folder, 'browsingData2.sqlite'))
  for (let day = 1; day <= 10; day++) {
    database.save({
      url: `https://old.example/${day}`,
      title: `Old ${day}`,
      visitCount: 1,
      lastVisit: Date.now() - day * 24 * 60 * 60 * 1000,
      isBookmarked: true,
      tags: ['old'],
    })
  }
  database.close()
}

before(async () => {
  silent = await listen(createServer(() => {}))
  const unseen = `Tea. <img src="http://127.0.0.1:${silent.port}">`
  site = await openSite({ green: 'Green tea.', black: 'Black tea.', form: '<input>', unseen })
  fillBookmarks()
  browser = await startBrowser({ userDataPath: folder })
})

after(async () => {
  await browser?.close()
  site?.close()
  silent?.close()
  removeFolder(folder)
})

test('the star saves a page, and a tag finds it again', async () => {
  await visitPage('green')
  browser.press('ctrl+d')
  await browser.until(`document.activeElement?.className === 'tag-input'`)
  browser.type('hot drinks,bar')
  browser.press('Return')
  await browser.until(`document.querySelectorAll('.tag.selected').length === 2`)
  await visitPage('black')
  browser.press('ctrl+d')
  await browser.until(`document.activeElement?.className === 'tag-input'`)
  await browser.click('.bar-toggle')
  await browser.until(`document.querySelector('.bar-toggle').ariaPressed === 'true'`)
  await open('!bookmarks #hot')
  await shows(titles, 'green')
  await browser.click('#bookmark-tag-bar .selected')
  await browser.until(`${titles}.length === 12`)
})

test('the bar takes 32 pixels from the page and gives them back', async () => {
  await visitPage('black')
  const height = await pageHeight()
  await toggleBar()
  await shows(chips, 'black', 'green')
  await becomes(pageHeight, height - 32)
  await toggleBar()
  await browser.until(`!document.getElementById('corv-bookmarks-bar').checkVisibility()`)
  await becomes(pageHeight, height)
})

test('a name given on the bar outlives the next visit', async () => {
  await toggleBar()
  await shows(chips, 'black', 'green')
  await browser.click('#corv-bookmarks-bar .bookmark', 3)
  await choose(browser, 'Edit...')
  await browser.until(`document.activeElement?.name === 'title'`)
  browser.press('ctrl+a')
  browser.type('A tea')
  browser.press('Return')
  await shows(chips, 'A tea', 'green')
  await visitPage('green')
  await browser.click('#corv-bookmarks-bar .bookmark')
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'black'`)
  await shows(chips, 'A tea', 'green')
})

test('a bookmark that opens in the background leaves the keyboard with the page', async () => {
  const bookmark = '#corv-bookmarks-bar .bookmark'
  await visitPage('form')
  const page = await browser.findPage('/form')
  await page.click('input')
  const ways = [
    () => browser.click(bookmark, 2),
    async () => {
      xdotool('keydown', 'ctrl')
      await browser.click(bookmark)
      xdotool('keyup', 'ctrl')
    },
    async () => {
      await browser.click(bookmark, 3)
      await choose(browser, 'Open in new tab')
    },
  ]
  for (const [index, open] of ways.entries()) {
    await open()
    await browser.until(`document.querySelectorAll('.tab-item').length === ${index + 2}`)
    await page.until('document.hasFocus()')
    // On the bookmark's button a space would load it over the page.
    browser.type('a ')
  }
  await becomes(() => page.evaluate(`document.querySelector('input').value`), 'a a a ')
  await closeOtherTabs(browser)
})

// The copy is made once, some seconds after the start, and the next test deletes all bookmarks for a moment.
test('a copy of the bookmarks is kept for a bad day', async () => {
  const backup = await readWritten(join(folder, 'bookmarksBackup.html'))
  assert.match(backup, /^<body><h1>Bookmarks.+<a href="https:\/\/old\.example\/10"/s)
})

test('exported bookmarks come back with their names and tags', async () => {
  const file = join(folder, 'mine.html')
  const before = await readBookmarks()
  await open('!exportbookmarks')
  browser.press('Return')
  await browser.until(`document.querySelector('dialog .file-foot .field')`)
  browser.press('ctrl+a')
  browser.type(file)
  browser.press('Return')
  assert.match(await readWritten(file), /^<body><h1>Bookmarks<\/h1><dl><dt><dl><dt><a href="/)

  await browser.evaluate(`Promise.all(${JSON.stringify(before)}.map(({ url }) =>
    corvellaWindow.endpoint.invoke('placesRequest', { action: 'deleteHistory', pageData: { url } })))`)
  assert.deepEqual(await readBookmarks(), [])
  await open('!importbookmarks')
  browser.press('Return')
  await chooseFile(browser, file)
  await shows(chips, 'A tea', 'green')
  await becomes(readBookmarks, before)
})

test("other browsers' files come in whole, and a visited page keeps its last visit", async () => {
  const file = join(folder, 'theirs.html')
  const { address } = site
  await visitPage('green')
  writeFileSync(
    file,
    `<!DOCTYPE NETSCAPE-Bookmark-file-1><META HTTP-EQUIV="Content-Type" CONTENT="text/html; charset=UTF-8">
    <H1>Bookmarks</H1><DL><p>
      <DT><H3 PERSONAL_TOOLBAR_FOLDER="true">Bookmarks bar</H3><DL><p>
        <DT><A HREF="${address}/green" ADD_DATE="1000000000" ICON="data:image/png;base64,AA">Green &amp; strong</A>
        <DT><H3>To read</H3><DL><p><DT><A HREF="https://read.example/" ADD_DATE="1700000000000000" TAGS="a,b">Read</A></DL><p>
      </DL><p>
      <DT><A HREF="place:sort=8">Most visited</A>
      <DT><A HREF="javascript:alert(1)">Script</A>
    </DL><p>`,
  )
  await browser.click('#menu-button')
  await choose(browser, 'Import from another browser...')
  await browser.until(`document.querySelector('#corv-browser-import form')`)
  await browser.evaluate(`(() => {
    const from = document.getElementById('corv-bi-browser')
    from.value = 'html'
    from.dispatchEvent(new Event('change'))
  })()`)
  await browser.click('#corv-browser-import .primary')
  await chooseFile(browser, file)
  await browser.until(`document.querySelector('.import-headline')?.textContent === 'Imported 2 bookmarks'`)
  browser.press('Return')

  const tagsOf = async (url: string) => (await readBookmarks()).find(bookmark => bookmark.url === url)?.tags
  await becomes(() => tagsOf(`${address}/green`), ['Bookmarks-bar'])
  await becomes(() => tagsOf('https://read.example/'), ['To-read', 'a', 'b'])
  // Some browsers write microseconds, which would be no date at all.
  await open('!bookmarks read')
  await shows(titles, 'Read')
  await open('!bookmarks strong')
  await shows(titles, 'Green & strong')
  await browser.until(`document.querySelector('.searchbar-heading').textContent === 'Just now'`)
})

test('Ctrl+D leaves a bookmark the name that it has', async () => {
  const url = `${site.address}/named`
  const request = { action: 'updatePlace', pageData: { url, title: 'My name', isBookmarked: true } }
  await browser.evaluate(`corvellaWindow.endpoint.invoke('placesRequest', ${JSON.stringify(request)})`)
  await visitPage('named')
  browser.press('ctrl+d')
  await browser.until(`document.querySelector('.bookmark-editor')`)
  assert.equal((await readBookmarks()).find(bookmark => bookmark.url === url)?.title, 'My name')
})

for (const [moment, answersAtOnce] of [
  ['before its server answers', false],
  ['before its title is there', true],
] as const) {
  test(`a page that is bookmarked ${moment} gets its own name`, async () => {
    await visitPage('green')
    const slow = await openSlowSite(answersAtOnce)
    try {
      await typeAddress(browser, `http://${slow.address}`)
      const shown = answersAtOnce ? `${slow.address}/` : 'green'
      await browser.until(
        `!document.body.matches('.is-edit-mode') && document.querySelector('.tab-item.active .title').textContent === '${shown}'`,
      )
      browser.press('ctrl+d')
      await browser.until(`document.querySelector('.bookmark-editor')`)
      slow.answer()
      const name = async () => (await readBookmarks()).find(({ url }) => url.includes(slow.address))?.title
      await becomes(name, 'slow')
    } finally {
      slow.close()
    }
  })
}

test('Ctrl+D finds nothing to save in an empty private tab', async () => {
  const before = await readBookmarks()
  browser.press('ctrl+shift+p')
  await browser.findPage('/newtab/index.html', `document.readyState === 'complete'`)
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
  browser.press('ctrl+d')
  await visitPage('green')
  assert.deepEqual(await readBookmarks(), before)
  browser.press('ctrl+w')
  await browser.until(`document.querySelectorAll('.tab-item').length === 1`)
})

test('a page in the background reaches the history unseen, also when a picture of it never comes', async () => {
  const page = await visit(browser, `${site.address}/opener`)
  await page.evaluate(`document.body.innerHTML = '<a href="unseen">a link</a>'`)
  await page.click('a', 2)
  const request = { action: 'getPlace', pageData: { url: `${site.address}/unseen` } }
  await browser.until(`corvellaWindow.endpoint.invoke('placesRequest', ${JSON.stringify(request)})`)
})

test('another window shows what is bookmarked here, and the rest of a full bar is in a menu', async () => {
  browser.press('ctrl+shift+n')
  const other = await browser.findWindow(`corvellaWindow.start.args['window-id'] === '2'`)
  await other.until(`${chips}.length === 2`)
  await browser.evaluate(`Promise.all(Array.from({ length: 40 }, (_, index) =>
    corvellaWindow.endpoint.invoke('placesRequest', {
      action: 'updatePlace',
      pageData: { url: 'https://' + index + '.example/', title: 'Number ' + index, isBookmarked: true, tags: ['bar'] },
    })))`)
  await other.until(`${chips}.length === 42`)
  await other.until(`(() => {
    const hidden = document.querySelectorAll('#corv-bookmarks-bar .bookmark[hidden]').length
    const more = document.querySelector('.more-bookmarks')
    return hidden > 0 && more.checkVisibility() && more.title === 'More bookmarks (' + hidden + ')'
  })()`)
})

test('an entry of that menu opens in a new tab by the same clicks as on the bar', async () => {
  const window = await browser.findWindow(`corvellaWindow.start.args['window-id'] === '2'`)
  const ways = [
    () => window.click('.menu-item', 2),
    async () => {
      xdotool('keydown', 'ctrl')
      await window.click('.menu-item')
      xdotool('keyup', 'ctrl')
    },
  ]
  for (const [index, open] of ways.entries()) {
    await window.click('.more-bookmarks')
    await open()
    await window.until(`document.querySelectorAll('.tab-item').length === ${index + 2}`)
    assert.ok(await window.evaluate(`document.querySelector('.tab-item').classList.contains('active')`))
  }
})
