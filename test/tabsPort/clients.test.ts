import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import type { BrowserContext, Page } from 'playwright-core'
import puppeteer from 'puppeteer-core'
import sharp from 'sharp'
import { callTool } from '../support/bridge.ts'
import { freePort } from '../support/browser.ts'
import { openSite, type Site } from '../support/site.ts'
import { editAddress, openTab, showsTabs, visit } from '../support/tabs.ts'
import {
  type BrowserWithPort,
  connectBare,
  connectPlaywright,
  SETTINGS_TAB,
  startWithTabsPort,
} from '../support/tabsPort.ts'
import { becomes, keepTrying } from '../support/wait.ts'

const FORM = `<body style="background: rgb(0, 128, 0)"><input aria-label="Name"><p id="said"></p>
  <button onclick="said.textContent = 'Hello ' + document.querySelector('input').value">Greet</button>
  <a id="popup" href="#" onclick="window.open('popup'); return false">More</a> <a id="file" href="file.zip">File</a><input type="file">
  <iframe id="far" src="OTHER/inner"></iframe><iframe id="near" src="inner"></iframe>
  <script>document.cookie = 'flavour=lemon'</script>`

let site: Site
let browser: BrowserWithPort

const at = (name: string) => `${site.address}/${name}`
const LEAVE_DIALOG = `document.querySelector('.page-dialog')`
const ADDRESS_FIELD = `document.querySelector('#tab-editor-input')`

async function isGreen(picture: Uint8Array): Promise<boolean> {
  const [red, green] = (await sharp(picture).stats()).channels
  return green!.mean > 100 && red!.mean < 50
}

async function withPlaywright(work: (context: BrowserContext, page: Page) => Promise<void>): Promise<void> {
  const client = await connectPlaywright(browser.host)
  const context = client.contexts()[0]!
  await work(context, context.pages()[0]!).finally(() => client.close())
}

before(async () => {
  site = await openSite({
    form: FORM,
    inner: '<input style="position: fixed; inset: 0">',
    fields: `<form onsubmit="sent.push(one.value); return false"><input id="one"></form><input id="two">
      <script>sent = []</script>`,
    draft: `<textarea id="text"></textarea><a id="next" href="next">Next</a>
      <script>onbeforeunload = event => event.preventDefault()</script>`,
    besideBusy: `<iframe src="OTHER/alwaysBusy"></iframe><script>log = []; onkeydown = ({ key }) => log.push(key)</script>`,
    alwaysBusy: `<script>setInterval(() => { for (const end = Date.now() + 900; Date.now() < end; ); })</script>`,
    shared: `<textarea></textarea><div contenteditable>-</div><iframe src="OTHER/inner"></iframe>`,
    board: `<p id="card" draggable="true">Card</p><button onclick="clicks++">Save</button><script>clicks = 0</script>`,
    framed: `<input id="one"><input id="two"><iframe id="near" src="inner"></iframe>
      <iframe id="far" src="OTHER/inner"></iframe>`,
    told: `<textarea></textarea><input id="one"><input id="two"><script>told = []
      for (const type of ['change', 'blur']) addEventListener(type, ({ target }) => told.push(type + ' ' + target.id), true)
      </script>`,
    besideFar: `<iframe src="OTHER/far"></iframe>`,
    far: '<input id="field" style="position: fixed; inset: 0">',
    film: '<input id="chat" onclick="document.documentElement.requestFullscreen()">',
    'file.zip': 'zipped',
  })
  browser = await startWithTabsPort({ settings: { bridgeAlwaysAllow: true } })
  await visit(browser, at('first'))
  await openTab(browser, 'zuli://settings')
  await showsTabs(browser, 'first', `[${SETTINGS_TAB}]`)
  await browser.evaluate('globalThis.isSameWindow = true')
})

after(async () => {
  await browser.close()
  site.close()
})

test('Playwright works in a tab that is not selected, while the user types in the address bar', () =>
  withPlaywright(async (context, page) => {
    assert.deepEqual(
      context.pages().map(each => each.url()),
      [at('first')],
    )
    await editAddress(browser)
    browser.type('the ')
    await page.goto(at('form'))
    await page.fill('[aria-label]', 'Ad')
    const typing = page.locator('[aria-label]').pressSequentially('a L.')
    browser.type('user ')
    await typing
    await page.keyboard.press('Backspace')
    await page.frameLocator('#far').locator('input').fill('inside')
    await page.keyboard.press('!')
    for (const frame of ['#near', '#far', '#near', '#far']) {
      await page.frameLocator(frame).locator('input').click()
      await page.keyboard.type('ab')
    }
    await page.click('button')
    browser.type('types')
    assert.equal(await page.textContent('#said'), 'Hello Ada L')
    // A frame of another site takes its keys in a process of its own.
    await becomes(() => page.frameLocator('#far').locator('input').inputValue(), 'inside!abab')
    assert.equal(await page.frameLocator('#near').locator('input').inputValue(), 'abab')
    assert.ok(await isGreen(await page.screenshot()))
    assert.deepEqual(
      (await context.cookies()).map(({ name, value }) => [name, value]),
      [['flavour', 'lemon']],
    )

    const [popup] = await Promise.all([page.waitForEvent('popup'), page.click('#popup')])
    await popup.waitForURL(at('popup'))
    await popup.close()
    browser.type(' on')
    await becomes(() => browser.evaluate(`${ADDRESS_FIELD}.value`), 'the user types on')
    await showsTabs(browser, 'form', `[${SETTINGS_TAB}]`)
    browser.press('Escape')

    // The page at work lies unseen above the one that is shown, and must let the user's clicks through.
    const shown = await browser.findPage('/pages/settings/index.html')
    await shown.evaluate(`addEventListener('click', () => { globalThis.wasClicked = true })`)
    const atWork = page.waitForFunction('globalThis.isDone')
    await shown.click('h1')
    await shown.until('globalThis.wasClicked')
    await page.evaluate('globalThis.isDone = true')
    await atWork
  }))

test('a key that the window keeps the page from getting fails', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('besideBusy'))
    await browser.evaluate(`globalThis.taking = setInterval(() => {
      if (!corvellaWindow.isKeyboardLent()) return
      document.activeElement.blur()
      window.focus()
    })`)
    await assert
      .rejects(page.keyboard.press('x'), /cannot get the keyboard/)
      .finally(() => browser.evaluate('clearInterval(taking)'))
    await page.keyboard.press('y')
    assert.deepEqual(await page.evaluate('log'), ['y'])
    await page.goto(at('form'))
  }))

test("a reload is the page's, by whichever call or key", () =>
  withPlaywright(async (context, page) => {
    await page.evaluate('globalThis.isOld = true')
    for (const key of ['F5', 'Control+r', 'Control+w']) await page.keyboard.press(key)
    const bare = await context.newCDPSession(page)
    const F5 = {
      type: 'rawKeyDown',
      key: 'F5',
      windowsVirtualKeyCode: 116,
      nativeVirtualKeyCode: 71,
    } as const
    await bare.send('Input.dispatchKeyEvent', F5)
    await page.reload()
    assert.equal(await page.evaluate('globalThis.isOld'), undefined)
    await Promise.all([page.waitForEvent('load'), bare.send('Page.reload', { ignoreCache: true })])
    assert.equal(await browser.evaluate('globalThis.isSameWindow'), true)
  }))

test('Playwright opens, shows and closes tabs, and keeps its page after a load that fails', () =>
  withPlaywright(async (context, first) => {
    const page = await context.newPage()
    await assert.rejects(page.goto(`http://127.0.0.1:${await freePort()}/`), /ERR_CONNECTION_REFUSED/)
    await page.waitForURL(/chrome-error/)
    await browser.until(`document.querySelector('.tab-item:last-child .title').textContent === '127.0.0.1'`)
    await page.goto(at('second'))
    await page.bringToFront()
    await showsTabs(browser, 'form', SETTINGS_TAB, '[second]')
    await page.setViewportSize({ width: 500, height: 400 })
    assert.equal(await page.evaluate('innerWidth'), 500)
    await first.bringToFront()
    await page.close()
    await showsTabs(browser, '[form]', SETTINGS_TAB)
  }))

test("a client's new tab comes to the front, but not for a user who has just clicked into a field", () =>
  withPlaywright(async (context, page) => {
    await page.goto(at('fields'))
    await page.bringToFront()
    const opensInFront = async () => {
      const opened = await context.newPage()
      const title = await browser.evaluate(`document.querySelector('.tab-item.active .title').textContent`)
      await opened.close()
      return title !== 'fields'
    }
    // The user's last key is some time ago by then, and the client's own clicks say nothing of them.
    await keepTrying('a tab in front', async () => {
      await page.click('#two')
      return opensInFront()
    })
    const users = await browser.findPage('/fields')
    await users.click('#one')
    await users.until('document.activeElement === one')
    // The page tells of it in a task that comes next.
    await users.evaluate(`scheduler.postTask(() => {}, { priority: 'background' })`)
    assert.equal(await opensInFront(), false)
    browser.type('words')
    await users.until(`one.value === 'words'`)
    await page.goto(at('form'))
  }))

test('dialogs, routes, downloads and uploads go to the client, with no question to the user; permissions are refused', () =>
  withPlaywright(async (context, page) => {
    page.once('dialog', dialog => dialog.accept('Grace'))
    assert.equal(await page.evaluate(`prompt('Name?')`), 'Grace')
    await page.route('**/api', route => route.fulfill({ body: 'routed' }))
    assert.equal(await page.evaluate(`fetch('api').then(answer => answer.text())`), 'routed')
    const [download] = await Promise.all([page.waitForEvent('download'), page.click('#file')])
    assert.match(readFileSync(await download.path(), 'utf8'), /zipped$/)
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.click('[type=file]')])
    await chooser.setFiles(await download.path())
    assert.match(
      await page.evaluate<string>(`document.querySelector('[type=file]').files[0].text()`),
      /zipped$/,
    )
    await browser.until(`!document.querySelector('.dialog')`)
    await assert.rejects(context.grantPermissions(['geolocation']), /not available/)
  }))

test('Puppeteer does the same', async () => {
  const client = await puppeteer.connect({ browserURL: `http://${browser.host}`, defaultViewport: null })
  const [page, ...others] = await client.pages()
  assert.deepEqual([page?.url(), others], [at('form'), []])
  const second = await client.newPage()
  await second.bringToFront()
  await page!.goto(at('form'))
  await page!.reload()
  await page!.type('input', 'Ada')
  await page!.keyboard.press('Tab')
  await page!.click('button')
  assert.equal(await page!.evaluate('said.textContent'), 'Hello Ada')
  assert.ok(await isGreen(await page!.screenshot()))
  assert.equal((await client.cookies())[0]?.value, 'lemon')
  await page!.click('#popup')
  await (await (await client.waitForTarget(target => target.url() === at('popup'))).page())?.close()
  await second.close()
  await client.disconnect()
  await becomes(() => browser.evaluate(`document.querySelectorAll('.tab-item').length`), 2)
})

test('Playwright MCP works in the web tab, which is not selected', async () => {
  browser.press('ctrl+2')
  await showsTabs(browser, 'form', `[${SETTINGS_TAB}]`)
  const client = new Client({ name: 'Test app', version: '1' })
  const args = [
    resolve('test/node_modules/@playwright/mcp/cli.js'),
    '--cdp-endpoint',
    `http://${browser.host}`,
  ]
  const cwd = mkdtempSync(join(tmpdir(), 'corvella-mcp-'))
  await client.connect(new StdioClientTransport({ command: process.execPath, args, cwd }))
  try {
    assert.equal((await callTool(client, 'browser_tabs', { action: 'list' })).match(/^- \d+:/gm)?.length, 1)
    await callTool(client, 'browser_navigate', { url: at('form') })
    const snapshot = await callTool(client, 'browser_snapshot')
    const target = (name: string) => new RegExp(`"${name}".*?\\[ref=(\\w+)`).exec(snapshot)?.[1]
    await callTool(client, 'browser_type', { target: target('Name'), text: 'Ada' })
    await callTool(client, 'browser_press_key', { key: '!' })
    await callTool(client, 'browser_click', { target: target('Greet') })
    assert.match(await callTool(client, 'browser_snapshot'), /Hello Ada!/)
    assert.doesNotMatch(await callTool(client, 'browser_take_screenshot'), /^Failed/)
    await showsTabs(browser, 'form', `[${SETTINGS_TAB}]`)
    await callTool(client, 'browser_click', { target: target('More') })
    await callTool(client, 'browser_tabs', { action: 'new' })
    await becomes(() => browser.evaluate(`document.querySelectorAll('.tab-item').length`), 4)
    await callTool(client, 'browser_tabs', { action: 'close' })
    await becomes(() => browser.evaluate(`document.querySelectorAll('.tab-item').length`), 3)
  } finally {
    await client.close()
  }
})

test('each field gets the text that is written there, whichever one the user has left', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('fields'))
    await page.bringToFront()
    await (await browser.findPage('/fields')).click('#two')
    browser.press('ctrl+2')
    await showsTabs(browser, 'fields', `[${SETTINGS_TAB}]`, 'popup')
    for (const id of ['one', 'two']) await page.fill(`#${id}`, id)
    // Playwright puts the caret at the start of a field to which it goes.
    for (const id of ['one', 'two']) await page.press(`#${id}`, '+')
    assert.deepEqual(await page.evaluate('[one.value, two.value]'), ['+one', '+two'])
  }))

test('Playwright finds its caret again from key to key in a page in which the user types, and they theirs', () =>
  withPlaywright(async (_, page) => {
    const places = ['textarea', 'div', 'iframe']
    const fieldIn = (place: string) =>
      place === 'iframe' ? page.frameLocator(place).locator('input') : page.locator(place)
    const read = (place: string) =>
      fieldIn(place).evaluate(field => ('value' in field ? field.value : field.textContent))
    for (const users of ['textarea', 'iframe']) {
      await page.goto(at('shared'))
      await page.bringToFront()
      const shared = await browser.findPage('/shared')
      await shared.click(users)
      let words = 'so_'
      browser.type(words)
      await becomes(() => read(users), words)
      for (const place of places.filter(place => place !== users)) {
        const field = fieldIn(place)
        await field.fill('hello')
        for (const key of ['Control+a', 'Delete', 'a', 'b', 'c', 'Shift+ArrowLeft', 'd', 'Home'])
          await field.press(key)
        await field.pressSequentially('e')
        assert.equal(await read(place), 'eabd', `${place} beside ${users}`)
        browser.press('BackSpace')
        browser.type('n_')
        words = `${words.slice(0, -1)}n_`
        await becomes(() => read(users), words)
      }
    }
  }))

test('a page hears that Playwright has left a field, whether the user works there too or has done so before', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('told'))
    await page.bringToFront()
    await (await browser.findPage('/told')).click('textarea')
    for (const text of ['beside', 'afterwards']) {
      for (const field of ['#one', '#two']) await page.fill(field, text)
      assert.deepEqual(await page.evaluate('told'), ['change one', 'blur one'])
      await page.reload()
    }
  }))

test('what Playwright writes first in a page takes no letter of a user who types on there', () =>
  withPlaywright(async (_, page) => {
    const fieldIn = (place: string) =>
      place === 'near' || place === 'far'
        ? page.frameLocator(`#${place}`).locator('input')
        : page.locator(`#${place}`)
    const read = (place: string) => fieldIn(place).inputValue()
    const cases = [
      ['one', 'two'],
      ['one', 'near'],
      ['one', 'far'],
      ['far', 'one'],
    ] as const
    for (const [users, programs] of cases) {
      await page.goto(at('framed'))
      await page.bringToFront()
      await (await browser.findPage('/framed')).click(`#${users}`)
      const typing = promisify(execFile)('xdotool', ['type', '--delay', '70', 'the quick brown fox'])
      await keepTrying('the user has begun', async () => (await read(users)) !== '')
      await fieldIn(programs).fill('program')
      await typing
      await becomes(() => read(users), 'the quick brown fox')
      assert.equal(await read(programs), 'program', `${programs} beside ${users}`)
    }
  }))

test("the user's keys keep their order though Playwright goes from field to field without a pause", () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('framed'))
    await page.bringToFront()
    await (await browser.findPage('/framed')).click('#one')
    const text = 'the quick brown fox jumps over the lazy dog '.repeat(2)
    let isTyping = true
    const typing = promisify(execFile)('xdotool', ['type', '--delay', '60', text]).finally(() => {
      isTyping = false
    })
    const fields = [
      page.locator('#two'),
      ...page
        .frames()
        .slice(1)
        .map(frame => frame.locator('input')),
    ]
    while (isTyping) for (const field of fields) await field.focus()
    await typing
    await becomes(() => page.inputValue('#one'), text)
  }))

test('a letter stays with the user though Playwright goes to its field between the key and the letter', () =>
  withPlaywright(async (_, page) => {
    const key = { key: 'q', code: 'KeyQ', windowsVirtualKeyCode: 81 }
    for (const index of [0, 1, 2]) {
      await page.goto(at('framed'))
      await page.bringToFront()
      const framed = await browser.findPage('/framed')
      await framed.click('#one')
      const send = (type: string, text?: string) =>
        framed.command('Input.dispatchKeyEvent', { ...key, type, text })
      await send('rawKeyDown')
      let letter: Promise<unknown> | undefined
      await page.route('**/letter', route => {
        letter = send('char', 'q')
        return route.fulfill()
      })
      // The page is busy until the letter is on its way.
      await page.frames()[index]!.evaluate(`field = document.querySelector('input:not(#one)')
        field.focus()
        request = new XMLHttpRequest()
        request.open('GET', 'letter', false)
        request.send()`)
      await letter
      await send('keyUp')
      await becomes(() => page.inputValue('#one'), 'q')
      assert.equal(await page.frames()[index]!.evaluate('field.value'), '')
    }
  }))

test('what Playwright writes into the very field in which the user is comes there, and replaces none of their letters', () =>
  withPlaywright(async (_, page) => {
    for (const place of ['#one', '#far']) {
      const field = place === '#far' ? page.frameLocator(place).locator('input') : page.locator(place)
      await page.goto(at('framed'))
      await page.bringToFront()
      await (await browser.findPage('/framed')).click(place)
      browser.type('ab')
      await becomes(() => field.inputValue(), 'ab')
      await page.fill('#two', 'other')
      await field.pressSequentially('1')
      browser.type('c')
      await becomes(() => field.inputValue(), 'ab1c')
      await field.fill('whole')
      browser.type('d')
      await becomes(() => field.inputValue(), 'wholed')
      assert.equal(await page.inputValue('#two'), 'other')
    }
    await (await browser.findPage('/framed')).click('#one')
    await page.evaluate(
      `changes = []; onchange = ({ target }) => changes.push(target.id); one.select(); one.focus()`,
    )
    browser.type('new')
    browser.press('Tab', 'End')
    browser.type('!')
    await becomes(() => page.inputValue('#two'), 'other!')
    await page.keyboard.type('text')
    assert.deepEqual(await page.evaluate('[one.value, two.value, changes]'), ['textnew', 'other!', ['one']])
  }))

test('what Playwright types after a click beside the user counts as changed once it has left the field', () =>
  withPlaywright(async (_, page) => {
    for (const users of ['div', 'iframe']) {
      await page.goto(at('shared'))
      await page.bringToFront()
      const shared = await browser.findPage('/shared')
      await page.evaluate(`changes = []; onchange = ({ target }) => changes.push(target.value)`)
      await shared.click(users)
      browser.type('user')
      await page.click('textarea')
      await page.keyboard.type('one')
      await page.keyboard.press('Space')
      await page.locator('textarea').press('2')
      assert.deepEqual(await page.evaluate('changes'), [], users)
      await page.click('div')
      assert.deepEqual(await page.evaluate('changes'), ['one 2'], users)
    }
  }))

test("the page after one in whose frame the user was takes their keys while Playwright's work goes on", () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('shared'))
    await page.bringToFront()
    await (await browser.findPage('/shared')).click('iframe')
    browser.type('a')
    await becomes(() => page.frameLocator('iframe').locator('input').inputValue(), 'a')
    await page.goto(at('form'))
    const form = await browser.findPage('/form')
    await form.click('input')
    browser.type('b')
    await becomes(() => form.evaluate(`document.querySelector('input').value`), 'b')
  }))

test('what Playwright writes once it has closed a pop-up comes into its field, whichever frame was in use before', () =>
  withPlaywright(async (context, first) => {
    // The user's click would look for its frame in any page with this address.
    await first.goto(at('next'))
    for (const isUserThere of [false, true]) {
      const page = await context.newPage()
      await page.goto(at('form'))
      const inside = page.frameLocator('#far').locator('input')
      if (isUserThere) {
        await page.bringToFront()
        await (await browser.findPage('/form')).click('#far')
        browser.type('a')
        await becomes(() => inside.inputValue(), 'a')
      }
      const [popup] = await Promise.all([page.waitForEvent('popup'), page.click('#popup')])
      await popup.close()
      await inside.fill('inside')
      await page.getByLabel('Name').fill('Ann')
      await page.getByLabel('Name').press('!')
      assert.equal(await page.getByLabel('Name').inputValue(), 'Ann!')
      assert.equal(await inside.inputValue(), 'inside')
      await page.close()
    }
  }))

test('Playwright and a connected app type in one page at once, each into its own field', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('fields'))
    await page.bringToFront()
    const app = await browser.connect()
    await callTool(app, 'read_page')
    let isTyping = true
    const typing = callTool(app, 'type_text', { id: 1, text: 'app', press_enter: true }).finally(() => {
      isTyping = false
    })
    let typed = ''
    // The click can put the caret between two of them.
    for (; isTyping; typed += 'bb') {
      await page.click('#two')
      await page.keyboard.type('bb')
    }
    assert.match(await typing, /^Typed/)
    assert.deepEqual(await page.evaluate('[sent, one.value, two.value]'), [['app'], 'app', typed])
  }))

test('Playwright works in one tab while the user does in another that is in full screen', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('form'))
    await openTab(browser, at('film'))
    const film = await browser.findPage('/film')
    await film.click('#chat')
    await film.until('document.fullscreenElement')
    browser.type('the ')
    await page.fill('[aria-label]', 'Ad')
    browser.type('user ')
    await page.click('[aria-label]')
    await page.keyboard.type('a')
    await page.click('button')
    browser.type('types')
    assert.equal(await page.textContent('#said'), 'Hello Ada')
    assert.ok(await isGreen(await page.screenshot()))
    await film.until(`document.fullscreenElement && chat.value === 'the user types'`)
  }))

test("while Playwright works in one tab, all of the user's keys come into another site's frame in the next", () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('fields'))
    await openTab(browser, at('besideFar'))
    const around = await browser.findPage('/besideFar')
    const frame = await browser.findFrame('/far')
    await frame.until('globalThis.field')
    await around.click('iframe')
    await frame.until('document.hasFocus() && document.activeElement === field')
    await around.evaluate(`heard = []
      for (const type of ['keydown']) addEventListener(type, () => heard.push(type))`)
    const words = 'the quick brown fox jumps over the lazy dog'
    const typing = promisify(execFile)('xdotool', ['type', '--delay', '130', words])
    await page.locator('#one').pressSequentially('client')
    await typing
    await becomes(() => frame.evaluate('field.value'), words)
    assert.deepEqual([await around.evaluate('heard'), await page.inputValue('#one')], [[], 'client'])
    browser.press('ctrl+w')
  }))

test('the key for another tab leads the user there from one in which Playwright types without a pause', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('fields'))
    await openTab(browser, at('inner'))
    const users = await browser.findPage('/inner')
    await users.click('input')
    let isTyping = true
    const typing = (async () => {
      while (isTyping) await page.locator('#one').pressSequentially('1')
    })()
    const typesOn = async () => {
      const before = (await page.inputValue('#one')).length
      await page.waitForFunction(`one.value.length > ${before} + 2`)
    }
    try {
      for (const word of ['the ', 'user ', 'types']) {
        browser.press('ctrl+1')
        await users.until('document.hidden')
        await typesOn()
        browser.press('ctrl+9')
        await users.until('!document.hidden')
        await typesOn()
        browser.type(word)
        await users.until(`document.querySelector('input').value.endsWith('${word}')`)
      }
    } finally {
      isTyping = false
      await typing
    }
    assert.equal(await users.evaluate(`document.querySelector('input').value`), 'the user types')
    browser.press('ctrl+w')
  }))

test("the user's drags come to their end while Playwright loads one page after another in the next tab", () =>
  withPlaywright(async (_, page) => {
    await openTab(browser, at('inner'))
    const users = await browser.findPage('/inner')
    await users.evaluate(`ended = 0; addEventListener('pointerup', () => ended++)`)
    await users.click('input')
    await users.until('ended === 1')
    let isLoading = true
    const loading = (async () => {
      while (isLoading) await page.goto(at('form'))
    })()
    const step = ['mousemove_relative', '8', '4', 'sleep', '0.02']
    const back = ['mousemove_relative', '--', '-40', '-20', 'sleep', '0.05']
    const drag = ['mousedown', '1', ...Array(5).fill(step).flat(), 'mouseup', '1', ...back]
    await promisify(execFile)('xdotool', Array(15).fill(drag).flat())
    isLoading = false
    await loading
    await becomes(() => users.evaluate('ended'), 1 + 15)
    browser.press('ctrl+w')
  }))

test('what Playwright writes comes into its page though the user clicks into a field of another tab just before', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('besideBusy'))
    await page.evaluate(`document.body.append(document.createElement('input')); 0`)
    await openTab(browser, at('fields'))
    const fields = await browser.findPage('/fields')
    await fields.click('#one')
    await browser.evaluate('usersPage = document.activeElement; 0')
    const filling = page.fill('input', 'client')
    await browser.until('document.activeElement !== usersPage')
    await fields.click('#two')
    await filling
    assert.deepEqual(
      [await page.inputValue('input'), await fields.evaluate('one.value + two.value')],
      ['client', ''],
    )
    browser.press('ctrl+w')
  }))

test('whoever leaves a page with unsaved work is asked: Playwright by its dialog, the user by one in the window', () =>
  withPlaywright(async (_, page) => {
    await page.bringToFront()
    const write = async () => {
      await page.goto(at('draft'))
      const draft = await browser.findPage('/draft')
      await draft.click('#text')
      browser.type('words')
      await draft.until(`text.value === 'words'`)
      return draft
    }
    const ways: Record<string, () => Promise<unknown>> = {
      goto: () => page.goto(at('next')),
      'to an empty page': () => page.goto('about:blank'),
      reload: () => page.reload(),
      back: () => page.goBack(),
      link: () => page.click('#next'),
      close: () => page.close({ runBeforeUnload: true }),
    }
    await write()
    for (const [name, leave] of Object.entries(ways)) {
      const asked = page.waitForEvent('dialog')
      const left = leave().catch(() => {})
      const dialog = await asked
      assert.equal(dialog.type(), 'beforeunload', name)
      await dialog.dismiss()
      await left
      assert.equal(await page.inputValue('#text'), 'words', name)
    }
    // Without a listener Playwright lets the page go by itself.
    await page.goto(at('next'))

    const draft = await write()
    page.on('dialog', dialog => dialog.accept())
    await draft.click('#next')
    await browser.until(`${LEAVE_DIALOG}?.checkVisibility()`)
    await browser.click('.page-dialog .button:not(.primary)')
    await browser.until(`!${LEAVE_DIALOG}`)
    assert.equal(await page.inputValue('#text'), 'words')
    await page.reload()
  }))

test('a client can answer late, when the user is asked too, and no other client can in its place', async () => {
  const connect = async () => {
    const client = await connectBare(`ws://${browser.host}/devtools/browser/1`)
    const [{ targetId }] = (await client.send('Target.getTargets')).targetInfos
    const { sessionId } = await client.send('Target.attachToTarget', { targetId, flatten: true })
    await client.send('Page.enable', {}, sessionId)
    const answer = () => client.send('Page.handleJavaScriptDialog', { accept: true }, sessionId)
    return { client, sessionId, answer }
  }
  const [{ client, sessionId, answer }, other] = [await connect(), await connect()]
  const draft = await visit(browser, at('draft'))
  await draft.click('#text')
  const loaded = client.send('Page.navigate', { url: at('next') }, sessionId)
  await browser.until(`${LEAVE_DIALOG}?.checkVisibility()`)
  await assert.rejects(other.answer(), /No dialog is showing/)
  await answer()
  await browser.until(`!${LEAVE_DIALOG}`)
  await loaded
  for (const each of [client, other.client]) each.socket.close()
})

test('a click waits for the pause of a user who types elsewhere, and never comes once Playwright has given it up', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('fields'))
    await page.evaluate(`clicks = []; addEventListener('click', event => clicks.push(event.target.id))`)
    await editAddress(browser)
    const typing = promisify(execFile)('xdotool', ['type', '--delay', '60', 'without a pause '.repeat(4)])
    await browser.until(`${ADDRESS_FIELD}.value.startsWith('with')`)
    await assert.rejects(page.click('#one', { timeout: 500 }), /Timeout/)
    const { x, y } = (await page.locator('#two').boundingBox())!
    // Unlike a click by name, this one keeps none back that comes before it.
    await page.mouse.click(x + 5, y + 5)
    await typing
    assert.deepEqual(await page.evaluate('clicks'), ['two'])
    browser.press('Escape')
  }))

test('a drag that a client has given up, or left by going, keeps no later click from the page', () =>
  withPlaywright(async (_, page) => {
    await page.goto(at('board'))
    await page.bringToFront()
    const grip = async (from: Page) => {
      await from.hover('#card')
      await from.mouse.down()
    }
    await grip(page)
    // As in Chromium, the first click drops the card there.
    for (const _ of ['drop', 'click']) await page.click('button')
    assert.equal(await page.evaluate('clicks'), 1)

    await withPlaywright(async context => {
      const same = context.pages().find(each => each.url() === at('board'))!
      await grip(same)
      await same.mouse.move(200, 200)
    })
    const board = await browser.findPage('/board')
    await board.click('button')
    await board.until('clicks === 2')
  }))
