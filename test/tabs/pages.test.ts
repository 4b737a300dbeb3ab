import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, fromWindow, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { pointAt } from '../support/pointer.ts'
import { openSite, type Site } from '../support/site.ts'
import {
  hasKeyboard,
  IS_EDITING,
  openTab,
  showsTabs,
  tabTitles,
  typeAddress,
  visit,
} from '../support/tabs.ts'
import { keepTrying } from '../support/wait.ts'

const FIELD = '<input id="field">'
const REMOVES_BOX = `<script>onmessage = () => document.querySelector('iframe').remove()</script>`
const SHOWS_TEXT = `<script>
  onmessage = ({ data }) => { document.title = data }
  onkeypress = ({ key }) => { document.title = 'page ' + key }
</script>`
const LEAVES = `<script>onkeydown = ({ key }) => { if (key === 'Escape') parent.focus() }</script>`
const pages = {
  one: FIELD,
  two: FIELD,
  three: FIELD,
  files: '<a id="file" href="things.zip">Things</a> <input id="upload" type="file">',
  asks: '<input id="upload" type="file"> <button id="still" onclick="upload.click(); alert()">Stand still</button>',
  folder: `<form><input id="upload" name="files" type="file" webkitdirectory
    onchange="document.title = Array.from(this.files, file => file.webkitRelativePath)"></form>`,
  target: `<input id="upload" type="file" onchange="document.title = ++count"
    style="position: fixed; inset: 0; width: 100%; height: 100%"><script>count = 0</script>`,
  folderElsewhere: '<iframe src="OTHER/folder"></iframe>',
  leads: '<a id="link" href="three" target="_blank">Three</a>',
  box: `<button style="position: fixed; inset: 0; width: 100%; height: 100%" onclick="parent.postMessage('', '*')">Agree</button>`,
  consentHere: `<iframe src="box"></iframe>${FIELD}${REMOVES_BOX}`,
  consentElsewhere: `<iframe src="OTHER/box"></iframe>${FIELD}${REMOVES_BOX}`,
  editor: `<textarea style="position: fixed; inset: 0" oninput="parent.postMessage(value, '*')"></textarea>${LEAVES}`,
  game: `<script>let keys = ''; onkeypress = ({ key }) => parent.postMessage(keys += key, '*')</script>${LEAVES}`,
  editsHere: `<iframe src="editor"></iframe>${SHOWS_TEXT}`,
  editsElsewhere: `<iframe src="OTHER/editor"></iframe>${SHOWS_TEXT}`,
  plays: `<iframe src="OTHER/game"></iframe>${SHOWS_TEXT}`,
  writes: `<button onclick="window.open('').document.write('<title>Receipt</title>')">Print</button>`,
  linked: '<a href="two" style="position: fixed; inset: 0">Two</a>',
  frames: '<iframe src="linked"></iframe>',
  film: '<button onclick="document.body.requestFullscreen()">Watch</button>',
  late: '<script>addEventListener("hashchange", () => { document.title = "renamed" })</script>',
  jar: FIELD,
  letter: `<form method="post" action="http://127.0.0.1:9/">${FIELD}<button>Send</button></form>`,
}

let site: Site
let browser: Browser

const address = () => site.address.replace('http://', '')
const open = (page: string, key?: string) => openTab(browser, `${address()}/${page}`, key)
const shownAddress = `document.getElementById('omnibox-display').textContent`

/** Its page comes only with `answer`. */
async function openSlowSite() {
  let answer = () => {}
  const mayAnswer = new Promise<void>(resolve => {
    answer = resolve
  })
  const { port, close } = await listen(
    createServer(async (_request, response) => {
      await mayAnswer
      response.end(`<title>slow</title>${FIELD}`)
    }),
  )
  return { address: `127.0.0.1:${port}`, answer, close }
}

/** Every test starts with the first page alone. */
beforeEach(async () => {
  for (let count = (await tabTitles(browser)).length; count > 1; count--) {
    await browser.click('.tab-item:last-child', 2)
    await browser.until(`document.querySelectorAll('.tab-item').length < ${count}`)
  }
})

before(async () => {
  site = await openSite(pages)
  browser = await startBrowser({
    args: [`${site.address}/one`],
    isReady: `document.querySelector('.tab-item .title')?.textContent === 'one'`,
  })
})

after(async () => {
  await browser?.close()
  site.close()
})

test('an address of the command line opens a page that takes keys and names the window', async () => {
  const page = await browser.findPage('/one')
  await page.click('#field')
  browser.type('typed')
  await page.until(`field.value === 'typed'`)
  assert.match(await browser.evaluate('document.title'), /one \| Corvella$/)
})

test('a page keeps what was typed while other tabs are shown', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  await open('three')
  await showsTabs(browser, 'one', 'two', '[three]')
  browser.press('ctrl+1')
  await showsTabs(browser, '[one]', 'two', 'three')
  const page = await browser.findPage('/one')
  await page.until('document.hasFocus()')
  browser.type(' again')
  await page.until(`field.value === 'typed again'`)
})

test('a page that a link opens in a tab of its own has the keyboard', async () => {
  await open('leads')
  await showsTabs(browser, 'one', '[leads]')
  await (await browser.findPage('/leads')).click('#link')
  await showsTabs(browser, 'one', 'leads', '[three]')
  const page = await browser.findPage('/three')
  await page.until('document.hasFocus()')
  browser.press('Tab')
  browser.type('typed')
  await page.until(`field.value === 'typed'`)
})

for (const name of ['consentHere', 'consentElsewhere']) {
  test(`a page has the keyboard once the box that had it is gone (${name})`, async () => {
    await open(name)
    await showsTabs(browser, 'one', `[${name}]`)
    const page = await browser.findPage(`/${name}`, `document.readyState === 'complete'`)
    await page.click('iframe')
    await page.until(`!document.querySelector('iframe') && document.hasFocus()`)
    browser.press('Tab')
    browser.type('typed')
    await page.until(`field.value === 'typed'`)
  })
}

test('a window that a page opens and writes at once has the title that was written', async () => {
  await open('writes')
  await showsTabs(browser, 'one', '[writes]')
  await (await browser.findPage('/writes')).click('button')
  await showsTabs(browser, 'one', 'writes', '[Receipt]')
})

test('the keys of the browser work while a page that a link has opened waits for its server', async () => {
  const slow = await openSlowSite()
  try {
    await open('leads')
    const page = await browser.findPage('/leads', `document.getElementById('link')`)
    await page.evaluate(`link.href = 'http://${slow.address}/'`)
    await page.click('#link')
    await showsTabs(browser, 'one', 'leads', '[New Tab]')
    browser.press('ctrl+1')
    await showsTabs(browser, '[one]', 'leads', 'New Tab')
    browser.press('ctrl+3')
    await showsTabs(browser, 'one', 'leads', '[New Tab]')
    slow.answer()
    await showsTabs(browser, 'one', 'leads', '[slow]')
    await (await browser.findPage(`${slow.address}/`)).until('document.hasFocus()')
  } finally {
    slow.close()
  }
})

test('the keys of the browser work inside a page, and never reload or close the window', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  await open('three')
  await showsTabs(browser, 'one', 'two', '[three]')
  const page = await browser.findPage('/three')
  for (const key of ['ctrl+r', 'F5']) {
    await page.click('#field')
    await page.evaluate('globalThis.isOld = true')
    browser.press(key)
    await page.until('!globalThis.isOld')
  }
  await page.click('#field')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[two]')
  await (await browser.findPage('/two')).click('#field')
  browser.press('ctrl+t')
  await showsTabs(browser, 'one', 'two', '[New Tab]')
  assert.equal(await browser.countWindows(), 1)
})

test('an overlay hides the page behind its picture, and gives it back with the keyboard', async () => {
  const page = await browser.findPage('/one')
  await page.click('#field')
  browser.press('ctrl+shift+e')
  await page.until(`document.visibilityState === 'hidden'`)
  await browser.until(`document.getElementById('webview-placeholder').naturalWidth > 0`)
  browser.press('Escape')
  await page.until(`document.visibilityState === 'visible' && document.hasFocus()`)
  browser.press('ctrl+a')
  browser.type('live')
  await page.until(`field.value === 'live'`)
})

for (const name of ['editsHere', 'editsElsewhere', 'plays']) {
  test(`a frame has the keyboard again after the address bar, until the page takes it (${name})`, async () => {
    await open(name)
    const page = await browser.findPage(`/${name}`, `document.readyState === 'complete'`)
    await page.click('iframe')
    browser.type('a')
    await showsTabs(browser, 'one', '[a]')
    browser.press('ctrl+l')
    await browser.until(IS_EDITING)
    // Such as a box that offers a newsletter.
    await page.evaluate(`new Promise(resolve => document.body.append(
      Object.assign(document.createElement('iframe'), { src: 'two', onload: () => resolve() })))`)
    browser.press('Escape')
    await page.until(`document.activeElement.localName === 'iframe' && document.hasFocus()`)
    browser.type('b')
    await showsTabs(browser, 'one', '[ab]')
    browser.press('Escape')
    for (const letter of ['j', 'k']) {
      browser.type(letter)
      await showsTabs(browser, 'one', `[page ${letter}]`)
    }
    await page.click('iframe')
    browser.press('ctrl+l')
    await browser.until(IS_EDITING)
    const dialog = `Object.assign(document.createElement('dialog'), { innerHTML: '<input id="own">' })`
    await page.evaluate(`document.body.appendChild(${dialog}).showModal()`)
    browser.press('Escape')
    await page.until('document.hasFocus()')
    browser.type('secret')
    await page.until(`own.value === 'secret'`)
  })
}

test('"back" and "forward" know of a step within a frame', async () => {
  await open('frames')
  await showsTabs(browser, 'one', '[frames]')
  const page = await browser.findPage('/frames', `document.readyState === 'complete'`)
  await page.click('iframe')
  await browser.until(`!document.getElementById('back-button').disabled`)
  await browser.click('#back-button')
  await browser.until(`!document.getElementById('forward-button').disabled`)
  await page.until(`frames[0].location.pathname === '/linked'`)
})

test('a copy of a tab and a tab that is reopened lead back and forward as the tab did', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  await visit(browser, `${address()}/three`)
  browser.press('ctrl+shift+d')
  await showsTabs(browser, 'one', 'three', '[three]')
  await browser.click('#back-button:enabled')
  await showsTabs(browser, 'one', 'three', '[two]')

  await hasKeyboard(browser, '/two')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[three]')
  browser.press('ctrl+shift+t')
  await showsTabs(browser, 'one', 'three', '[two]')
  await browser.click('#forward-button:enabled')
  await showsTabs(browser, 'one', 'three', '[three]')

  await hasKeyboard(browser, '/three')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[three]')
  browser.press('ctrl+shift+t')
  await browser.until(`document.querySelectorAll('.tab-item').length === 3`)
  // Its history is still being put back.
  browser.press('alt+Left')
  await showsTabs(browser, 'one', 'three', '[two]')
})

test('copies of a tab that waits for its next page lead back to the one that it shows', async () => {
  const slow = await openSlowSite()
  try {
    await open('two')
    await showsTabs(browser, 'one', '[two]')
    await typeAddress(browser, slow.address)
    await browser.until(`${shownAddress}.startsWith('${slow.address}')`)
    browser.press('ctrl+shift+d', 'ctrl+shift+d', 'ctrl+shift+d')
    await showsTabs(browser, 'one', 'two', 'two', 'two', '[two]')
    await browser.click('#back-button:enabled')
    await browser.findPage('/two', `document.hasFocus() && document.querySelector('input')`)
    slow.answer()
    await showsTabs(browser, 'one', 'slow', 'slow', 'slow', '[two]')
    browser.press('ctrl+4')
    await showsTabs(browser, 'one', 'slow', 'slow', '[slow]', 'two')
    await browser.click('#back-button:enabled')
    await showsTabs(browser, 'one', 'slow', 'slow', '[two]', 'two')
  } finally {
    slow.close()
  }
})

test("what a key opens ends the page's full screen, and gets the letters", async () => {
  await open('film')
  await showsTabs(browser, 'one', '[film]')
  const page = await browser.findPage('/film')
  for (const [key, field] of Object.entries({
    'ctrl+f': '#findinpage-input',
    'ctrl+l': '#tab-editor-input',
    'ctrl+t': '#tab-editor-input',
  })) {
    await page.click('button')
    await page.until('document.fullscreenElement')
    browser.press(key)
    await page.until('!document.fullscreenElement')
    await browser.until(`document.hasFocus() && document.activeElement.matches('${field}')`)
    browser.type('seen')
    await browser.until(`document.activeElement.value === 'seen'`)
  }
})

test('a dead server gives an error page, which "back" and "forward" pass over once the server runs', async () => {
  const { port } = new URL(site.address)
  const tryAgain = async (page: string) => {
    await showsTabs(browser, 'one', '[An error occurred]')
    await browser.until(`${shownAddress} === '${address()}/${page}'`)
    const errorPage = await browser.findPage(page)
    await errorPage.until(`document.activeElement.id === 'primary-button' && document.hasFocus()`)
    site = await openSite(pages, Number(port))
    browser.press('Return')
    await showsTabs(browser, 'one', `[${page}]`)
  }
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  site.close()
  await typeAddress(browser, `${address()}/three`)
  await tryAgain('three')
  await browser.click('#back-button')
  await showsTabs(browser, 'one', '[two]')

  await hasKeyboard(browser, '/two')
  site.close()
  browser.press('F5')
  await tryAgain('two')
  await browser.click('#forward-button')
  await showsTabs(browser, 'one', '[three]')
})

test('a long history outlives its error page, however often that is reloaded', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  const page = await browser.findPage('/two')
  await page.click('#field')
  await page.evaluate(`for (let step = 1; step <= 20; step++) location.hash = step`)
  await visit(browser, `${address()}/three`)
  browser.press('alt+Left')
  await showsTabs(browser, 'one', '[two]')
  await hasKeyboard(browser, '/two#20')
  site.close()
  browser.press('F5')
  await showsTabs(browser, 'one', '[An error occurred]')
  site = await openSite(pages, Number(new URL(site.address).port))
  browser.press('F5', 'F5', 'F5')
  await showsTabs(browser, 'one', '[two]')
  await hasKeyboard(browser, '/two#20')
  browser.press('alt+Right')
  await showsTabs(browser, 'one', '[three]')
})

test('a form is sent once, though its server was dead and its page is left during a full reload', async () => {
  const asked: string[] = []
  const answers: Record<string, string> = {
    '/shop': '<title>shop</title><form method="post" action="order"><button id="go">Order</button></form>',
    '/order': '<title>ordered</title>',
    '/slow': '<title>slow</title><img src="picture">',
  }
  const openShop = (port?: number) => {
    const server = createServer(({ method, url = '' }, response) => {
      asked.push(`${method} ${url}`)
      const html = answers[url]
      // The picture never comes.
      if (html) response.setHeader('Content-Type', 'text/html').end(html)
    })
    return listen(server, port)
  }
  const question = `document.querySelector('dialog[open]')`
  const orders = () => asked.filter(request => request.endsWith('/order'))
  let shop = await openShop()
  const { port } = shop
  try {
    await openTab(browser, `127.0.0.1:${port}/shop`)
    await showsTabs(browser, 'one', '[shop]')
    const page = await browser.findPage('/shop')
    shop.close()
    await page.click('#go')
    await showsTabs(browser, 'one', '[An error occurred]')
    shop = await openShop(port)
    browser.press('F5')
    await browser.until(`${question}?.contains(document.activeElement)`)
    assert.deepEqual(orders(), [])
    browser.press('Return')
    await showsTabs(browser, 'one', '[ordered]')
    assert.deepEqual(orders(), ['POST /order'])

    await typeAddress(browser, `127.0.0.1:${port}/slow`)
    await showsTabs(browser, 'one', '[slow]')
    browser.press('ctrl+F5')
    await keepTrying(
      'the full reload',
      () => asked.filter(request => request === 'GET /picture').length === 2,
    )
    browser.press('alt+Left')
    await browser.until(`${question}?.contains(document.activeElement)`)
    browser.press('Escape')
    await browser.until(`!${question}`)
    assert.deepEqual(orders(), ['POST /order'])
  } finally {
    shop.close()
  }
})

test('a letter whose server is dead is still there after "back"', async () => {
  await open('letter')
  await showsTabs(browser, 'one', '[letter]')
  const page = await browser.findPage('/letter')
  await page.click('#field')
  browser.type('Dear Ada')
  await page.click('button')
  await showsTabs(browser, 'one', '[An error occurred]')
  await browser.click('#back-button')
  await showsTabs(browser, 'one', '[letter]')
  await (await browser.findPage('/letter')).until(`field.value === 'Dear Ada'`)
})

test('an error page runs no script in the name of trying again', async () => {
  await openTab(
    browser,
    `zuli://app/pages/error/index.html?ec=-102&url=javascript:document.title='ran'//script`,
  )
  await showsTabs(browser, 'one', '[An error occurred]')
  const page = await browser.findPage('//script')
  await page.click('#primary-button')
  await page.evaluate('new Promise(resolve => setTimeout(resolve, 300))')
  await showsTabs(browser, 'one', '[An error occurred]')
})

test('a page whose process ends can be brought back with its history, and one that hangs can be closed', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  const page = await visit(browser, `${address()}/three`)
  page.crash()
  await showsTabs(browser, 'one', '[Something went wrong.]')
  browser.press('F5')
  await showsTabs(browser, 'one', '[three]')
  await hasKeyboard(browser, '/three')
  browser.press('alt+Left')
  await showsTabs(browser, 'one', '[two]')

  for (let crashes = 0; crashes < 2; crashes++) {
    const revisited = await browser.findPage('/two')
    revisited.crash()
    await showsTabs(browser, 'one', '[Something went wrong.]')
    await (await browser.findPage('two')).click('#primary-button')
    await showsTabs(browser, 'one', '[two]')
    await hasKeyboard(browser, '/two')
    browser.press('alt+Right')
    await showsTabs(browser, 'one', '[three]')
    await hasKeyboard(browser, '/three')
    browser.press('alt+Left')
    await showsTabs(browser, 'one', '[two]')
  }

  const revived = await browser.findPage('/two')
  revived.evaluate('for (;;);').catch(() => {})
  await browser.click('.tab-item.active .tab-close-button')
  await showsTabs(browser, '[one]')
})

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

test('a page of another task goes on, and its tab follows', async () => {
  await open('late')
  await showsTabs(browser, 'one', '[late]')
  const page = await browser.findPage('/late')
  browser.press('ctrl+n')
  await showsTabs(browser, '[New Tab]')
  await page.evaluate(`location.hash = 'later'`)
  await page.until(`document.title === 'renamed'`)
  browser.press('Escape', 'ctrl+bracketleft')
  await showsTabs(browser, 'one', '[renamed]')
  await browser.until(`${shownAddress} === '${address()}/late#later'`)
})

test('a private tab sees nothing of the others and leaves nothing behind', async () => {
  const secret = `secret${Math.random().toString(36).slice(2)}`
  const keep = `document.cookie = localStorage.kept = '${secret}=1'`
  const isEmpty = `document.cookie + localStorage.length === '0'`
  const normal = await browser.findPage('/one')
  await normal.evaluate(`document.cookie = localStorage.kept = 'normal=1'`)
  for (const name of ['jar', `jar?${secret}`]) {
    await open(name, 'ctrl+shift+p')
    const page = await browser.findPage(`/${name}`)
    await page.until(`document.readyState === 'complete' && document.hasFocus() && ${isEmpty}`)
    await page.evaluate(keep)
  }
  assert.equal(await normal.evaluate('document.cookie'), 'normal=1')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[jar]')
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  // A file that is just being written may go while its folder is read.
  const found = spawnSync('grep', ['-rl', secret, browser.userDataPath], { encoding: 'utf8' })
  assert.equal(found.stdout, '')
})
