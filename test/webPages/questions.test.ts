import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { moveToNewWindow, tabTitles, writeText } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { type Act, openStage, type Played, type Stage } from './stage.ts'

const programs = mkdtempSync(join(tmpdir(), 'corvella-programs-'))
let stage: Stage
let browser: Browser

const QUESTION = `[...document.querySelectorAll('dialog[open]')].find(dialog => dialog.checkVisibility())`

async function answer(
  question: string,
  key: 'Return' | 'Escape',
  window: Pick<Browser, 'until'> = browser,
): Promise<void> {
  await window.until(
    `${QUESTION}?.innerText.includes('${question}') && ${QUESTION}.contains(document.activeElement)`,
  )
  browser.press(key)
  await window.until(`!${QUESTION}`)
}

async function show(act: Act): Promise<[TabPage, Played]> {
  const played = await stage.play(act, browser.launchAgain)
  const page = await browser.findPage(played.address)
  await page.until(`document.readyState === 'complete' && location.href === '${played.address}'`)
  return [page, played]
}

before(async () => {
  writeFileSync(join(programs, 'xdg-mime'), '#!/bin/sh\necho editor.desktop\n', { mode: 0o755 })
  stage = await openStage()
  browser = await startBrowser({
    // What pages send is known all the same.
    settings: { devNetworkCapture: false },
    environment: { PATH: programs + delimiter + process.env.PATH },
  })
})

after(async () => {
  await browser?.close()
  stage.close()
  rmSync(programs, { recursive: true })
})

/** Who answers for a site, with the script that its page needs for that. */
const SERVERS = {
  'its server': '',
  'its service worker': `navigator.serviceWorker.register('worker.js')`,
}
const PASSING_WORKER = `onactivate = event => event.waitUntil(clients.claim())
  onfetch = event => event.respondWith(fetch(event.request))`

for (const [server, script] of Object.entries(SERVERS)) {
  test(`a reload or Back sends a form again only when the user says so, though ${server} answers`, async () => {
    const html = '<form method="post" action="order"><button id="go"></button></form>'
    const order = { headers: { 'Cache-Control': 'no-store' }, body: '<a id="next" href="next">Next</a>' }
    const [page, { seen }] = await show({ html, script, files: { order, 'worker.js': PASSING_WORKER } })
    if (script) await page.until('navigator.serviceWorker.controller !== null')
    await page.click('#go')
    await page.until(`location.pathname.endsWith('order') && document.hasFocus()`)
    browser.press('F5')
    await answer('Send the form again?', 'Escape')
    assert.equal(seen('order').length, 1)
    await browser.click('#reload-button')
    await answer('Send the form again?', 'Return')
    await becomes(() => seen('order').map(({ method }) => method), ['POST', 'POST'])

    const isNext = `location.pathname.endsWith('next') && document.hasFocus()`
    await page.click('#next')
    await page.until(isNext)
    browser.press('alt+Left')
    await answer('Send the form again?', 'Escape')
    await page.until(isNext)
    assert.equal(seen('order').length, 2)
    browser.press('alt+Left')
    await answer('Send the form again?', 'Return')
    await becomes(() => seen('order').map(({ method }) => method), ['POST', 'POST', 'POST'])

    // Whoever says no stays where he was, also before the form's page.
    const isForm = `document.getElementById('go') && document.hasFocus()`
    await page.until(`location.pathname.endsWith('order') && document.readyState === 'complete'`)
    browser.press('alt+Left')
    await page.until(isForm)
    browser.press('alt+Right')
    await answer('Send the form again?', 'Escape')
    await page.until(isForm)
    assert.equal(seen('order').length, 3)
  })
}

test('whoever does not send a form again keeps the answer to the next one, and what he wrote there', async () => {
  const form = (action: string) => `<form method="post" action="${action}"><input><button></button></form>`
  const step = (html: string) => ({ headers: { 'Cache-Control': 'no-store' }, body: html })
  const files = { first: step(form('second')), second: step('<input autofocus>') }
  const [page, { seen }] = await show({ html: form('first'), files })
  for (const name of ['first', 'second']) {
    await page.click('button')
    await page.until(`location.pathname.endsWith('${name}') && document.hasFocus()`)
  }
  await page.click('input')
  browser.type('note')
  for (const goBack of ['browser', 'page']) {
    if (goBack === 'browser') browser.press('alt+Left')
    else await page.evaluate('history.back()')
    await answer('Send the form again?', 'Escape')
    await page.until(`document.querySelector('input').value === 'note' && document.hasFocus()`)
  }
  browser.press('alt+Left')
  await answer('Send the form again?', 'Return')
  await page.until(`location.pathname.endsWith('first') && document.readyState === 'complete'`)
  assert.deepEqual([seen('first').length, seen('second').length], [2, 1])
})

test("a click on the text of a page's question leaves the keyboard with its control", async () => {
  const script = `return [alert('one'), confirm('two'), confirm('three'), prompt('four')]`
  const played = await stage.play({ script }, browser.launchAgain)
  const keys = { one: 'Return', two: 'Return', three: 'Escape', four: 'Return' } as const
  for (const [message, key] of Object.entries(keys)) {
    await browser.until(`${QUESTION}?.innerText.includes('${message}')`)
    for (const mouseButton of [1, 2] as const)
      await browser.click('.page-dialog .dialog-description', mouseButton)
    if (message === 'four') browser.type('typed')
    browser.press(key)
  }
  assert.deepEqual(await played.report(), [null, true, false, 'typed'])
})

const DRAFT = `<a id="go" href="next"></a><script>draft = true; onbeforeunload = event => event.preventDefault()</script>`
const WORKER = `onactivate = event => event.waitUntil(clients.claim())
  onfetch = event => event.respondWith(new Response('', { headers: { 'Content-Type': 'text/html' } }))`

for (const [server, script] of Object.entries(SERVERS)) {
  test(`a page with unsaved work is left only when the user says so, though ${server} answers`, async () => {
    const [page] = await show({ html: DRAFT, script, files: { 'worker.js': WORKER } })
    if (script) await page.until('navigator.serviceWorker.controller !== null')
    await page.click('#go')
    await answer('Leave this page?', 'Escape')
    await browser.click('#reload-button')
    await answer('Leave this page?', 'Escape')
    assert.equal(await page.evaluate('window.draft'), true)
    await page.click('#go')
    await answer('Leave this page?', 'Return')
    await page.until(`location.pathname.endsWith('next')`)
  })
}

test('a question that comes over an open menu has the keyboard only after it', async () => {
  const ask = `setTimeout(() => { document.title = confirm('Sure?') }, 500)`
  const [page] = await show({ html: `<button onclick="${ask}">Ask</button>` })
  await page.click('button')
  browser.press('ctrl+m', 'Down')
  await browser.until(QUESTION)
  browser.press('Escape')
  await answer('Sure?', 'Return')
  await page.until(`document.title === 'true'`)
})

test('a page with unsaved work goes to another window only when the user says so, and has it there', async () => {
  const html =
    '<textarea oninput="onbeforeunload = event => event.preventDefault()"></textarea><button>Save</button>'
  const [page, { address }] = await show({ html })
  await page.click('textarea')
  browser.type('draft')
  for (const key of ['Escape', 'Return'] as const) {
    assert.equal(await page.evaluate(`document.querySelector('textarea').value`), 'draft')
    await moveToNewWindow(browser)
    await answer('Leave this page?', key)
  }
  const next = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.hasFocus()`,
  )
  await browser.findPage(
    address,
    `!window.onbeforeunload && document.querySelector('textarea').value === 'draft'`,
  )
  await next.click('#reload-button')
  await answer('Leave this page?', 'Escape', next)
  browser.press('ctrl+shift+w')
  await answer('Close this window?', 'Escape', next)
  browser.press('ctrl+shift+w')
  await next.click('dialog[open] .primary')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
})

for (const [server, script] of Object.entries(SERVERS)) {
  test(`a tab goes to another window without a question once ${server} has got the text`, async () => {
    const send = `fetch('note', { method: 'POST', body: 'Dear Ann' }).then(() => this.remove()); return false`
    const html = `<form onsubmit="${send}"><textarea></textarea><button>Send</button></form>`
    const [page] = await show({ html, script, files: { 'worker.js': PASSING_WORKER } })
    if (script) await page.until('navigator.serviceWorker.controller !== null')
    await writeText(browser, page, 'Dear Ann')
    await page.click('button')
    await page.until(`!document.querySelector('form')`)
    await moveToNewWindow(browser)
    await browser.findWindow(`corvellaWindow.start.args['window-id'] !== '1' && document.hasFocus()`)
    browser.press('ctrl+shift+w')
    await keepTrying('one window', async () => (await browser.countWindows()) === 1)
  })
}

const NOTE = `<button id="save" onclick="save()">Save</button> <b style="cursor: pointer">Store</b>
  <main><textarea oninput="text = value; onbeforeunload = event => event.preventDefault()"></textarea><button>Bold</button></main>
  <script>
    let text = '', saved = ''
    function save() {
      saved = text
      onbeforeunload = null
    }
    onkeydown = event => {
      if (!event.ctrlKey || event.key !== 's') return
      event.preventDefault()
      save()
    }
    document.querySelector('b').addEventListener('click', save)
    onpagehide = () => saved && report(saved)
  </script>`
const SAVERS = {
  'a key': () => browser.press('ctrl+s'),
  'a button far from it': (page: TabPage) => page.click('#save'),
  'words that act as a button': (page: TabPage) => page.click('b'),
  'a timer of its page': (page: TabPage) =>
    page.evaluate(`(async () => {
      saved = document.querySelector('textarea').value
      await fetch('', { method: 'POST', body: JSON.stringify({ saved }) })
    })()`),
  'a worker of its page': (page: TabPage) =>
    page.evaluate(`(async () => {
      const script = \`onmessage = async ({ data: [address, text] }) => {
        postMessage((await fetch(address, { method: 'POST', body: new Blob([text]) })).status)
      }\`
      const worker = new Worker(URL.createObjectURL(new Blob([script])))
      const text = document.querySelector('textarea').value
      worker.postMessage([location.href, text])
      await new Promise(resolve => { worker.onmessage = resolve })
      saved = text
    })()`),
}

for (const [name, save] of Object.entries(SAVERS)) {
  test(`a text that has come back is what ${name} saves, and then goes without a question`, async () => {
    const [page, { address, report }] = await show({ html: NOTE })
    await page.click('textarea')
    browser.type('draft')
    await page.until(`text === 'draft'`)
    browser.press('ctrl+w')
    await browser.click('dialog[open] .primary')
    browser.press('ctrl+shift+t')
    const again = await browser.findPage(address, `document.querySelector('textarea')?.value === 'draft'`)
    await again.until('document.hasFocus()')
    await save(again)
    await again.until(`saved !== ''`)
    browser.press('ctrl+w')
    assert.equal(await report(), 'draft')
  })
}

test('a tab that is moved from behind another comes into sight for its question', async () => {
  const html = '<title>Draft</title><input oninput="onbeforeunload = event => event.preventDefault()">'
  const [page] = await show({ html })
  await page.click('input')
  browser.type('draft')
  browser.press('ctrl+t')
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'New Tab'`)
  await moveToNewWindow(browser, '.tab-item[title^="Draft"]')
  await answer('Leave this page?', 'Escape')
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'Draft'`)
  assert.equal(await page.evaluate(`document.querySelector('input').value`), 'draft')
})

test('whoever keeps unsaved work from another window goes on in that window', async () => {
  const [page] = await show({
    html: '<input><script>onbeforeunload = event => event.preventDefault()</script>',
  })
  await page.click('input')
  browser.type('draft')
  browser.press('ctrl+shift+n')
  const asking =
    await browser.findWindow(`document.activeElement.id === 'tab-editor-input' && document.hasFocus()
    && corvellaWindow.start.args['window-id'] !== '1'`)
  // From the last task on to the first, which the other window shows.
  browser.press('ctrl+bracketright')
  await answer('Leave this page?', 'Escape')
  await asking.until(`document.body.classList.contains('focused') && document.hasFocus()`)
  assert.equal(await page.evaluate(`document.querySelector('input').value`), 'draft')
  browser.press('ctrl+shift+w')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
})

test('a task comes to another window with the unsaved work behind its tabs only when the user says so', async () => {
  const html = '<title>Draft</title><input oninput="onbeforeunload = event => event.preventDefault()">'
  const [page] = await show({ html })
  await page.click('input')
  browser.type('draft')
  await show({ html: '<title>Other</title>' })
  browser.press('ctrl+shift+n')
  const asking =
    await browser.findWindow(`document.activeElement.id === 'tab-editor-input' && document.hasFocus()
    && corvellaWindow.start.args['window-id'] !== '1'`)
  browser.press('ctrl+bracketright')
  await answer('Changes on "Draft"', 'Escape', asking)
  assert.deepEqual(await tabTitles(asking), ['[New Tab]'])
  assert.equal(await page.evaluate(`document.querySelector('input').value`), 'draft')
  browser.press('ctrl+bracketright')
  await asking.click('dialog[open] .primary')
  await keepTrying('its tabs', async () => (await tabTitles(asking)).includes('[Other]'))
  browser.press('ctrl+shift+w')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
})

test("a full reload passes by the page's service worker", async () => {
  const script = `navigator.serviceWorker.register('worker.js')`
  const [page, { seen }] = await show({ script, files: { 'worker.js': WORKER } })
  await page.until('navigator.serviceWorker.controller !== null && document.hasFocus()')
  browser.press('ctrl+F5')
  await becomes(() => seen('').length, 2)
  await page.until('navigator.serviceWorker.controller === null')
})

test('requests of a hidden tab ask for a sign-in once, when their tab is shown', async () => {
  const locked = { status: 401, headers: { 'WWW-Authenticate': 'Basic realm="files"' } }
  const script = `await new Promise(done => { document.onvisibilitychange = () => document.hidden && done() })
    return Promise.all(['one', 'two'].map(async name => (await fetch(name)).status))`
  const [, played] = await show({ script, files: { one: locked, two: locked } })
  await show({ html: '<title>other</title>' })
  await keepTrying('both are refused', () => played.seen('one').length && played.seen('two').length)
  await keepTrying('the other tab', async () => (await tabTitles(browser)).includes('[other]'))
  assert.equal(await browser.evaluate(`Boolean(${QUESTION})`), false)

  await browser.click('.tab-item.active', 2)
  await browser.until(
    `${QUESTION}?.innerText.includes('Sign in to 127.0.0.1') && document.activeElement.matches('input')`,
  )
  browser.type('ann\tsecret\n')
  assert.deepEqual(await played.report(), [200, 200])
  assert.equal(played.seen('one').at(-1)?.authorization, `Basic ${btoa('ann:secret')}`)
})

test('a hidden tab asks for a security key when it is shown, and leaves the other its keyboard', async () => {
  const script = `await new Promise(done => { document.onvisibilitychange = () => document.hidden && done() })
    const answer = navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } })
    // A page may say that it is shown, but that does not make it so.
    Object.defineProperty(document, 'hidden', { value: false })
    document.dispatchEvent(new Event('visibilitychange'))
    // The engine takes a moment to open its dialog.
    pause(1000).then(() => fetch('asked'))
    return answer.catch(({ name }) => name)`
  const played = stage.set({ script })
  // An address of numbers has no keys.
  const address = played.address.replace('127.0.0.1', 'localhost')
  await browser.launchAgain(address)
  await browser.findPage(address, `document.readyState === 'complete'`)
  const [page] = await show({ html: '<input id="field">' })
  await keepTrying('the question', () => played.seen('asked').length)
  await page.click('#field')
  browser.type('typed')
  await page.until(`field.value === 'typed'`)

  await browser.click('.tab-item.active', 2)
  await keepTrying('the answer', () => {
    browser.press('Escape')
    return played.seen('report').length
  })
  assert.equal(await played.report(), 'NotAllowedError')
})

test('a frame of a page that is still busy opening behind the shown tab can ask for a sign-in', async () => {
  const locked = { status: 401, headers: { 'WWW-Authenticate': 'Basic realm="frame"' } }
  const busy = stage.set({
    html: `<iframe src="locked"></iframe><script>for (const end = Date.now() + 1000; Date.now() < end; );</script>`,
    files: { locked },
  })
  const [page] = await show({ html: `<a href="${busy.address}">open</a>` })
  await page.click('a', 2)
  const opened = await browser.findPage(busy.address)
  await opened.until(`document.readyState !== 'loading'`)
  browser.press('ctrl+Tab')
  await answer('Sign in to 127.0.0.1', 'Escape')
})

test('a question for a sign-in goes with the frame or the page that needs it', async () => {
  const files = {
    locked: { status: 401, headers: { 'WWW-Authenticate': 'Basic realm="letters"' } },
    asker: `<script>fetch('locked')</script>`,
  }
  const [page] = await show({ html: '<iframe src="asker"></iframe>', files })
  const isAsked = `${QUESTION}?.innerText.includes('Sign in to 127.0.0.1')`
  await browser.until(isAsked)
  await page.evaluate(`document.querySelector('iframe').remove()`)
  await browser.until(`!${QUESTION}`)
  await page.evaluate(`void fetch('locked')`)
  await browser.until(isAsked)
  await page.evaluate(`location = 'next'`)
  await page.until(`location.pathname.endsWith('next') && document.hasFocus()`)
  assert.equal(await browser.evaluate(`Boolean(${QUESTION})`), false)
})

test('a redirect to another program asks, and leaves the page where it is', async () => {
  const files = { done: { status: 302, headers: { Location: 'editor://signed-in' } } }
  const [page, { address }] = await show({ html: '<a id="go" href="done"></a>', files })
  await page.click('#go')
  await answer('editor://signed-in', 'Escape')
  assert.equal(await page.evaluate('location.href'), address)
})

test('a frame starts no mail program unasked', async () => {
  await show({ html: '<iframe src="mailto:ann@example.com"></iframe>' })
  await answer('mailto:ann@example.com', 'Escape')
})

test('a page has its last word when its tab is closed', async () => {
  const [, played] = await show({ script: `onpagehide = () => report('goodbye')` })
  await browser.click('.tab-item.active', 2)
  assert.equal(await played.report(), 'goodbye')
})

test("a hung page ends with its tab, and its site's next tab works", async () => {
  const [, hung] = await show({
    script: `onload = () => setTimeout(() => { report('hanging'); for (;;); }, 500)`,
  })
  await hung.report()
  await browser.click('.tab-item.active', 2)
  const next = await stage.play({ script: `return 'works'` }, browser.launchAgain)
  assert.equal(await next.report(), 'works')
})

test('a page that hangs anew, and each time it has to go, lets go of the one that opened it', async () => {
  const hung = `<script>
    onbeforeunload = onpagehide = () => { for (;;); }
    setInterval(() => { navigator.sendBeacon('hanging'); for (;;); }, 500)</script>`
  const html = '<a id="go" href="hung" target="_blank" rel="opener">open</a>'
  const [page, { seen }] = await show({ html, files: { hung } })
  page.click('#go').catch(() => {})
  await keepTrying('the page hangs', () => seen('hanging').length)
  await browser.until(`document.activeElement.localName === 'controlledframe'`)
  await browser.evaluate('void (globalThis.hung = document.activeElement)')
  await browser.click('.tab-item.active', 2)
  await browser.until('!hung.isConnected')
  await page.until('document.hasFocus()')
})

test('what a page computes is not ended with the page that it has opened', async () => {
  const compute = `setTimeout(() => {
    navigator.sendBeacon('begun')
    for (const end = Date.now() + 3000; Date.now() < end; );
    navigator.sendBeacon('done')
  }, 500)`
  const files = { opened: `<title>opened</title><script>opener.eval(${JSON.stringify(compute)})</script>` }
  const html = '<a id="go" href="opened" target="_blank" rel="opener">open</a>'
  const [page, { seen }] = await show({ html, files })
  await page.click('#go')
  await keepTrying('the page computes', () => seen('begun').length)
  await browser.click('.tab-item.active', 2)
  await keepTrying('the work is done', () => seen('done').length)
})

test('a window is out of the way at once, though a page hangs, and its pages have their last word', async () => {
  const front = xdotool('getactivewindow')
  browser.press('ctrl+shift+n')
  await browser.findWindow(
    `corvellaWindow.start.args['window-id'] !== '1' && document.activeElement.id === 'tab-editor-input' && document.hasFocus()`,
  )
  const [, polite] = await show({ script: `onpagehide = () => report('goodbye')` })
  const hung = await stage.play(
    { script: `onload = () => setTimeout(() => { report('hanging'); for (;;); }, 500)` },
    browser.launchAgain,
  )
  await hung.report()
  browser.press('ctrl+shift+w')
  await keepTrying('the window behind has the keyboard', async () => xdotool('getactivewindow') === front)
  assert.equal(await browser.countWindows(), 2)
  assert.equal(await polite.report(), 'goodbye')
  await keepTrying('one window', async () => (await browser.countWindows()) === 1)
})

test('a middle click opens its tab behind the shown one, with the address that it ends at', async () => {
  const files = { away: { status: 302, headers: { Location: 'OTHER/there' } }, there: '<title>there</title>' }
  const [page] = await show({ html: '<title>here</title><a id="go" href="away"></a>', files })
  await page.click('#go', 2)
  await becomes(
    async () => (await tabTitles(browser)).filter(title => /here/.test(title)),
    ['[here]', 'there'],
  )
  browser.press('ctrl+Tab')
  await browser.until(`/^localhost.*there$/.test(document.getElementById('omnibox-display').textContent)`)
})

test('a receipt behind the shown tab is printed when its tab is shown, and closes only then', async () => {
  const receipt = `<title>receipt</title><script>
    onbeforeprint = () => report('is printed')
    function finish() {
      print()
      close()
      document.dispatchEvent(new Event('visibilitychange'))
      document.title = 'waits'
    }</script>`
  const [page, played] = await show({
    html: '<title>shop</title><a id="go" href="receipt"></a>',
    files: { receipt },
  })
  const tabs = async () => (await tabTitles(browser)).filter(title => /shop|receipt|waits/.test(title))
  await page.click('#go', 2)
  // A new window's first scripts can be ahead of the browser's, which tell the title.
  await becomes(tabs, ['[shop]', 'receipt'])
  const behind = await browser.findPage('/receipt')
  await behind.evaluate('finish()')
  await becomes(tabs, ['[shop]', 'waits'])
  assert.equal(played.seen('report').length, 0)

  browser.press('ctrl+Tab')
  assert.equal(await played.report(), 'is printed')
  await keepTrying('the dialog and its tab have gone', async () => {
    browser.press('Escape')
    return (await tabs()).length === 1
  })
})

test('a page is printed without its frame of another site, by a button of its own and by the browser', async () => {
  const inner = '<script>onload = () => report("is there")</script>'
  const [page, played] = await show({
    // The second frame's address has no site: it is in the page's own process, which can't read it either.
    html: `<title>paper</title><iframe src="OTHER/inner"></iframe><iframe src="data:text/html,near"></iframe>
      <button onclick="print()">Print</button>
      <button id="late" onclick="const frame = document.createElement('iframe'); frame.src = 'OTHER/inner'; late.replaceWith(frame); print()">
        One more</button>`,
    files: { inner },
  })
  assert.equal(await played.report(), 'is there')
  const expression = `String([...document.querySelectorAll('iframe')].map(frame => frame.checkVisibility({ visibilityProperty: true })))`
  async function shown(): Promise<unknown> {
    // While a page prints, no promise in it is kept.
    const answer = await page.command('Runtime.evaluate', { expression })
    return (answer as { result: { value: unknown } }).result.value
  }
  const ways: [print: () => unknown, onPaper: string][] = [
    [() => page.click('button'), 'false,true'],
    [() => browser.press('ctrl+p'), 'false,true'],
    [() => page.click('#late'), 'false,true,false'],
  ]
  for (const [print, onPaper] of ways) {
    await print()
    await becomes(shown, onPaper)
    // The engine's dialog asks for a file's name only once its preview is there.
    await keepTrying('the page can be saved', () => {
      browser.press('Return')
      return xdotool('getactivewindow', 'getwindowname').trim() === 'Save File'
    })
    await keepTrying('the dialogs have gone, and the frames are back', async () => {
      browser.press('Escape')
      return (await shown()) === onPaper.replaceAll('false', 'true')
    })
  }
})
