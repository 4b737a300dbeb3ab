import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { DOCK, requestRows } from '../devtools/dock.ts'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { answerSaveDialog, nextSaveDialog } from '../support/fileChooser.ts'
import { choose } from '../support/menu.ts'
import { openTab, showsTabs, tabTitles, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { CONTENT, openFileServer, PICTURE } from './fileServer.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-downloads-'))
const userDataPath = join(folder, 'profile')
const opened = join(folder, 'opened')
const place = (name: string) => join(folder, name)

let server: Awaited<ReturnType<typeof openFileServer>>
let browser: Browser
let page: TabPage

async function start(): Promise<void> {
  const environment = { PATH: [place('bin'), process.env.PATH].join(delimiter) }
  browser = await startBrowser({ userDataPath, environment, settings: { startupTabOption: 3 } })
  page = await visit(browser, `${server.address}/page/first`)
}

before(async () => {
  mkdirSync(place('bin'))
  writeFileSync(place('bin/xdg-open'), `#!/bin/sh\necho "$1" >> ${opened}\n`, { mode: 0o755 })
  writeFileSync(opened, '')
  server = await openFileServer()
  await start()
})

after(async () => {
  await browser.close()
  server.close()
  removeFolder(folder)
})

const textsOf = (selector: string, ...parts: string[]) =>
  browser.evaluate<string[]>(`[...document.querySelectorAll('${selector}')].map(item =>
    ${JSON.stringify(parts)}.map(part => item.querySelector(part)?.textContent.split(' · ')[0]).join(': '))`)

const barShows = (...expected: string[]) =>
  becomes(
    () => textsOf('#download-bar:not([hidden]) .download-item', '.download-title', '.detailed'),
    expected,
  )
const listed = () => textsOf('.corv-dl-item', '.corv-dl-name', '.corv-dl-facts')
const listShows = (...expected: string[]) => becomes(listed, expected)
const toastSays = (text: string) =>
  becomes(() => browser.evaluate(`document.querySelector('.toast')?.textContent`), text)
const hasFocus = (selector: string) => browser.until(`document.activeElement.matches('${selector}')`)
const openedFiles = () => readFileSync(opened, 'utf8').split('\n').filter(Boolean)
const historyNames = () =>
  browser.evaluate<string[]>(
    `corvellaWindow.endpoint.invoke('dl:list').then(({ items }) => items.map(item => item.name))`,
  )

async function download(path: string, from = page): Promise<void> {
  await from.evaluate(`save('${path}')`)
  await answerSaveDialog(browser, place(path.split('/').at(-1)!))
}

async function closeBar(): Promise<void> {
  await browser.click('#download-close-button')
  await barShows()
}

async function openList(): Promise<void> {
  browser.press('ctrl+j')
  await hasFocus('#corv-downloads input')
}

async function closeList(): Promise<void> {
  browser.press('ctrl+j')
  await browser.until(`!document.querySelector('#corv-downloads')`)
}

async function forgetAll(): Promise<void> {
  await browser.evaluate(`corvellaWindow.endpoint.invoke('dl:clear')`)
  await closeBar()
}

test('a slow download shows its progress below the page, outlives its tab and arrives whole', async () => {
  const height = await page.evaluate<number>('innerHeight')
  await openTab(browser, `${server.address}/page/second`)
  await showsTabs(browser, 'Files', '[Files]')
  const second = await browser.findPage('/page/second')
  await second.until('globalThis.gone')
  await download('/slow/slow.zip', second)
  await barShows('slow.zip: 1 MB / 2 MB')
  await second.until(`innerHeight === ${height - 40}`)
  browser.press('ctrl+w')
  await showsTabs(browser, '[Files]')
  assert.equal(existsSync(place('slow.zip')), false)
  server.release()
  await barShows('slow.zip: Completed')
  assert.ok(readFileSync(place('slow.zip')).equals(CONTENT))
  await keepTrying('its type is kept', () =>
    readFileSync(join(userDataPath, 'downloadHistory.json'), 'utf8').includes('"mime":"application/zip"'),
  )
  await forgetAll()
  await page.until(`innerHeight === ${height}`)
})

test('downloads that start together each get their dialog, whatever their address and size', async () => {
  await page.evaluate(
    `save(URL.createObjectURL(new Blob(['blob'])), 'blob.txt'); save('data:,data', 'data.txt')`,
  )
  for (const _ of [1, 2]) {
    const name = await nextSaveDialog(browser)
    browser.press('ctrl+a')
    browser.type(place(name))
    browser.press('Return')
  }
  await keepTrying('both are saved', () =>
    ['blob', 'data'].every(each => readFileSync(place(`${each}.txt`), 'utf8') === each),
  )
  await forgetAll()
  await download('/endless/endless.zip')
  await barShows('endless.zip: 1 MB')
  server.release()
  await barShows('endless.zip: Completed')
  assert.ok(readFileSync(place('endless.zip')).equals(CONTENT))
  await forgetAll()
})

test('of two files with one name, the second is offered another while the first is still on its way', async () => {
  const save = async () => {
    await page.evaluate(`save('/slow/report.zip')`)
    return nextSaveDialog(browser)
  }
  await save()
  browser.press('ctrl+a')
  browser.type(place('report.zip'))
  browser.press('Return')
  await barShows('report.zip: 1 MB / 2 MB')
  assert.equal(await save(), 'report (2).zip')
  browser.press('ctrl+a')
  browser.type(place('report.zip'))
  browser.press('Return')
  await browser.until(`document.querySelector('.message-box')?.textContent.includes('Replace “report.zip”?')`)
  browser.press('Escape')
  await browser.until(`!document.querySelector('.message-box')`)
  browser.press('ctrl+a')
  browser.type(place('report (2).zip'))
  browser.press('Return')
  await barShows('report.zip: 1 MB / 2 MB', 'report (2).zip: 1 MB / 2 MB')
  server.release()
  await barShows('report.zip: Completed', 'report (2).zip: Completed')
  for (const name of ['report.zip', 'report (2).zip']) assert.ok(readFileSync(place(name)).equals(CONTENT))
  await forgetAll()
})

test('a file that another program has put in the place meanwhile stays', async () => {
  await page.evaluate(`save('/slow/summary.zip')`)
  await nextSaveDialog(browser)
  browser.press('ctrl+a')
  browser.type(place('summary.zip'))
  browser.press('Return')
  await barShows('summary.zip: 1 MB / 2 MB')
  writeFileSync(place('summary.zip'), 'another')
  server.release()
  await barShows('summary (2).zip: Completed')
  assert.equal(readFileSync(place('summary.zip'), 'utf8'), 'another')
  assert.ok(readFileSync(place('summary (2).zip')).equals(CONTENT))
  await forgetAll()
})

test('a tab that was opened for a file alone goes, and one in which it was entered takes the next address', async () => {
  await page.evaluate(`Object.assign(document.querySelector('#wanted'), { target: '_blank' }).click()`)
  await showsTabs(browser, 'Files', '[New Tab]')
  await answerSaveDialog(browser, place('wanted-there.txt'))
  await barShows('wanted-there.txt: Completed')
  await showsTabs(browser, '[Files]')
  await page.evaluate(`document.querySelector('#wanted').removeAttribute('target')`)

  await page.click('#wanted', 3)
  await choose(browser, 'Open in New Tab')
  await answerSaveDialog(browser)
  await showsTabs(browser, '[Files]')

  for (const key of ['ctrl+t', 'ctrl+shift+p']) {
    await openTab(browser, `${server.address}/small/entered.txt`, key)
    await answerSaveDialog(browser)
    await hasFocus('#tab-editor-input')
    browser.press('ctrl+w')
    await showsTabs(browser, '[Files]')
  }
  await forgetAll()
})

test('a cancel stops the transfer and leaves no file, and a cancelled dialog no entry', async () => {
  await download('/slow/cancelled.zip')
  await browser.click('.download-action-button')
  await choose(browser, 'Cancel')
  await barShows()
  await becomes(server.running, 0)
  await page.evaluate(`save('/slow/unwanted.zip')`)
  await answerSaveDialog(browser)
  await becomes(server.running, 0)
  await becomes(() => readdirSync(join(userDataPath, 'downloads')), [])
  assert.equal(existsSync(place('cancelled.zip')), false)
  assert.deepEqual(await historyNames(), ['cancelled.zip'])
})

test('a name that the server sends in Latin-1 is suggested whole', async () => {
  await page.evaluate(`location = '/small/Menu%20Caf%C3%A9.txt'`)
  assert.equal(await answerSaveDialog(browser), 'Menu Café.txt')
})

test("a download joins its page's list of requests, and has not failed there", async () => {
  page = await visit(browser, `${server.address}/page/first`)
  browser.press('ctrl+shift+u')
  const documents = async () => (await requestRows(browser)).filter(row => row.includes('document'))
  await becomes(documents, ['GET 200 document first'])
  await page.click('#wanted')
  await answerSaveDialog(browser)
  await becomes(documents, ['GET 200 document first', 'GET 200 document wanted.txt'])
  assert.equal(await browser.evaluate(`${DOCK}.querySelector('.bad')`), null)
  browser.press('ctrl+shift+u')
})

test('one refusal ends a flood, until the user turns to the page', async () => {
  await page.evaluate(`for (let n = 0; n < 100; n++) save('/slow/flood' + n)`)
  await toastSays('This page starts too many downloads. The rest are blocked.')
  await answerSaveDialog(browser)
  await becomes(server.running, 0)
  await page.click('#wanted')
  assert.equal(await answerSaveDialog(browser, place('wanted.txt')), 'wanted.txt')
  await barShows('wanted.txt: Completed')
  await forgetAll()
})

test('a broken transfer fails, and keeps its entry until a retry with the cookies is listed', async () => {
  writeFileSync(place('club.zip'), 'older')
  await page.evaluate(`save('/members/club.zip')`)
  await nextSaveDialog(browser)
  browser.press('ctrl+a')
  browser.type(place('club.zip'))
  browser.press('Return')
  await browser.click('.message-box .button:not(:focus)')
  await barShows('club.zip: 1 MB / 2 MB')
  server.setBroken(true)
  await barShows('club.zip: Failed')
  assert.equal(readFileSync(place('club.zip'), 'utf8'), 'older')

  await openList()
  await browser.click('[data-action=retry]')
  await toastSays('The server could not be reached.')
  server.setBroken(false)
  await browser.click('[data-action=retry]')
  await answerSaveDialog(browser)
  await becomes(server.running, 0)
  await listShows('club.zip: Failed')
  await browser.click('[data-action=retry]')
  await answerSaveDialog(browser, place('again.zip'))
  await listShows('again.zip: Downloading, 1 MB of 2 MB')
  server.release()
  await listShows('again.zip: Done')
  assert.deepEqual(await tabTitles(browser), ['[Files]'])
  await closeList()
  await forgetAll()
})

test('files that the user clicked for ask for their places also over the next tab, and say whose they are', async () => {
  await page.click('#late')
  await becomes(server.running, 1)
  browser.press('Tab', 'Return')
  await becomes(server.running, 2)
  browser.press('ctrl+t')
  await showsTabs(browser, 'Files', '[New Tab]')
  server.release()
  const title = `document.querySelector('.file-chooser .dialog-title')?.textContent`
  const name = `document.querySelector('.file-chooser input')?.value`
  const isAsking = `${title} === 'Save the file from ${new URL(server.address).host}'`
  const asked: string[] = []
  while (asked.length < 2) {
    await browser.until(`${isAsking} && !${JSON.stringify(asked)}.includes(${name})`)
    asked.push(await browser.evaluate(name))
    browser.press('Escape')
  }
  await browser.until(`!document.querySelector('.file-chooser')`)
  browser.press('ctrl+w')
  await showsTabs(browser, '[Files]')
})

test('a file from a hidden tab that is closed unseen asks for no place, and can be fetched again', async () => {
  await openTab(browser, `${server.address}/page/second`)
  await showsTabs(browser, 'Files', '[Files]')
  const second = await browser.findPage('/page/second')
  await second.until('globalThis.gone')
  browser.press('ctrl+1')
  await second.until(`document.visibilityState === 'hidden'`)
  await second.evaluate(`save('/slow/unasked.zip')`)
  await becomes(() => readdirSync(join(userDataPath, 'downloads')).length, 1)
  await browser.click('.tab-item:last-child', 2)
  await becomes(server.running, 0)
  assert.deepEqual(await historyNames(), ['unasked.zip'])
})

test('a folder that takes no file fails the download with a sentence', async () => {
  await page.evaluate(`save('/small/nowhere.txt')`)
  await answerSaveDialog(browser, '/proc/nowhere.txt')
  await toastSays("nowhere.txt could not be downloaded. The folder /proc can't be written to.")
  await barShows('nowhere.txt: Failed')
  await forgetAll()
})

test('"Save Link As" sends the cookies, and leaves the page alone when there is no file', async () => {
  const saveLink = async (link: string) => {
    await page.click(link, 3)
    await choose(browser, 'Save Link As...')
  }
  await saveLink('#gone')
  await toastSays('The file could not be downloaded. The server answered 404.')
  await saveLink('#refused')
  await toastSays('The file could not be downloaded. The server could not be reached.')
  await saveLink('#members')
  assert.equal(await answerSaveDialog(browser), 'saved.bin')
  assert.equal(await page.evaluate('location.pathname'), '/page/first')
})

test('a finished file opens, is shown and can be dragged; a program opens only after the question', async () => {
  await download('/small/notes.txt')
  await barShows('notes.txt: Completed')
  await browser.evaluate(`addEventListener('dragstart', ({ dataTransfer }) => {
    const name = dataTransfer.files[0]?.name
    addEventListener('dragend', () => Object.assign(globalThis, { dragged: name }))
  })`)
  // The middle button only brings the pointer there.
  await browser.click('.download-item', 2)
  await browser.until(`document.querySelector('.download-item').ondragstart !== null`)
  await browser.drag('.download-item', '#download-see-all')
  await browser.until(`globalThis.dragged === 'notes.txt'`)
  await browser.click('.download-item')
  await barShows()

  await download('/small/setup.exe')
  await barShows('setup.exe: Completed')
  await browser.click('.download-item')
  await hasFocus('[data-action=confirm-no]')
  assert.deepEqual(openedFiles(), [place('notes.txt')])
  browser.press('Tab', 'Return')
  await becomes(openedFiles, [place('notes.txt'), place('setup.exe')])
  await closeList()
  await browser.click('.download-action-button:not([hidden])')
  await becomes(() => openedFiles().at(-1), folder)
  await browser.evaluate(`corvellaWindow.endpoint.invoke('dl:clear')`)
})

test('Ctrl+S saves a shown file; a PDF is handed over in its own tab, unless it is an attachment', async () => {
  await browser.evaluate(
    `globalThis.pdfs = []; void corvellaWindow.endpoint.on('openPDF', pdf => pdfs.push(pdf))`,
  )
  writeFileSync(place('local.txt'), 'local')
  const files = [
    [`${server.address}/picture/dot.png`, 'dot.png', 'dot.png', PICTURE],
    // The last files were saved where this one lies.
    [pathToFileURL(place('local.txt')).href, 'local.txt', 'local (2).txt', Buffer.from('local')],
  ] as const
  for (const [address, name, offered, content] of files) {
    await typeAddress(browser, address)
    await (await browser.findPage(name)).until('document.hasFocus()')
    await browser.until(`document.querySelector('.tab-item .title').textContent.includes('${name}')`)
    browser.press('ctrl+s')
    assert.equal(await answerSaveDialog(browser, place(`copy-${name}`)), offered)
    await keepTrying('the copy', () => readFileSync(place(`copy-${name}`)).equals(content))
  }
  await forgetAll()

  await typeAddress(browser, `${server.address}/attached/letter.pdf`)
  assert.equal(await answerSaveDialog(browser), 'letter.pdf')
  await typeAddress(browser, `${server.address}/moved/pdf/paper`)
  const tabId = await browser.evaluate(`document.querySelector('.tab-item').dataset.tab`)
  await becomes(() => browser.evaluate('pdfs'), [{ tabId, url: `${server.address}/pdf/paper` }])
  // It is no whole document, and the viewer offers it as a download.
  assert.match(await answerSaveDialog(browser), /^paper/)
  page = await visit(browser, `${server.address}/page/first`)
})

test('a page is saved under the name that a download of its title has', async () => {
  const title = JSON.stringify('...NET \u202Egpj.exe: <a>/"b"?')
  await page.evaluate(`document.title = ${title}`)
  await browser.until(`document.querySelector('.tab-item .title').textContent === ${title}`)
  browser.press('ctrl+s')
  const name = await answerSaveDialog(browser)
  await page.evaluate(`save('data:application/octet-stream,x', ${title})`)
  assert.equal(name, `${await answerSaveDialog(browser)}.html`)
  page = await visit(browser, `${server.address}/page/first`)
})

test("a private tab's download opens from the bar and leaves no trace; the others are listed after a restart", async () => {
  await page.evaluate(`save('/small/${encodeURIComponent('<b>../x')}')`)
  assert.doesNotMatch(await answerSaveDialog(browser, place('<b>x')), /\//)
  await download('/small/deleted.txt')
  await barShows('<b>x: Completed', 'deleted.txt: Completed')
  await closeBar()
  await openTab(browser, `${server.address}/page/private`, 'ctrl+shift+p')
  const secret = await browser.findPage('/page/private')
  await secret.until('globalThis.gone')
  await download('/small/nobody-knows.txt', secret)
  await barShows('nobody-knows.txt: Completed')
  await browser.click('.download-item')
  await becomes(() => openedFiles().at(-1), place('nobody-knows.txt'))

  await browser.close()
  const found = spawnSync('grep', ['-rl', 'nobody-knows', userDataPath], { encoding: 'utf8' })
  assert.deepEqual([found.stdout, found.status], ['', 1])
  rmSync(place('deleted.txt'))
  await start()
  await openList()
  await listShows('deleted.txt: File deleted', '<b>x: Done')
  await closeList()
})

test('whoever ends the browser is told of a download that runs, and one that a kill has ended has failed', async () => {
  await download('/slow/program.zip')
  await keepTrying('it is written down', () =>
    readFileSync(join(userDataPath, 'downloadHistory.json'), 'utf8').includes('program.zip'),
  )
  await browser.kill('program')
  await start()
  await download('/slow/engine.zip')
  await barShows('engine.zip: 1 MB / 2 MB')
  for (const end of [() => browser.press('ctrl+q'), () => browser.click('#close-button')]) {
    await end()
    await browser.until(`document.querySelector('dialog[open]')?.innerText.includes('downloaded')`)
    browser.press('Escape')
    await browser.until(`!document.querySelector('dialog[open]')`)
  }
  await browser.kill('engine')
  await keepTrying('it has failed', () =>
    /engine\.zip[^}]*"interrupted"/.test(readFileSync(join(userDataPath, 'downloadHistory.json'), 'utf8')),
  )
  await browser.close()
  await start()
  await openList()
  await listShows('engine.zip: Failed', 'program.zip: Failed', 'deleted.txt: File deleted', '<b>x: Done')
})

test('search, remove and "Clear all" work by keyboard and delete no file', async () => {
  browser.type('ZIP')
  await listShows('engine.zip: Failed', 'program.zip: Failed')
  await browser.until(`document.querySelector('.corv-dl-status').textContent === '2 matches of 4 downloads'`)
  browser.press('Tab', 'Tab', 'Tab', 'Return')
  await listShows('program.zip: Failed')
  await hasFocus('[data-action=remove]')
  browser.press('shift+Tab', 'shift+Tab', 'Return')
  await hasFocus('[data-action=clear-no]')
  browser.press('Escape')
  await hasFocus('#corv-downloads input')
  browser.press('Tab', 'Return')
  await hasFocus('[data-action=clear-no]')
  browser.press('Tab', 'Return')
  await becomes(historyNames, [])
  assert.ok(existsSync(place('<b>x')))
})
