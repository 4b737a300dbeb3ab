import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { fromWindow, type TabPage, xdotool } from '../support/browser.ts'
import { pointAt } from '../support/pointer.ts'
import { openSite, type Site } from '../support/site.ts'
import { hasKeyboard, showsTabs, visit } from '../support/tabs.ts'
import { address, browser, open, shownAddress, testInBrowser } from './inBrowser.ts'

const FIELD = '<input id="field">'
const pages = {
  one: FIELD,
  files: '<a id="file" href="things.zip">Things</a> <input id="upload" type="file">',
  asks: '<input id="upload" type="file"> <button id="still" onclick="upload.click(); alert()">Stand still</button>',
  folder: `<form><input id="upload" name="files" type="file" webkitdirectory
    onchange="document.title = Array.from(this.files, file => file.webkitRelativePath)"></form>`,
  target: `<input id="upload" type="file" onchange="document.title = ++count"
    style="position: fixed; inset: 0; width: 100%; height: 100%"><script>count = 0</script>`,
  folderElsewhere: '<iframe src="OTHER/folder"></iframe>',
}

let site: Site
testInBrowser(async () => {
  site = await openSite(pages)
  return site
})
after(() => site.close())

const dialog = `document.querySelector('dialog[open]')`

/** Fails when a dialog comes over the page and takes what is typed. */
async function typesOnIn(page: TabPage): Promise<void> {
  for (const text of ['first', 'second', 'third']) {
    await page.click('#field')
    browser.press('ctrl+a')
    browser.type(text)
    await page.until(`field.value === '${text}'`)
  }
  assert.equal(await browser.evaluate(dialog), null)
}

test('a hidden tab brings neither a dialog nor full screen over the tab in use', async () => {
  await open('files')
  await showsTabs(browser, 'one', '[files]')
  const hidden = await browser.findPage('/files')
  const inUse = await browser.findPage('/one')
  const afterClick = (expression: string) =>
    hidden.command('Runtime.evaluate', { expression, userGesture: true, awaitPromise: true })
  await hidden.until('document.hasFocus()')
  browser.press('ctrl+1')
  await hidden.until(`document.visibilityState === 'hidden'`)

  await afterClick('document.body.requestFullscreen().catch(() => {})')
  await hidden.until('!document.fullscreenElement')
  await afterClick(`new Promise(resolve => { upload.oncancel = resolve; upload.click() })`)
  await afterClick('file.click()')
  await typesOnIn(inUse)

  const comesBack = async () => {
    browser.press('ctrl+2')
    await browser.until(`${dialog}?.contains(document.activeElement)`)
  }
  await comesBack()
  await afterClick(`window.open('two')`)
  // The user is typing the file's name.
  await showsTabs(browser, 'one', '[files]', 'two')
  assert.ok(await browser.evaluate(`${dialog}.contains(document.activeElement)`))
  browser.press('Escape')
  await browser.until(`!${dialog}`)
})

test('a file chooser goes with its page, and leaves Escape to what the page asks behind it', async () => {
  const chooser = `document.querySelector('.file-chooser')`
  await open('asks')
  await showsTabs(browser, 'one', '[asks]')
  const page = await browser.findPage('/asks')
  await hasKeyboard(browser, '/asks')
  await page.evaluate('upload.focus()')
  browser.press('Return', 'Return', 'Return')
  await browser.until(`${chooser}?.contains(document.activeElement)`)
  await page.evaluate('setTimeout(() => { document.title = confirm() })')
  await browser.until(`document.querySelector('.page-dialog')`)
  browser.press('Escape')
  await browser.until(`!${chooser} && document.activeElement.closest('.page-dialog')`)
  browser.press('Escape')
  await showsTabs(browser, 'one', '[false]')

  await page.click('#upload')
  await browser.until(`${chooser}?.contains(document.activeElement)`)
  browser.press('ctrl+l')
  await browser.until(`document.activeElement.matches('.path-bar input')`)
  await page.evaluate('location.reload()')
  await browser.until(`!${chooser}`)
  await hasKeyboard(browser, '/asks')

  await page.click('#still')
  await browser.until(`document.activeElement.closest('.page-dialog')`)
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  await typesOnIn(await browser.findPage('/one'))

  await open('asks')
  const closing = await browser.findPage('/asks')
  await closing.click('#upload')
  await browser.until(`${chooser}?.contains(document.activeElement)`)
  await closing.evaluate('void setTimeout(close)')
  await showsTabs(browser, '[one]')
  await hasKeyboard(browser, '/one')
})

test('a page gets the files of the folder to which the user has typed their way', async () => {
  const root = mkdtempSync(join(tmpdir(), 'corvella-folders-'))
  for (const name of ['exts/alpha', 'exts/beta/deep']) {
    mkdirSync(join(root, name), { recursive: true })
    writeFileSync(join(root, name, 'a.txt'), 'text')
  }
  const showsFirst = (name: string) =>
    browser.until(`document.querySelector('.file-row .file-name')?.textContent === '${name}'`)
  async function chooseBeta(): Promise<void> {
    await showsFirst('alpha')
    browser.type('be')
    browser.press('Return')
    await showsFirst('deep')
    // An Enter that follows at once would not count.
    await sleep(700)
    browser.press('Return')
  }
  await open('folder')
  await showsTabs(browser, 'one', '[folder]')
  const page = await browser.findPage('/folder')
  await page.click('#upload')
  await browser.until(`document.activeElement.matches('.file-list')`)
  browser.type(root)
  browser.press('Return')
  await showsFirst('exts')
  browser.type('ex')
  browser.press('Return')
  await chooseBeta()
  await showsTabs(browser, 'one', '[beta/deep/a.txt]')
  const sent = await page.evaluate<string>(`{
    const [file] = upload.files
    const data = new FormData(upload.form)
    data.append('added', file)
    data.set('set', file)
    data.set('named', file, 'other.txt')
    data.set('text', 'text')
    new Response(data).text()
  }`)
  assert.deepEqual(
    Array.from(sent.matchAll(/ name="(\w+)"(?:; filename="(.+)")?/g), ([, name, file]) => [name, file]),
    [
      ['files', 'beta/deep/a.txt'],
      ['added', 'beta/deep/a.txt'],
      ['set', 'beta/deep/a.txt'],
      ['named', 'other.txt'],
      ['text', undefined],
    ],
  )

  await visit(browser, `${address()}/folderElsewhere`)
  const frame = await browser.findFrame('/folder')
  browser.press('Tab')
  await frame.until('document.hasFocus() && document.activeElement === upload')
  browser.press('space')
  await browser.until(`document.activeElement.matches('.file-list')`)
  await chooseBeta()
  await frame.until(`document.title === 'beta/deep/a.txt'`)
  removeFolder(root)
})

test('quick clicks on a page choose nothing in the file chooser that comes up under them', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-clicks-'))
  mkdirSync(join(folder, 'inner'))
  writeFileSync(join(folder, 'a.txt'), 'text')
  const chooser = `document.querySelector('.file-chooser')`
  const isOpen = `${chooser}?.contains(document.activeElement) && document.querySelector('.file-row')`
  const cancel = '.file-foot .button:not(.primary)'
  await open('target')
  await showsTabs(browser, 'one', '[target]')
  const page = await browser.findPage('/target')
  await page.click('#upload')
  await browser.until(`document.activeElement.matches('.file-list')`)
  browser.press('ctrl+l', 'ctrl+a')
  browser.type(join(folder, 'a.txt'))
  browser.press('Return')
  await showsTabs(browser, 'one', '[1]')

  for (const [isForFolder, target] of [
    [false, '.file-row:last-child'],
    [true, '.file-chooser .primary'],
    [false, cancel],
  ] as const) {
    await page.evaluate(`Object.assign(upload, { webkitdirectory: ${isForFolder} })`)
    await page.click('#upload')
    await browser.until(isOpen)
    await pointAt(browser, target, fromWindow(browser))
    browser.press('Escape')
    await browser.until(`!${chooser}`)
    xdotool('click', '--repeat', 8, '--delay', 100, 1)
    await browser.until(isOpen)
    browser.press('Escape')
    await browser.until(`!${chooser}`)
    await showsTabs(browser, 'one', '[1]')
  }
  await page.click('#upload')
  await browser.click(cancel)
  await browser.until(`!${chooser}`)
  removeFolder(folder)
})

test('a download leaves the tab the address of the page that it shows', async () => {
  const asksWhereTo = `document.querySelector('dialog[open]')`
  await open('files')
  await showsTabs(browser, 'one', '[files]')
  await (await browser.findPage('/files')).click('#file')
  await browser.until(asksWhereTo)
  browser.press('Escape')
  await browser.until(`!${asksWhereTo} && ${shownAddress} === '${address()}/files'`)

  await open('things.zip')
  await browser.until(asksWhereTo)
  browser.press('Escape')
  await browser.until(`!${asksWhereTo} && document.body.classList.contains('is-ntp')`)
  await showsTabs(browser, 'one', 'files', '[New Tab]')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[files]')
})
