import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import { type Browser, type BrowserWindow, keepTrying, xdotool } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { openSite, type Site } from '../support/site.ts'
import {
  closeOtherTabs,
  editAddress,
  moveToNewWindow,
  openTab,
  SAYS_LATE,
  showsTabs,
  startOnPage,
  tabTitles,
  typeAddress,
  writeText,
} from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const FIELD = '<input id="field">'
const pages = {
  home: FIELD,
  first: '<a id="next" href="long">Next</a>',
  long: `${FIELD}<div id="letter" contenteditable>Dear</div><p style="height:5000px">`,
  links: '<a id="link" href="linked">Link</a>',
  login: `<button id="open" onclick="open('OTHER/provider', 'login', 'width=400,height=300')">Log in</button>
    <script>addEventListener('message', ({ data }) => { document.title = data })</script>`,
  provider: `<button id="allow" onclick="opener.postMessage('logged in', '*'); window.close()">Allow</button>`,
  mail: '<a id="mail" href="mailto:ann@example.com">Write</a>',
  asks: `${FIELD}<button id="leave" onclick="location = 'home'">Leave</button>`,
  deletes: `<button id="delete" onclick="document.title = confirm('Delete?')">Delete</button>`,
  greets: `<script>document.title = confirm('Welcome?')</script>`,
  welcomes: `<button id="open" onclick="window.open('greets')">Enter</button>`,
  framed: `<iframe src="OTHER/greets"></iframe><button id="delete" onclick="document.title = confirm()">Delete</button>`,
  asksInNext: `<button id="open" onclick="next = window.open('OTHER/deletes'); setTimeout(() => next.alert('Wait'), 10)">Open</button>`,
  insists: `<script>for (let i = 0; ; i++) confirm('Stay? ' + i)</script>`,
  nags: `<script>setInterval(() => { for (;;) alert('Stay!') }, 10)</script>`,
  clings: `<script>document.onvisibilitychange = () => { for (;;) alert('Stay!') }</script>`,
  frames: '<iframe src="OTHER/nags"></iframe>',
  one: FIELD,
  two: FIELD,
  three: FIELD,
}

/** Stands in for the desktop: one program for mail, and a note of what it was opened with. */
const desktop = mkdtempSync(join(tmpdir(), 'corvella-desktop-'))
const opened = join(desktop, 'opened')
const programs = {
  'xdg-mime': `[ "$3" = x-scheme-handler/mailto ] && echo 'Post & Co.desktop'`,
  'xdg-open': `printf '%s|' "$@" > '${opened}'`,
}
for (const [name, script] of Object.entries(programs)) {
  writeFileSync(join(desktop, name), `#!/bin/sh\n${script}\n`)
  chmodSync(join(desktop, name), 0o755)
}

let isWaiting = false
const guarded = createServer(({ headers, url }, response) => {
  if (url === '/never') {
    isWaiting = true
    return
  }
  const isIn = headers.authorization === `Basic ${btoa('ann:secret')}`
  response.writeHead(isIn ? 200 : 401, { 'Content-Type': 'text/html', 'WWW-Authenticate': 'Basic realm="a"' })
  response.end(`<title>${isIn ? 'Welcome' : 'Members only'}</title>`)
})
const { port, close } = await listen(guarded)

let site: Site
let browser: Browser
let other: BrowserWindow | undefined

const open = (page: string) => openTab(browser, `${site.address}/${page}`)
const dialog = `document.querySelector('dialog[open]')`

async function openSecondWindow(): Promise<BrowserWindow> {
  browser.press('ctrl+shift+n')
  return browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.activeElement.id === 'tab-editor-input' && document.hasFocus()`,
  )
}

async function closeSecondWindow(): Promise<void> {
  await other?.evaluate(`corvellaWindow.endpoint.send('close')`)
  other = undefined
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
}

before(async () => {
  site = await openSite(pages)
  browser = await startOnPage(`${site.address}/home`, {
    environment: { PATH: `${desktop}:${process.env.PATH}` },
  })
})

after(async () => {
  await browser?.close()
  site.close()
  close()
  rmSync(desktop, { recursive: true })
})

afterEach(closeSecondWindow)

/** Every test starts with one window and its first page. */
beforeEach(() => closeOtherTabs(browser))

test('a tab moves to a new window with its place in the page, its text and its history', async () => {
  await open('first')
  await showsTabs(browser, 'home', '[first]')
  await (await browser.findPage('/first')).click('#next')
  await showsTabs(browser, 'home', '[long]')
  const page = await browser.findPage('/long')
  await page.click('#field')
  browser.type('kept')
  await page.click('#letter')
  browser.press('End')
  browser.type(', Ann')
  const isWritten = `field.value === 'kept' && letter.textContent === 'Dear, Ann'`
  await page.until(isWritten)
  await page.evaluate('scrollTo(0, 1234); globalThis.isOld = true')

  await moveToNewWindow(browser)
  // The next load may have other fields.
  await browser.until(`${dialog}?.innerText.includes('Leave this page?')`)
  browser.press('Return')
  await showsTabs(browser, '[home]')
  other = await browser.findWindow(`document.querySelector('.tab-item .title')?.textContent === 'long'`)
  // The page that is left behind has the same address until it ends.
  const isAsLeft = `!globalThis.isOld && scrollY === 1234 && ${isWritten}`
  await keepTrying(isAsLeft, async () => (await browser.findPage('/long')).evaluate(isAsLeft))
  await other.click('#back-button')
  await showsTabs(other, '[first]')

  const second = other
  await moveToNewWindow(second)
  await showsTabs(second, '[New Tab]')
  other = await browser.findWindow(`document.querySelector('.tab-item .title')?.textContent === 'first'`)
  await second.evaluate(`corvellaWindow.endpoint.send('close')`)
})

test('a tab asks before it moves away from a text that another load could not have', async () => {
  const page = await browser.findPage('/home')
  await page.evaluate(`document.body.append(document.createElement('textarea')); 0`)
  await writeText(browser, page, 'Dear Ann')
  await moveToNewWindow(browser)
  await browser.until(`${dialog}?.innerText.includes('Leave this page?')`)
  browser.press('Escape')
  await browser.until(`!${dialog}`)
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), 'Dear Ann')
  // The next step of a form may take the place of the one before.
  await page.evaluate(`document.querySelector('textarea').remove()`)
  await moveToNewWindow(browser)
  await browser.until(`${dialog}?.innerText.includes('Leave this page?')`)
  browser.press('Escape')
  await browser.until(`!${dialog}`)
  assert.equal(await browser.countWindows(), 1)
  await page.evaluate(`fetch('sent', { method: 'POST' }).then(() => 0)`)
})

test('a tab does not ask about a text that the user has given up', async () => {
  await open('first')
  await showsTabs(browser, 'home', '[first]')
  const page = await browser.findPage('/first')
  await page.evaluate(`document.body.innerHTML = '<form><textarea></textarea><button type="button">Cancel</button></form>'
    document.querySelector('button').onclick = () => document.querySelector('form').remove(); 0`)
  await writeText(browser, page, 'Dear Ann')
  await page.click('button')
  await page.until(`!document.querySelector('form')`)
  await moveToNewWindow(browser)
  other = await browser.findWindow(`document.querySelector('.tab-item .title')?.textContent === 'first'`)
  await showsTabs(browser, '[home]')
})

test('a tab, its window and the program close only once the user gives up the unsaved work there', async () => {
  await open('asks')
  const page = await browser.findPage('/asks')
  await page.click('#field')
  await page.evaluate(`void (location = 'http://127.0.0.1:${port}/never')`)
  await keepTrying('the next page is on its way', () => isWaiting)
  browser.press('Escape')
  await page.until(`document.hasFocus()`)
  browser.type('drawn')
  await page.until(`field.value === 'drawn'`)
  await page.evaluate(`addEventListener('beforeunload', event => confirm('Sure?') || event.preventDefault())`)
  await open('first')
  other = await openSecondWindow()
  // Its own pages have nothing to lose.
  browser.press('ctrl+shift+w')
  other = undefined
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)

  const isAsked = async (question: string) => {
    await browser.until(
      `${dialog}?.innerText.includes('${question}') && ${dialog}.contains(document.activeElement)`,
    )
    assert.match(await browser.evaluate(`${dialog}.innerText`), /Changes on "asks" may not be saved/)
  }
  const stays = async (question: string) => {
    await isAsked(question)
    browser.press('Escape')
    await browser.until(`!${dialog}`)
  }
  await browser.click('#close-button')
  await stays('Close this window?')
  browser.press('ctrl+q')
  await stays('Quit Corvella?')
  await showsTabs(browser, 'home', 'asks', '[first]')

  browser.press('ctrl+2')
  await showsTabs(browser, 'home', '[asks]', 'first')
  await page.evaluate('void setTimeout(() => { for (const end = Date.now() + 1500; Date.now() < end; ); })')
  browser.press('ctrl+w')
  await stays('Close this tab?')
  await showsTabs(browser, 'home', '[asks]', 'first')
  assert.equal(await page.evaluate('field.value'), 'drawn')
  xdotool('key', 'ctrl+w', 'ctrl+shift+w')
  await stays('Close this window?')
  await page.until('document.hasFocus()')

  browser.press('ctrl+3')
  await showsTabs(browser, 'home', 'asks', '[first]')
  await browser.click('.tab-item:nth-child(2)', 2)
  await isAsked('Close this tab?')
  // They see what they are asked about, and then go on where they were.
  await showsTabs(browser, 'home', '[asks]', 'first')
  // Who goes on typing does not answer by that.
  browser.type('on and on')
  browser.press('Return')
  await isAsked('Close this tab?')
  await browser.click('dialog[open] .primary')
  await showsTabs(browser, 'home', '[first]')
})

test('tabs with unsaved work that are closed at once are each asked about, and stay where they stood', async () => {
  for (const name of ['one', 'two', 'three']) {
    await open(name)
    const page = await browser.findPage(`/${name}`)
    await page.click('#field')
    await page.evaluate(SAYS_LATE)
  }
  async function closeAll(unwanted?: string): Promise<void> {
    await (await browser.findPage('/three')).until('document.hasFocus()')
    for (const left of [3, 2, 1]) {
      browser.press('ctrl+w')
      await browser.until(`document.querySelectorAll('.tab-item').length === ${left}`)
    }
    const asked = new Set<string | undefined>()
    while (asked.size < 3) {
      await browser.until(`${dialog} !== null`)
      const name = /"(\w+)"/.exec(await browser.evaluate(`${dialog}.innerText`))?.[1]
      asked.add(name)
      await browser.click(name === unwanted ? 'dialog[open] .primary' : 'dialog[open] button:not(.primary)')
      await browser.until(`!${dialog}?.innerText.includes('"${name}"')`)
    }
  }
  const order = async () => (await tabTitles(browser)).map(title => title.replace(/[[\]]/g, ''))
  await closeAll()
  await becomes(order, ['home', 'one', 'two', 'three'])
  browser.press('ctrl+4')
  await closeAll('two')
  await becomes(order, ['home', 'one', 'three'])
  for (const name of ['one', 'three']) {
    await (await browser.findPage(`/${name}`)).evaluate('void (onbeforeunload = null)')
  }
})

test('a private tab ends with its window', async () => {
  other = await openSecondWindow()
  browser.press('ctrl+shift+p')
  browser.type(`${site.address}/links`)
  browser.press('Return')
  await showsTabs(other, '[links]')
  await closeSecondWindow()
  await browser.click('#switch-task-button')
  const listed = `document.getElementById('task-area').textContent`
  await browser.until(`${listed}.includes('home') && !${listed}.includes('links')`)
  browser.press('Escape')
})

test('what is typed while a new window opens stands in its address bar', async () => {
  const page = await browser.findPage('/home')
  await page.click('#field')
  xdotool('key', 'ctrl+shift+n', 'type', '--delay', '20', 'typed at once')
  other = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.activeElement.value === 'typed at once'`,
  )
  assert.equal(await page.evaluate('field.value'), '')
})

test('an address that is pasted over all else while a new window opens stands in its address bar', async () => {
  const page = await browser.findPage('/home')
  await page.click('#field')
  const address = `${site.address}/links`
  await browser.evaluate(`navigator.clipboard.writeText('${address}')`)
  xdotool('key', '--delay', '20', 'ctrl+shift+n', 'x', 'ctrl+a', 'ctrl+v')
  other = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.activeElement.value === '${address}'`,
  )
  assert.equal(await page.evaluate('field.value'), '')
})

test('a shortcut that is pressed while a new window opens is for that window', async () => {
  xdotool('key', 'ctrl+shift+n', 'ctrl+t')
  other = await browser.findWindow(`document.querySelectorAll('.tab-item').length === 2`)
  await showsTabs(browser, '[home]')
})

test('the page before has the keyboard again after a new window that was closed while it opened', async () => {
  await open('asks')
  const page = await browser.findPage('/asks')
  await page.click('#field')
  await page.evaluate(`onblur = () => { globalThis.isLeft = true }`)
  for (const written of ['on', 'onon', 'ononon']) {
    await page.evaluate('globalThis.isLeft = false')
    xdotool('key', 'ctrl+shift+n', 'ctrl+shift+w')
    // It can be back before anybody could see that it was gone.
    await page.until('isLeft && document.hasFocus()')
    browser.type('on')
    await page.until(`field.value === '${written}'`)
    await keepTrying('one window', async () => (await browser.countWindows()) === 1)
  }
})

test('the window of a page that ends in the name of the browser does not say it twice', async () => {
  await openTab(browser, 'zuli://settings')
  await browser.until(`document.title.endsWith('Preferences | Corvella')`)
})

test('a middle click opens a link in the background', async () => {
  await open('links')
  await showsTabs(browser, 'home', '[links]')
  await (await browser.findPage('/links')).click('#link', 2)
  await showsTabs(browser, 'home', '[links]', 'linked')
})

test('a tab that a page opens by itself stays behind while the user types an address', async () => {
  await open('links')
  await showsTabs(browser, 'home', '[links]')
  const page = await browser.findPage('/links')
  await editAddress(browser)
  browser.type('typed ')
  await page.evaluate(`void open('linked')`)
  await showsTabs(browser, 'home', '[links]', 'linked')
  browser.type('on')
  await browser.until(`document.activeElement.value === 'typed on'`)
  browser.press('Escape', 'Escape')
})

test('a pop-up to log in reports to its opener and closes itself', async () => {
  await open('login')
  await showsTabs(browser, 'home', '[login]')
  await (await browser.findPage('/login')).click('#open')
  await showsTabs(browser, 'home', 'login', '[provider]')
  await (await browser.findPage('/provider')).click('#allow')
  await showsTabs(browser, 'home', '[logged in]')
})

test('a page behind a login asks for it, and shows its own answer after Cancel', async () => {
  const asks = `document.activeElement?.id === 'username'`
  await openTab(browser, `127.0.0.1:${port}/`)
  await browser.until(asks)
  browser.type('ann')
  browser.press('Tab')
  browser.type('secret')
  browser.press('Return')
  await showsTabs(browser, 'home', '[Welcome]')

  await openTab(browser, `localhost:${port}/`)
  await browser.until(asks)
  browser.press('Escape')
  await showsTabs(browser, 'home', 'Welcome', '[Members only]')
})

test('a mail address asks before it opens another program, and other windows work on', async () => {
  await open('mail')
  await showsTabs(browser, 'home', '[mail]')
  const page = await browser.findPage('/mail')
  other = await openSecondWindow()
  await page.evaluate('mail.click()')
  await browser.until(`${dialog}?.innerText.startsWith('Open in "PostCo"?')`)
  browser.type(`${site.address}/asks`)
  browser.press('Return')
  await showsTabs(other, '[asks]')
  await closeSecondWindow()
  await browser.click('dialog[open] .primary')
  await browser.until(`!${dialog}`)
  assert.equal(await page.evaluate('location.pathname'), '/mail')
  await keepTrying('the mail program', async () => readFileSync(opened, 'utf8') === 'mailto:ann@example.com|')
})

test('what a page asks belongs to its tab and blocks no other', async () => {
  await open('asks')
  await showsTabs(browser, 'home', '[asks]')
  const page = await browser.findPage('/asks')
  browser.press('ctrl+1')
  await showsTabs(browser, '[home]', 'asks')
  await page.evaluate(`setTimeout(() => { document.title = prompt('Name?', 'Ann') + confirm('Sure?') }); 0`)
  await browser.until(`${dialog} && !${dialog}.checkVisibility()`)
  const home = await browser.findPage('/home')
  await home.click('#field')
  browser.type('free')
  await home.until(`field.value === 'free'`)

  for (const key of ['ctrl+2', 'ctrl+1', 'ctrl+2']) {
    browser.press(key)
    await browser.until(`${dialog}?.contains(document.activeElement) === ${key === 'ctrl+2'}`)
  }
  browser.type('Bob')
  browser.press('Return')
  await browser.until(`${dialog}?.innerText.includes('Sure?') && ${dialog}.contains(document.activeElement)`)
  browser.press('Escape')
  await showsTabs(browser, 'home', '[Bobfalse]')

  await page.click('#field')
  browser.type('unsaved')
  await page.evaluate(`addEventListener('beforeunload', event => event.preventDefault())`)
  for (const [key, title] of [
    ['Escape', 'Bobfalse'],
    ['Return', 'home'],
  ]) {
    await page.click('#leave')
    await browser.until(
      `${dialog}?.innerText.includes('Leave this page?') && ${dialog}.contains(document.activeElement)`,
    )
    browser.press(key!)
    await browser.until(`!${dialog}`)
    await showsTabs(browser, 'home', `[${title}]`)
  }
})

test('what a page asks while it loads waits for the answer', async () => {
  await open('asks')
  const page = await browser.findPage('/asks')
  await page.evaluate(`setTimeout(() => { location = 'greets' }); 0`)
  // The window learns of the new page after its question.
  await browser.until(`document.getElementById('omnibox-path').textContent === '/greets'`)
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  browser.press('Return')
  await showsTabs(browser, 'home', '[true]')
  browser.press('ctrl+w')
  await showsTabs(browser, '[home]')
})

test('a new window that asks something at once shows its title and its address', async () => {
  await open('welcomes')
  await (await browser.findPage('/welcomes')).click('#open')
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  await showsTabs(browser, 'home', 'welcomes', '[greets]')
  await browser.until(`document.getElementById('omnibox-path').textContent === '/greets'`)
  browser.press('Return')
  await showsTabs(browser, 'home', 'welcomes', '[true]')
})

test('a question ends with the document that asked it, and its page can ask again', async () => {
  const asksAgain = async (name: string, ...before: string[]) => {
    await browser.until(`!${dialog}`)
    await (await browser.findPage(name)).click('#delete')
    await browser.until(`${dialog}?.contains(document.activeElement)`)
    browser.press('Return')
    await showsTabs(browser, ...before, '[true]')
    browser.press('ctrl+w')
    await showsTabs(browser, ...before.with(-1, `[${before.at(-1)}]`))
  }
  await open('framed')
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  const page = await browser.findPage('/framed')
  await page.evaluate(`setTimeout(() => { document.title = confirm('Both?') }); 0`)
  await browser.until(`${dialog}?.innerText.includes('Both?') && ${dialog}.contains(document.activeElement)`)
  browser.press('Return')
  await showsTabs(browser, 'home', '[true]')
  await browser.until(`!${dialog}`)

  browser.press('F5')
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  await page.evaluate(`document.querySelector('iframe').remove()`)
  await asksAgain('/framed', 'home')

  await open('asksInNext')
  await (await browser.findPage('/asksInNext')).click('#open')
  await showsTabs(browser, 'home', 'asksInNext', '[deletes]')
  await asksAgain('/deletes', 'home', 'asksInNext')
})

test('frames load after one has gone with its question', async () => {
  const script = `new Promise(done => {
    const frame = document.createElement('iframe')
    Object.assign(frame, { src: '${site.address.replace('127.0.0.1', 'localhost')}/linked', onload: () => done(true) })
    document.body.append(frame)
  })`
  for (const [expression, shown] of [
    [`document.querySelector('iframe').remove()`, '/framed'],
    [`location = 'linked'`, '/linked'],
  ] as const) {
    await open('framed')
    await browser.until(`${dialog}?.contains(document.activeElement)`)
    const page = await browser.findPage('/framed', `document.querySelector('iframe')`)
    await page.command('Runtime.evaluate', { expression, userGesture: true })
    await browser.until(`!${dialog}`)
    assert.equal(await (await browser.findPage(shown, 'document.body !== null')).evaluate(script), true)
    assert.equal(await browser.evaluate(`Boolean(${dialog})`), false)
    browser.press('ctrl+w')
    await showsTabs(browser, '[home]')
  }
})

test('a page can be loaded anew and left while it asks something', async () => {
  await open('asks')
  await showsTabs(browser, 'home', '[asks]')
  for (const leave of [() => browser.press('F5'), () => typeAddress(browser, `${site.address}/linked`)]) {
    const page = await browser.findPage('/asks', '!globalThis.isOld')
    await page.evaluate(`isOld = true; setTimeout(() => alert('Wait')); 0`)
    await browser.until(`${dialog}?.contains(document.activeElement)`)
    await leave()
    await browser.until(`!${dialog}`)
  }
  await showsTabs(browser, 'home', '[linked]')
})

test('a page that was left for another part of it asks again', async () => {
  await open('deletes')
  await showsTabs(browser, 'home', '[deletes]')
  const page = await browser.findPage('/deletes')
  await page.click('#delete')
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  await typeAddress(browser, `${site.address}/deletes#part`)
  await showsTabs(browser, 'home', '[false]')
  await page.click('#delete')
  await browser.until(`${dialog}?.contains(document.activeElement)`)
  browser.press('Return')
  await showsTabs(browser, 'home', '[true]')
})

test('a page that asks without end can be left and closed', async () => {
  const otherSite = site.address.replace('127.0.0.1', 'localhost')
  const goTo = async (page: string) => {
    await typeAddress(browser, `${site.address}/${page}`)
    await browser.until(`${dialog}?.contains(document.activeElement)`)
  }
  await open('first')
  for (const [page, next] of [
    ['insists', `${otherSite}/first`],
    ['nags', `${site.address}/linked`],
    ['frames', `${site.address}/first`],
  ] as const) {
    await goTo(page)
    await typeAddress(browser, next)
    await showsTabs(browser, 'home', `[${next.split('/').at(-1)}]`)
    await browser.until(`!${dialog}`)
  }

  for (const page of ['nags', 'clings']) {
    await typeAddress(browser, `${site.address}/${page}`)
    await showsTabs(browser, 'home', `[${page}]`)
    await browser.evaluate(`globalThis.left = [...document.querySelectorAll('controlledframe')].find(
      page => page.style.visibility !== 'hidden'); 0`)
    browser.press('ctrl+w')
    await browser.until('!left.isConnected')
    await open('first')
    assert.ok(await browser.evaluate(`'left' in globalThis`), 'the window is still the same')
  }
})

test('a window that takes the task of another stays in front', async () => {
  other = await openSecondWindow()
  const home = await browser.evaluate(`document.querySelector('.tab-item').dataset.tab`)
  // A page in which something is written would ask.
  await (await browser.findPage('/home')).evaluate(`field.value = ''`)
  await other.click('#switch-task-button')
  await other.until(`document.querySelector('.task-container')`)
  const front = xdotool('getactivewindow')
  // Some window managers would follow, others would not.
  await browser.evaluate(`{
    const { focus } = window
    window.focus = () => { globalThis.hasAskedForFront = true; focus() }
  }`)
  await other.click(`.task-tab-item[data-tab="${home}"]`)
  await showsTabs(other, '[home]')
  await browser.until(`document.body.classList.contains('task-overlay-is-shown')`)
  await other.until(`document.activeElement.src?.endsWith('/home')`)
  assert.equal(xdotool('getactivewindow'), front)
  assert.equal(await browser.evaluate('globalThis.hasAskedForFront'), undefined)
  await browser.launchAgain(`${site.address}/linked`)
  await showsTabs(other, 'home', '[linked]')
  await closeSecondWindow()
  await browser.click(`.task-tab-item[data-tab="${home}"]`)
  await showsTabs(browser, '[home]', 'linked')
})

test('windows that change tabs at the same time end with the same tasks', async () => {
  other = await openSecondWindow()
  const changeTabs = `(async () => {
    for (let count = 0; count < 12; count++) {
      document.getElementById('add-tab-button').click()
      if (count % 3 === 0) document.querySelector('.tab-item:not(.active) .tab-close-button').click()
      await new Promise(resolve => setTimeout(resolve, 20 * Math.random()))
    }
  })()`
  await Promise.all([browser.evaluate(changeTabs), other.evaluate(changeTabs)])
  // A window has heard of all changes that were made before its question to the main process.
  for (const window of [browser, other, browser])
    await window.evaluate(`corvellaWindow.endpoint.invoke('skills:isRecording')`)
  const listTasks = async (window: BrowserWindow): Promise<string[][]> => {
    await window.click('#switch-task-button')
    await window.until(`document.querySelector('.task-container')`)
    return window.evaluate(`[...document.querySelectorAll('.task-container')].map(task =>
      [...task.querySelectorAll('.task-tab-item')].map(item => item.getAttribute('data-tab')))`)
  }
  const tasks = await listTasks(other)
  assert.ok(tasks.flat().length >= 16)

  // A tab that is closed in one window's list leaves the other window's strip.
  const closed = await other.evaluate<string>(`(() => {
    const item = document.querySelector('.task-container .task-tab-item:last-child')
    item.querySelector('button').click()
    return item.dataset.tab
  })()`)
  await browser.until(`!document.querySelector('.tab-item[data-tab="${closed}"]')`)
  await closeSecondWindow()
  const left = tasks.map(tabs => tabs.filter(tab => tab !== closed))
  assert.deepEqual(
    (await listTasks(browser)).map(tabs => tabs.sort()).sort(),
    left.map(tabs => tabs.sort()).sort(),
  )
  browser.press('Escape')
})
