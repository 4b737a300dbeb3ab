import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { after, test } from 'node:test'
import type { TabPage } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { xdotool } from '../support/pointer.ts'
import { openSite, openSlowSite, type Site } from '../support/site.ts'
import { IS_EDITING, showsTabs, typeAddress } from '../support/tabs.ts'
import { keepTrying } from '../support/wait.ts'
import { address, browser, open, shownAddress, testInBrowser } from './inBrowser.ts'

const FIELD = '<input id="field">'
const REMOVES_BOX = `<script>onmessage = () => document.querySelector('iframe').remove()</script>`
const SHOWS_TEXT = `<script>
  onmessage = ({ data }) => { document.title = data }
  onkeypress = ({ key }) => { document.title = 'page ' + key }
</script>`
const LEAVES = `<script>onkeydown = ({ key }) => { if (key === 'Escape') parent.focus() }</script>`
const TELLS_DRAG = `<script>
  const tell = name => ({ target, clientY }) => top.postMessage({ [name]: target.localName + ' ' + Math.sign(clientY) }, '*')
  onmousemove = event => event.buttons && tell('over')(event)
  onmouseup = tell('end')
</script>`
const HEARS_DRAG = '<script>drag = {}; onmessage = ({ data }) => Object.assign(drag, data)</script>'
/** Saves itself, and what its server has comes after the page. */
const sharedNote = (title: string, draft: string) =>
  `<input id="title" value="${title}"><input id="draft" oninput="isSaved = true"><input id="note">
    <script>isSaved = false; if ('${draft}') setTimeout(() => { draft.value = '${draft}' }, 700)</script>`
const todoList = (...todos: string[]) =>
  `<input id="filter" oninput="isFiltered = true"><script>isFiltered = false</script>
    ${todos.map(todo => `<p><input type="checkbox">${todo}</p>`).join('')}`
/** Begins with Ann. */
const CHATS = `<input id="search"><button onclick="show('Bob')">Bob</button>
  <h1></h1><p></p>
  <script>
    function show(name) {
      document.querySelector('h1').textContent = name
      document.querySelector('p').innerHTML = '<textarea id="note"></textarea>'
    }
    addEventListener('DOMContentLoaded', () => show('Ann'))
  </script>`
const pages = {
  one: FIELD,
  two: FIELD,
  three: FIELD,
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
  film: `<button onclick="document.body.requestFullscreen()">Watch</button>
    <button id="end" style="position: fixed; top: 0; right: 40%" onclick="document.exitFullscreen()">End</button>`,
  late: '<script>addEventListener("hashchange", () => { document.title = "renamed" })</script>',
  jar: FIELD,
  draft: `${FIELD}<select onchange="location = 'two'"><option>A<option>B</select>`,
  shared: sharedNote('plan', ''),
  todos: todoList('Pay rent', 'Call Mum'),
  chats: CHATS,
  long: `<pre>${'words\n'.repeat(1000)}<b>here</b>${'\nwords'.repeat(1000)}</pre>
    ${HEARS_DRAG}${TELLS_DRAG}`,
  board: `<p>card</p><iframe src="OTHER/basket" style="position: fixed; top: 100px; left: 0; width: 100%"></iframe>
    ${HEARS_DRAG}${TELLS_DRAG}`,
  basket: `<section style="height: 100vh"></section>${TELLS_DRAG}`,
}

let site: Site
testInBrowser(async () => {
  site = await openSite(pages)
  return site
})
after(() => site.close())

async function reopen(name: string): Promise<TabPage> {
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  browser.press('ctrl+shift+t')
  await showsTabs(browser, 'one', `[${name}]`)
  return browser.findPage(`/${name}`)
}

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

test('a page keeps what was typed when another site has taken its place, and when its tab is reopened', async () => {
  const keepsText = async () => {
    const page = await browser.findPage('/draft')
    await page.until(`field.value === 'words' && document.hasFocus()`)
  }
  await open('draft')
  await (await browser.findPage('/draft')).click('#field')
  browser.type('words')
  await keepsText()
  await typeAddress(browser, `${site.address.replace('127.0.0.1', 'localhost')}/two`)
  await showsTabs(browser, 'one', '[two]')
  browser.press('alt+Left')
  await keepsText()
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  browser.press('ctrl+shift+t')
  await keepsText()
})

test('a reopened tab gets no old text where its site has a newer one', async () => {
  await open('shared')
  const before = await browser.findPage('/shared')
  for (const field of ['title', 'draft', 'note']) {
    await before.click(`#${field}`)
    browser.type(' mine')
    await before.until(`${field}.value.endsWith(' mine')`)
  }
  pages.shared = sharedNote('newer', 'newer')
  const page = await reopen('shared')
  await page.until(`note.value === ' mine' && draft.value === 'newer'`)
  assert.deepEqual(await page.evaluate('[title.value, isSaved]'), ['newer', false])
})

test('in a reopened tab each tick is on its own row, and no click changes the list below it', async () => {
  await open('todos')
  const before = await browser.findPage('/todos')
  await before.click('[type=checkbox]')
  await before.click('#filter')
  browser.type('a')
  await before.until(`filter.value === 'a'`)
  pages.todos = todoList('Call Mum', 'Pay rent')
  const page = await reopen('todos')
  await page.until(`filter.value === 'a' && document.querySelector(':checked')`)
  await page.click('p')
  const ticked = `[...document.querySelectorAll('p')].filter(row => row.firstChild.checked).map(row => row.textContent)`
  assert.deepEqual(await page.evaluate(`[${ticked}, isFiltered]`), [['Pay rent'], false])
})

test('what was written to one person does not come to another in a reopened tab', async () => {
  await open('chats')
  const before = await browser.findPage('/chats')
  await before.click('button')
  for (const field of ['note', 'search']) {
    await before.click(`#${field}`)
    browser.type('Bob')
    await before.until(`${field}.value === 'Bob'`)
  }
  const page = await reopen('chats')
  await page.until(`search.value === 'Bob'`)
  assert.equal(await page.evaluate('note.value'), '')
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

test('a click right after the key for another tab leaves the keyboard with the page that comes', async () => {
  await open('two')
  const [one, two] = [await browser.findPage('/one'), await browser.findPage('/two')]
  for (const pause of [0.02, 0.03, 0.04, 0.05]) {
    browser.press('ctrl+2')
    await showsTabs(browser, 'one', '[two]')
    await two.click('#field')
    await one.evaluate(`field.focus(); field.value = ''`)
    // The engine still hands the press to the page that goes, or to the window.
    xdotool('key', 'ctrl+1', 'sleep', pause, 'click', 1, 'sleep', 0.3, 'type', 'typed')
    await one.until(`field.value === 'typed'`)
  }
})

test('a busy page has the keyboard when a click in it came after the key for the find bar, and not before', async () => {
  const page = await browser.findPage('/one')
  await page.click('#field')
  const press = ['click', 1]
  const find = ['key', 'ctrl+f']
  const isFinding = `!document.getElementById('findinpage-bar').hidden`
  for (const [inputs, hasPage] of [
    [[...find, 'sleep', 0.1, ...press], true],
    [[...press, 'sleep', 0.1, ...find], false],
  ] as const) {
    await page.evaluate('setTimeout(() => { for (const end = Date.now() + 500; Date.now() < end; ); }); 0')
    xdotool(...inputs)
    await browser.until(`${isFinding} && corvellaWindow.isPage(document.activeElement) === ${hasPage}`)
    await page.click('#field')
    browser.press('Escape')
    await browser.until(`!(${isFinding})`)
  }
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

test('the keys of the browser work until the first words of a page have come, which then has the keyboard', async () => {
  const slow = await openSlowSite(true)
  try {
    await open('leads')
    const page = await browser.findPage('/leads', `document.getElementById('link')`)
    await page.evaluate(`link.target = ''; link.href = 'http://${slow.address}/'`)
    await page.click('#link')
    await browser.until(`document.hasFocus() && document.activeElement === document.body`)
    browser.press('ctrl+f')
    await browser.until(`document.activeElement?.closest('#findinpage-bar')`)
    browser.press('Escape')
    slow.answer()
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
    await page.until(`document.activeElement.matches('iframe')`)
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

test('a drag goes on past the edge of the page, and ends there', async () => {
  await open('long')
  const page = await browser.findPage('/long')
  await page.evaluate(`document.querySelector('b').scrollIntoView({ block: 'center' })`)
  await page.hover('b')
  const [bottom, start] = await page.evaluate<[number, number]>(
    `[Math.round(document.querySelector('b').getBoundingClientRect().bottom), scrollY]`,
  )
  xdotool('mousedown', 1)
  try {
    xdotool('mousemove_relative', '--', 0, -30)
    await page.until(`drag.over === 'pre 1'`)
    xdotool('mousemove_relative', '--', 0, 10 - bottom)
    await page.until(
      `drag.over === 'html -1' && scrollY < ${start - 100} && String(getSelection()).length > 100`,
    )
  } finally {
    xdotool('mouseup', 1)
  }
  await page.until(`drag.end === 'html -1'`)
  const scrolled = await page.evaluate(`new Promise(resolve => {
    const before = scrollY
    const wait = frames => frames ? requestAnimationFrame(() => wait(frames - 1)) : resolve(scrollY - before)
    wait(10)
  })`)
  assert.equal(scrolled, 0)
})

test('a frame of another site gets what is dragged into it', async () => {
  await open('board')
  const page = await browser.findPage('/board')
  await page.hover('p')
  xdotool('mousedown', 1)
  try {
    xdotool('mousemove_relative', 9, 0)
    await page.until(`drag.over === 'p 1'`)
    xdotool('mousemove_relative', 0, 120)
    await keepTrying('the frame feels the drag', () => {
      xdotool('mousemove_relative', 1, 0)
      return page.evaluate(`drag.over === 'section 1'`)
    })
  } finally {
    xdotool('mouseup', 1)
  }
  await page.until(`drag.end === 'section 1'`)
})

test("what a key opens ends the page's full screen, and gets the letters", async () => {
  await open('film')
  await showsTabs(browser, 'one', '[film]')
  const page = await browser.findPage('/film')
  // The strip for the tabs lies beneath it.
  await page.click('button')
  await page.until('document.fullscreenElement')
  await page.click('#end')
  await page.until('!document.fullscreenElement')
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

test('the menu of a page in full screen lies above it', async () => {
  await open('film')
  const page = await browser.findPage('/film')
  await page.click('button')
  await page.until('document.fullscreenElement')
  await page.click('button', 3)
  await choose(browser, 'Go Forward')
  await browser.until(`!document.querySelector('.menu')`)
  assert.equal(await page.evaluate('document.fullscreenElement?.localName'), 'body')
  await page.click('#end')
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
