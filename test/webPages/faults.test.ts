import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { listen } from '../support/listen.ts'
import { showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { keepTrying } from '../support/wait.ts'
import { openStage, type Stage } from './stage.ts'

const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="16" height="16"/></svg>'
const HANGS = `<script>setInterval(() => { navigator.sendBeacon('hanging'); for (;;); }, 500)</script>`
const STORED_ICONS = `Object.keys(JSON.parse(localStorage.corvBookmarksBarFavicons ?? '{}')).join()`

let stage: Stage
let browser: Browser

before(async () => {
  stage = await openStage()
  // A language that is no text must not end the start.
  browser = await startBrowser({ settings: { userSelectedLanguage: 3 } })
})

after(async () => {
  await browser?.close()
  stage.close()
})

test('a missing file says so', async () => {
  await typeAddress(browser, 'file:///no/such/page.html')
  await showsTabs(browser, '[File not found]')
})

test("a developer's own server on this computer needs no certificate that others vouch for", async () => {
  const [keyFile, certificate] = ['key.pem', 'certificate.pem'].map(name => join(browser.userDataPath, name))
  const request = ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=example.com', '-days', '2']
  execFileSync('openssl', [...request, '-keyout', keyFile!, '-out', certificate!], { stdio: 'ignore' })
  const files = { key: readFileSync(keyFile!), cert: readFileSync(certificate!) }
  const { port, close } = await listen(
    createSecureServer(files, ({ url }, response) => {
      const page = `<title>own</title><script>fetch('data').then(() => { document.title += ' site' })</script>`
      response.setHeader('Content-Type', 'text/html').end(url === '/' ? page : '')
    }),
  )
  await typeAddress(browser, `https://localhost:${port}`)
  await showsTabs(browser, '[own site]')
  // It leads to this computer, and yet is no name of it.
  await typeAddress(browser, `https://0.0.0.0:${port}`)
  await showsTabs(browser, '[This website is not available]')
  close()
})

test('a page comes back after its server was away, where its worker leaves loads to the network', async () => {
  const worker = 'onactivate = event => event.waitUntil(clients.claim()); onfetch = () => {}'
  const register = `<title>shop</title><script>
    navigator.serviceWorker.register('/worker').then(() => navigator.serviceWorker.ready).then(() => { document.title = 'ready' })
  </script>`
  const serve = (port = 0) => {
    const server = createServer(({ url }, response) => {
      const isWorker = url === '/worker'
      response
        .setHeader('Content-Type', isWorker ? 'text/javascript' : 'text/html')
        .end(isWorker ? worker : register)
    })
    return listen(server, port)
  }
  const { port, close } = await serve()
  await typeAddress(browser, `localhost:${port}/shop`)
  await showsTabs(browser, '[ready]')
  close()
  browser.press('F5')
  await showsTabs(browser, '[An error occurred]')
  const server = await serve(port)
  browser.press('F5')
  await showsTabs(browser, '[ready]')
  server.close()
})

test('a typed address that is sent on to no page leaves the address of the page that stays', async () => {
  const files = { away: { status: 302, headers: { Location: 'nothing' } }, nothing: { status: 204 } }
  const { address, seen } = stage.set({ html: '<title>stays</title>', files })
  await visit(browser, address)
  await typeAddress(browser, `${address.replace('127.0.0.1', 'localhost')}away`)
  await keepTrying('the last request', () => seen('nothing').length)
  await browser.until(`document.getElementById('omnibox-display').textContent.includes('127.0.0.1')`)
})

test('a page that hangs is left by a typed address', async () => {
  const script = `await new Promise(done => { onload = done })
    await pause(500)
    const request = new XMLHttpRequest()
    request.open('GET', 'hanging', false)
    request.send()
    for (;;);`
  const { address, seen } = stage.set({ script, files: { next: '<title>next</title>' } })
  await typeAddress(browser, address)
  await keepTrying('the page hangs', () => seen('hanging').length)
  await typeAddress(browser, `${address}next`)
  await showsTabs(browser, '[next]')
})

test('a page that hangs again and again is left by a typed address and by Back, and the keyboard goes along', async () => {
  const files = { hung: `<title>hung</title>${HANGS}`, next: '<title>next</title>' }
  const { address, seen } = stage.set({ html: '<title>before</title>', files })
  await visit(browser, address)
  await typeAddress(browser, `${address}hung`)
  await keepTrying('the page hangs', () => seen('hanging').length)
  await typeAddress(browser, `${address}next`)
  await showsTabs(browser, '[next]')
  const before = seen('hanging').length
  browser.press('alt+Left')
  await keepTrying('the page hangs anew', () => seen('hanging').length > before)
  await browser.click('#back-button')
  await showsTabs(browser, '[before]')
})

test("Back reaches a site whose worker has kept a hung page's process", async () => {
  const headers = { 'Content-Type': 'text/javascript' }
  const worker = { headers, body: 'onfetch = event => event.respondWith(fetch(event.request))' }
  const register = `<script>navigator.serviceWorker.register('worker.js')</script>`
  const files = { 'worker.js': worker, hung: `<title>hung</title>${HANGS}` }
  const { address, seen } = stage.set({ html: `<title>calm</title>${register}`, files })
  const page = await visit(browser, address)
  await page.evaluate('navigator.serviceWorker.ready.then(() => true)')
  await typeAddress(browser, `${address}hung`)
  await keepTrying('the page hangs', () => seen('hanging').length)
  await visit(browser, address.replace('127.0.0.1', 'localhost'))
  const before = seen('hanging').length
  await browser.click('#back-button')
  await keepTrying('the page runs anew', () => seen('hanging').length > before)
})

test('Escape keeps a page that hangs, and its address, also when the next one has been fetched', async () => {
  let isFetched = false
  const next = {
    // Once the next page is there, a page that hangs is given only a moment more.
    get body() {
      isFetched = true
      setImmediate(() => browser.press('Escape'))
      return '<title>next</title>'
    },
  }
  const { address, seen } = stage.set({ files: { next }, html: `<title>stays</title>${HANGS}` })
  await typeAddress(browser, address)
  await keepTrying('the page hangs', () => seen('hanging').length)
  const stays = async () => {
    await browser.until(`document.getElementById('omnibox-display').textContent === '${address.slice(7)}'`)
    await showsTabs(browser, '[stays]')
  }
  await typeAddress(browser, `${address}next`)
  browser.press('Escape')
  await stays()
  isFetched = false
  await typeAddress(browser, `${address}next`)
  await keepTrying('the next page has been fetched', () => isFetched)
  await stays()
})

test('a page works on while the server of the next one is awaited, and is left when it hangs later', async () => {
  const { address, seen } = stage.set({
    html: `<title>works</title><script>
      setTimeout(() => {
        for (const end = Date.now() + 2500; Date.now() < end; );
        navigator.sendBeacon('saved')
      }, 2500)</script>`,
    files: { next: '<title>next</title>' },
  })
  const { port, close } = await listen(createServer(() => {}))
  await visit(browser, address)
  await typeAddress(browser, `http://127.0.0.1:${port}`)
  await keepTrying('the page has saved', () => seen('saved').length)
  browser.press('Escape')
  await browser.until(`document.getElementById('omnibox-display').textContent === '${address.slice(7)}'`)
  close()
  const page = await browser.findPage(address)
  await page.evaluate('void setTimeout(() => { for (;;); })')
  await typeAddress(browser, `${address}next`)
  await showsTabs(browser, '[next]')
})

test('clearing the history drops the icons of sites without a bookmark', async () => {
  const html = '<title>site</title><link rel="icon" href="icon.svg">'
  const { address } = stage.set({ html, files: { 'icon.svg': ICON } })
  await browser.launchAgain(address.replace('127.0.0.1', 'localhost'))
  await browser.until(`${STORED_ICONS}.includes('localhost')`)
  await browser.launchAgain(address)
  await browser.until(`${STORED_ICONS}.includes('127.0.0.1')`)
  // A visit that is told only after the clearing stays in the history, and its icon with it.
  const { pathname } = new URL(address)
  await keepTrying('both visits are kept', async () => {
    const places = await invoke<{ url: string }[]>(browser, 'placesRequest', { action: 'getAllPlaces' })
    return places.filter(({ url }) => url.endsWith(pathname)).length === 2
  })
  browser.press('ctrl+d')
  await browser.until(`document.activeElement?.className === 'tag-input'`)
  browser.press('Escape')
  await browser.until(`document.activeElement?.className !== 'tag-input'`)
  await typeAddress(browser, '!clearhistory')
  await browser.click('.dialog-buttons button:last-child')
  await browser.until(`${STORED_ICONS} === '${stage.address}'`)
})

test('a window whose own page crashes comes back with its tabs, each time', async () => {
  for (const title of ['keptOnce', 'keptTwice']) {
    const { seen } = await stage.play({ html: `<title>${title}</title>` }, browser.launchAgain)
    const isKept = `document.querySelector('.tab-item.active .title').textContent === '${title}'`
    await browser.until(`window.isOld = ${isKept}`)
    await keepTrying('the tab is saved', () =>
      readFileSync(join(browser.userDataPath, 'sessionRestore.json')).includes(title),
    )
    await browser.kill('window')
    await keepTrying('the page loads anew', () => seen('').length > 1)
    await browser.findWindow(`!window.isOld && ${isKept}`)
    assert.equal(await browser.countWindows(), 1)
    await browser.until(`!document.hasFocus() && document.activeElement.matches('controlledframe')`)
    browser.press('ctrl+l')
    browser.type('typed on')
    await browser.until(`document.getElementById('tab-editor-input').value === 'typed on'`)
    browser.press('Escape')
  }
})

test('a text half typed into the address bar outlives a crash of the window, and is typed on', async () => {
  const holds = (text: string) =>
    browser.until(`document.activeElement.value === '${text}' && document.hasFocus() && !globalThis.isOld`)
  browser.press('ctrl+l')
  browser.type('half a')
  await holds('half a')
  await browser.evaluate('globalThis.isOld = true')
  await browser.kill('window')
  await holds('half a')
  browser.type(' text')
  await holds('half a text')
  browser.press('Escape')
  await browser.until(`document.activeElement?.localName === 'controlledframe'`)
})

test('two windows whose pages crash at the same moment keep their own tabs', async () => {
  const { address } = stage.set({ html: '<title>first</title>', files: { other: '<title>second</title>' } })
  await visit(browser, address)
  browser.press('ctrl+shift+n')
  const second = await browser.findWindow(
    `corvellaWindow.start.args['window-id'] === '2' && document.activeElement.id === 'tab-editor-input' && document.hasFocus()`,
  )
  browser.type(`${address}other`)
  browser.press('Return')
  await showsTabs(second, '[second]')
  await keepTrying('the tab is saved', () =>
    readFileSync(join(browser.userDataPath, 'sessionRestore.json')).includes('second'),
  )
  for (const window of [browser, second]) await window.evaluate('globalThis.isOld = true')
  second.crash()
  await browser.kill('window')
  for (const [window, title, isInFront] of [
    [browser, 'first', false],
    [second, 'second', true],
  ] as const) {
    await window.until(
      `!globalThis.isOld && document.querySelector('.tab-item.active .title')?.textContent === '${title}'`,
    )
    await window.until(`document.body.classList.contains('focused') === ${isInFront}`)
  }
})
