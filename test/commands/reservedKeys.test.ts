import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { createServer } from 'node:http'
import { after, before, test } from 'node:test'
import { type Browser, keepTrying, type TabPage, xdotool } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { IS_EDITING, openTab, showsTabs, startOnPage } from '../support/tabs.ts'

const FILLING = 'style="position: fixed; inset: 0; width: 100%; height: 100%"'
const pages: Record<string, string> = {
  plain: `<p ${FILLING}>text</p>`,
  sandboxed: `<p ${FILLING}>text</p>`,
  framed: `<iframe sandbox src="plain" ${FILLING}></iframe>`,
  list: '<select><option>one<option>two</select>',
  hung: `<p ${FILLING} onclick="fetch('hangs'); setTimeout(() => { for (;;); })">text</p>`,
  leaving: `<p ${FILLING} onclick="location = 'wordless'">text</p>`,
  // Still busy as the next page is there to take its place.
  departing: `<p ${FILLING} onclick="location = 'plain'; setTimeout(() => { for (const end = Date.now() + 700; Date.now() < end; ); }, 50)">text</p>`,
  greedy: `<p ${FILLING}>text</p><script>addEventListener('keydown', event => { event.stopImmediatePropagation(); globalThis.last = event.key }, true)</script>`,
  editor: `<textarea ${FILLING} onkeydown="if (event.ctrlKey && 'fkr'.includes(event.key)) { event.preventDefault(); value += event.key.toUpperCase() }"></textarea>`,
  // Holds up all that follows the Control key until the server lets it go. Requests for one address wait for each other,
  // also for that of a tab that has just been closed.
  busy: `<textarea ${FILLING}></textarea><script>
    onkeydown = ({ key }) => { if (key === 'Control') { const wait = new XMLHttpRequest(); wait.open('GET', 'held?' + performance.timeOrigin, false); wait.send() } }
  </script>`,
}

const asked: string[] = []
let holds = false
let letGo = () => {}
const server = createServer(({ url = '' }, response) => {
  const name = url.slice(1).split('?')[0]!
  asked.push(name)
  if (name === 'loading') return
  if (name === 'wordless') {
    response.setHeader('Content-Type', 'text/html')
    response.flushHeaders()
    return
  }
  if (name === 'held' && holds) {
    letGo = () => response.end()
    return
  }
  response.setHeader('Content-Type', 'text/html')
  response.setHeader('Cache-Control', 'no-store')
  if (name === 'sandboxed') response.setHeader('Content-Security-Policy', 'sandbox')
  response.end(`<!doctype html><title>${name}</title>${pages[name] ?? ''}`)
})
const { port, close } = await listen(server)

let browser: Browser

const timesAsked = (name: string) => asked.filter(each => each === name).length
const wasAsked = (name: string, times = 1) =>
  keepTrying(`a request for ${name}`, async () => timesAsked(name) >= times)
const hasTabs = (count: number) => browser.until(`document.querySelectorAll('.tab-item').length === ${count}`)
const fieldHolds = (selector: string, text: string) =>
  browser.until(`document.activeElement.matches('${selector}') && document.activeElement.value === '${text}'`)

/** On another site than the first tab, so that a page that hangs has a process to itself. */
async function open(name: string): Promise<TabPage> {
  await openTab(browser, `http://localhost:${port}/${name}`)
  await showsTabs(browser, 'home', `[${name}]`)
  const page = await browser.findPage(`/${name}`)
  await page.until(`document.readyState === 'complete'`)
  await page.click('p, iframe, select, textarea')
  await browser.until('!document.hasFocus()')
  return page
}

/** Presses keys in a busy page, until it holds them up. */
async function pressWhileBusy(...keys: string[]): Promise<void> {
  asked.length = 0
  holds = true
  xdotool('key', '--delay', '0', ...keys)
  await wasAsked('held')
}

const keepWindowBusy = (milliseconds: number) =>
  browser.evaluate(
    `setTimeout(() => { for (const end = Date.now() + ${milliseconds}; Date.now() < end; ); })`,
  )

/** Each of two Control keys has held up the busy page. */
async function letGoOfBoth(): Promise<void> {
  letGo()
  await wasAsked('held', 2)
  letGo()
}

async function closeTab(): Promise<void> {
  // The next page of the site would wait for one that is held up by this key.
  holds = false
  browser.press('ctrl+w')
  await showsTabs(browser, '[home]')
  assert.equal(await browser.countWindows(), 1)
}

before(async () => {
  // With keys for accents.
  execFileSync('setxkbmap', ['us', '-variant', 'intl'])
  browser = await startOnPage(`http://127.0.0.1:${port}/home`, {
    settings: {
      keyMap: { switchToPreviousTab: 'option+j' },
      passwordManager: { name: 'none' },
      agentEngine: 'api',
    },
  })
})

after(async () => {
  await browser?.close()
  execFileSync('setxkbmap', ['us'])
  close()
})

async function openHung(): Promise<TabPage> {
  asked.length = 0
  const page = await open('hung')
  await wasAsked('hangs')
  return page
}

const places: Record<string, () => Promise<unknown>> = {
  'an ordinary page': () => open('plain'),
  'a sandboxed page': () => open('sandboxed'),
  'a sandboxed frame': () => open('framed'),
  'an open list': async () => (await open('list')).until(`document.querySelector('select:open')`),
  async 'a tab that waits for its server'() {
    asked.length = 0
    await openTab(browser, `http://localhost:${port}/loading?${Date.now()}`)
    await wasAsked('loading')
  },
  'a page that hangs': openHung,
}

for (const [place, goThere] of Object.entries(places)) {
  test(`the reserved keys act once in ${place}`, async () => {
    await goThere()
    // The engine would close the whole window.
    browser.press('ctrl+F4')
    for (const key of ['ctrl+t', 'ctrl+shift+p']) {
      browser.press(key)
      await hasTabs(3)
      await fieldHolds('#tab-editor-input', '')
      browser.press('ctrl+w')
      await hasTabs(2)
    }
    browser.press('alt+j')
    await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'home'`)
    browser.press('ctrl+Tab')
    await closeTab()
  })
}

test('a page that hangs behind another takes no keys from it when its process ends', async () => {
  const page = await openHung()
  browser.press('ctrl+Tab')
  const home = await browser.findPage('/home')
  await home.until('document.hasFocus()')
  page.crash()
  await showsTabs(browser, '[home]', 'Something went wrong.')
  assert.equal(await browser.evaluate('document.activeElement.localName'), 'controlledframe')
  browser.press('ctrl+Tab')
  await closeTab()
})

for (const name of ['sandboxed', 'framed', 'list']) {
  test(`F5 and Ctrl+R reload the tab and not the window: ${name}`, async () => {
    await browser.evaluate('isSameWindow = true')
    for (const key of ['F5', 'ctrl+r']) {
      const page = await open(name)
      if (name === 'list') await page.until(`document.querySelector('select:open')`)
      const before = timesAsked(name)
      browser.press(key)
      await wasAsked(name, before + 1)
      await closeTab()
    }
    assert.equal(await browser.evaluate('isSameWindow'), true)
  })
}

test('the other shortcuts work in a tab that waits for its server', async () => {
  await places['a tab that waits for its server']!()
  await browser.until(`!document.body.matches('.is-edit-mode')`)
  browser.press('ctrl+e')
  await fieldHolds('#tab-editor-input', '!')
  await closeTab()
})

test("a window of Chromium's that a page lets through is closed", async () => {
  const page = await open('greedy')
  browser.press('ctrl+h')
  await page.until(`globalThis.last === 'h'`)
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
  await browser.click('.tab-item.active', 2)
  await showsTabs(browser, '[home]')
})

test('an editor that takes Ctrl+F and Ctrl+K for itself gets the letters after them', async () => {
  const page = await open('editor')
  browser.press('ctrl+f')
  browser.type('x')
  browser.press('ctrl+k')
  browser.type('y')
  browser.press('ctrl+r')
  browser.type('z')
  await page.until(`document.querySelector('textarea').value === 'FxKyRz'`)
  assert.equal(await browser.evaluate(`document.getElementById('findinpage-bar').hidden`), true)
  await closeTab()
})

test('a letter that is still down as Control goes down is no shortcut, and costs none of the next ones', async () => {
  const page = await open('editor')
  xdotool('keydown', 't', 'keydown', 'ctrl', 'keyup', 't', 'keyup', 'ctrl', 'type', '--delay', '10', 'abc')
  await page.until(`document.querySelector('textarea').value === 'tabc'`)
  await closeTab()
})

test('Ctrl+Shift+U opens and closes the dock, and writes nothing into the field that has the keyboard', async () => {
  const page = await open('editor')
  browser.type('a')
  browser.press('ctrl+shift+u')
  await browser.until(`document.activeElement.id === 'corv-dev-tab-network'`)
  browser.press('ctrl+shift+u')
  await page.until('document.hasFocus()')
  browser.type('bcx')
  await page.until(`document.querySelector('textarea').value === 'abcx'`)
  await closeTab()
})

for (const [key, field, opensWith] of [
  ['ctrl+f', '#findinpage-input', ''],
  ['ctrl+l', '#tab-editor-input', ''],
  ['ctrl+k', '#tab-editor-input', ''],
  ['ctrl+e', '#tab-editor-input', '!'],
  ['ctrl+d', '.tag-input', ''],
  ['ctrl+shift+x', '#ext-install-field', ''],
] as const) {
  test(`what is typed after ${key} in a busy page reaches the field`, async () => {
    const page = await open('busy')
    await pressWhileBusy(key, 'q', 'x', 'z')
    letGo()
    await fieldHolds(field, `${opensWith}qxz`)
    assert.equal(await page.evaluate(`document.querySelector('textarea').value`), '')
    browser.press('Escape')
    await browser.until(`!document.querySelector('dialog:modal')`)
    await closeTab()
  })
}

test('a paste among the letters after ctrl+k in a busy page reaches the field in its place', async () => {
  const page = await open('busy')
  await browser.evaluate(`navigator.clipboard.writeText('pasted')`)
  await pressWhileBusy('ctrl+k', 'q', 'ctrl+v', 'z')
  await letGoOfBoth()
  await fieldHolds('#tab-editor-input', 'qpastedz')
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), '')
  browser.press('Escape')
  await closeTab()
})

for (const [place, pressEnter] of [
  ['still in a busy page', undefined],
  ['already in the field, before its address', () => browser.press('Return')],
] as const) {
  test(`a pasted address opens once by an Enter that is ${place}`, async () => {
    await open('busy')
    await browser.evaluate(`navigator.clipboard.writeText('http://localhost:${port}/plain')`)
    await pressWhileBusy('ctrl+k', 'ctrl+v', ...(pressEnter ? [] : ['Return']))
    letGo()
    await wasAsked('held', 2)
    await browser.until(IS_EDITING)
    pressEnter?.()
    letGo()
    await showsTabs(browser, 'home', '[plain]')
    assert.deepEqual([timesAsked('plain'), timesAsked('busy')], [1, 0])
    await closeTab()
  })
}

test('what is typed after ctrl+a takes the place of what a busy page still had', async () => {
  await open('busy')
  // The letters don't wait so long for it.
  await keepWindowBusy(1500)
  await pressWhileBusy('ctrl+l', 'q', 'ctrl+a')
  await browser.until(IS_EDITING)
  browser.type('xz')
  await fieldHolds('#tab-editor-input', 'xz')
  await browser.evaluate(
    `held = []; addEventListener('input', ({ target }) => held.push(target.value), true)`,
  )
  await letGoOfBoth()
  await browser.until(`held.includes('qxz')`)
  await fieldHolds('#tab-editor-input', 'xz')
  browser.press('Escape')
  await closeTab()
})

for (const key of ['ctrl+l', 'ctrl+t', 'ctrl+n']) {
  test(`what is typed after ${key} waits for a busy window, and is not lost in a page without words`, async () => {
    await open('leaving')
    await browser.findPage('/wordless')
    await keepWindowBusy(100)
    xdotool('key', '--delay', '20', key, 'q', 'x', 'z')
    await fieldHolds('#tab-editor-input', 'qxz')
    if (key === 'ctrl+t') browser.press('ctrl+w')
    if (key === 'ctrl+n') browser.press('ctrl+bracketleft')
    await hasTabs(2)
    await closeTab()
  })
}

test('what is typed after three quick ctrl+t while the window is busy stands in the last tab', async () => {
  await open('plain')
  await keepWindowBusy(250)
  xdotool('key', '--delay', '30', 'ctrl+t', 'ctrl+t', 'ctrl+t', 'q', 'x', 'z')
  await fieldHolds('#tab-editor-input', 'qxz')
  await hasTabs(5)
  for (const left of [4, 3, 2]) {
    browser.press('ctrl+w')
    await hasTabs(left)
  }
  await closeTab()
})

test('a shortcut that a page hears as the next one takes its place is not lost', async () => {
  asked.length = 0
  await open('departing')
  await wasAsked('plain')
  browser.press('ctrl+f')
  await browser.until(`document.activeElement?.closest('#findinpage-bar')`)
  browser.press('Escape')
  await closeTab()
})

const stopProgram = () => process.kill(browser.processId!, 'SIGSTOP')
const pressCtrlL = () => xdotool('key', 'ctrl+l')

for (const [when, ...steps] of [
  ['before ctrl+l', stopProgram, pressCtrlL],
  ['while it holds what is typed after ctrl+l', pressCtrlL, stopProgram],
] as const) {
  test(`the keyboard goes on when the program is stopped ${when}`, async () => {
    const page = await open('plain')
    await page.evaluate(`addEventListener('keydown', ({ key }) => { if (key === 'F9') hasHeard = true })`)
    await keepWindowBusy(2000)
    for (const step of steps) step()
    try {
      xdotool('key', 'F9')
      await page.until('globalThis.hasHeard')
    } finally {
      process.kill(browser.processId!, 'SIGCONT')
    }
    await browser.until(IS_EDITING)
    browser.press('Escape')
    await closeTab()
  })
}

test('what is typed after ctrl+shift+a reaches the field for the key that is still missing', async () => {
  await open('editor')
  xdotool('key', '--delay', '0', 'ctrl+shift+a', 'q', 'x', 'z')
  await fieldHolds('.agent-key-form input[type="password"]', 'qxz')
  browser.press('ctrl+shift+a')
  await browser.until(`document.querySelector('.agent-panel').hidden`)
  await closeTab()
})

test('an accent begun after ctrl+d in a busy page gets its letter in the field', async () => {
  const page = await open('busy')
  await pressWhileBusy('ctrl+d', 'dead_acute', 'e', 'x')
  letGo()
  await fieldHolds('.tag-input', 'éx')
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), '')
  await closeTab()
})

test('an accent begun after ctrl+d in the address bar changes no address', async () => {
  const page = await open('plain')
  browser.press('ctrl+l')
  await browser.until(IS_EDITING)
  xdotool('key', '--delay', '0', 'ctrl+d', 'dead_acute', 'e', 'x')
  await browser.until(
    `document.activeElement.matches('.tag-input') && document.activeElement.value.endsWith('x')`,
  )
  const address = await browser.evaluate(`document.getElementById('tab-editor-input').value`)
  assert.equal(address, await page.evaluate('location.href'))
  await closeTab()
})

test('what is typed after keys that open no field stays in the page', async () => {
  const page = await open('editor')
  browser.press('ctrl+shift+a')
  await browser.until(`document.activeElement.closest('.agent-panel')`)
  await page.click('textarea')
  await page.until('document.hasFocus()')
  for (const [key, text] of [
    ['ctrl+shift+a', 'qx'],
    ['ctrl+shift+k', 'qxyz'],
  ] as const) {
    xdotool('key', '--delay', '0', key, ...text.slice(-2))
    await page.until(`document.querySelector('textarea').value === '${text}'`)
  }
  await closeTab()
})

test('what is typed after ctrl+d in the address bar becomes a tag, and changes no address', async () => {
  const page = await open('plain')
  browser.press('ctrl+l')
  await browser.until(IS_EDITING)
  xdotool('key', '--delay', '0', 'ctrl+d', 'q', 'x', 'z')
  await fieldHolds('.tag-input', 'qxz')
  const address = await browser.evaluate(`document.getElementById('tab-editor-input').value`)
  assert.equal(address, await page.evaluate('location.href'))
  await closeTab()
})

for (const key of ['ctrl+l', 'ctrl+n']) {
  test(`what is typed after ${key} in the address bar is all that stands in the field that opens`, async () => {
    await open('plain')
    browser.press('ctrl+l')
    await browser.until(IS_EDITING)
    xdotool('key', '--delay', '0', key, 'q', 'x', 'z')
    await fieldHolds('#tab-editor-input', 'qxz')
    if (key === 'ctrl+n') browser.press('ctrl+bracketleft')
    await showsTabs(browser, 'home', '[plain]')
    await closeTab()
  })
}

test('the field that ctrl+l opens stays when a busy page tells of an Escape before it', async () => {
  const page = await open('busy')
  await pressWhileBusy('Control_L', 'Escape', 'ctrl+l')
  await browser.until(IS_EDITING)
  browser.type('q')
  await fieldHolds('#tab-editor-input', 'q')
  await letGoOfBoth()
  await page.until('true')
  assert.equal(await browser.evaluate('document.activeElement.value'), 'q')
  await closeTab()
})

test('what is typed after ctrl+shift+n in a busy page reaches the new window in its order', async () => {
  const page = await open('busy')
  await pressWhileBusy('ctrl+shift+n', 'q')
  await browser.until('!corvellaWindow.isPage(document.activeElement)')
  browser.type('xz')
  letGo()
  await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.activeElement.value === 'qxz'`,
  )
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), '')
  browser.press('ctrl+shift+w')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
  await closeTab()
})

test('two addresses typed after ctrl+shift+n open in the tabs that they were typed for', async () => {
  await open('plain')
  xdotool('key', 'ctrl+shift+n', 'type', '--delay', '1', `localhost:${port}/plain\n`)
  xdotool('key', 'ctrl+t', 'type', '--delay', '1', `localhost:${port}/editor\n`)
  const next = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.querySelector('.tab-item')`,
  )
  await showsTabs(next, 'plain', '[editor]')
  browser.press('ctrl+shift+w')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
  await closeTab()
})

test("the mouse's back and forward buttons work over the page and over the toolbar", async () => {
  const page = await open('plain')
  await page.evaluate(`location = 'next'`)
  await showsTabs(browser, 'home', '[next]')
  xdotool('click', '8')
  await showsTabs(browser, 'home', '[plain]')
  const [x, y] = await browser.evaluate<[number, number]>('[screenX + 500, screenY + 60]')
  xdotool('mousemove', x, y, 'click', '9')
  await showsTabs(browser, 'home', '[next]')
  await closeTab()
})

/** They come a moment after such a document, and leave a random name in each frame. */
const HAS_LISTENERS = `[...document.querySelectorAll('controlledframe')]
  .find(page => page.style.visibility !== 'hidden')
  .executeScript({ code: 'Reflect.ownKeys(globalThis).some(name => /^[0-9a-f-]{36}$/.test(String(name)))', allFrames: true })
  .then(answers => answers.every(Boolean))`

for (const name of ['sandboxed', 'framed']) {
  test(`the other shortcuts work where no script may run: ${name}`, async () => {
    await open(name)
    await browser.until(HAS_LISTENERS)
    browser.press('ctrl+f')
    await browser.until(`document.activeElement.id === 'findinpage-input'`)
    await closeTab()
  })
}
