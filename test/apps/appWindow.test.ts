import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { isAlive } from '../../main/startup/profile.ts'
import { openWeb, withFakeDevices } from '../sites/support.ts'
import { startBrowser, xdotool } from '../support/browser.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { invoke } from '../support/ipc.ts'
import { showsTabs, tabTitles } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { APP_ID, IS_BROWSER_WINDOW, profileWith, shown } from './support.ts'

const posted: string[] = []
let hasPassed = false
let finishFile = () => {}
const web = await openWeb((request, response) => {
  const { url = '', method, headers } = request
  if (url === '/worker.js') response.setHeader('Content-Type', 'text/javascript')
  if (url === '/app/file') response.setHeader('Content-Disposition', 'attachment; filename=report.txt')
  if (url === '/app/long') {
    response.writeHead(200, { 'Content-Disposition': 'attachment; filename=long.txt' }).write('half')
    finishFile = () => response.end()
    return undefined
  }
  if (url === '/app/report.pdf') response.setHeader('Content-Type', 'application/pdf')
  if (url === '/app/login') response.writeHead(302, { Location: `${web.origin('login')}/` })
  if (url === '/app/secret' && !headers.authorization)
    response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="secrets"' })
  if (url === '/app/passing') response.setHeader('Cache-Control', 'no-store')
  if (url === '/app/dead' || (url === '/app/passing' && hasPassed)) return void response.destroy()
  if (method === 'POST') request.on('data', data => posted.push(String(data)))
  if (url !== '/worker.js') return PAGES[url] ?? ''
  response.end(WORKER)
  return undefined
})
const WORKER = `onfetch = event => {
  const html = { headers: { 'Content-Type': 'text/html' } }
  if (event.request.url.endsWith('/outer')) event.respondWith(new Response('<title>from the worker</title>', html))
}`
const site = web.origin('notes')
const login = web.origin('login')
const MICROPHONE = `navigator.mediaDevices.getUserMedia({ audio: true })
  .then(() => { document.title = 'heard' }, error => { document.title = error.name })`
const PAGES: Record<string, string> = {
  '/app/': `<a id=outer href=/outer>outer</a> <a id=login href=login>login</a>
    <a id=window href=three target=_blank>three</a> <a id=file href=file>file</a> <input id=upload type=file>
    <button id=popup onclick="open('${login}/popup', 'sign-in', 'width=500,height=400')">Sign in</button>
    <form method=post action=receipt target=_blank><input name=order value=7><button id=receipt>receipt</button></form>
    <button id=note onclick="open('note', 'note', 'width=500,height=400')">note</button>
    <button id=ask onclick="document.title = confirm('Sure?')">ask</button>
    <button id=microphone onclick="${MICROPHONE}">microphone</button>
    <button id=full onclick="document.body.requestFullscreen()">full</button> <h1>Notes</h1>
    <script>
      onmessage = ({ data, source }) => { document.title = data; source.postMessage('welcome', '*') }
      onkeydown = event => { document.title = event.key; event.preventDefault() }
    </script>`,
  '/app/passing': '<a id=further href=further>further</a>',
  '/': `<form action=/session method=post><input name=user value=ada><button id=send>send</button></form>`,
  '/session': `<a id=back href=${site}/app/>back</a>`,
  '/popup': `<script>opener.postMessage('signed in', '*'); onmessage = ({ data }) => data === 'welcome' && close()</script>`,
}

const userDataPath = profileWith({ startUrl: `${site}/app/`, themeColor: '#204080' })
const options = {
  userDataPath,
  args: [`--app-id=${APP_ID}`],
  environment: withFakeDevices(),
  isReady: `document.querySelector('.as-name')`,
}
const browser = await startBrowser(options)
after(async () => {
  await browser.close()
  web.close()
})

const page = await browser.findPage('/app/')
const IS_MAXIMIZED = `matchMedia('(display-state: maximized)').matches`
const isLoaded = `document.readyState === 'complete' && document.hasFocus()`
const title = () => page.evaluate<string>('document.title')
const host = () => shown(browser, '.as-host')

test('the window has one bar, in the colour of the app, and is its own in the task bar', async () => {
  await page.until(isLoaded)
  assert.equal(await browser.countWindows(), 1)
  assert.equal(
    await browser.evaluate(`getComputedStyle(document.getElementById('bar')).backgroundColor`),
    'rgb(32, 64, 128)',
  )
  await becomes(
    () => page.evaluate('[innerWidth, innerHeight]'),
    await browser.evaluate('[innerWidth, innerHeight - 38]'),
  )
  const property = (name: string) =>
    execFileSync('xprop', ['-id', xdotool('getactivewindow').trim(), name], { encoding: 'utf8' })
  await becomes(() => property('WM_CLASS').includes(`"Corvella.App.${APP_ID}"`), true)
  // At first the title holds the mark by which the layer finds the window.
  await becomes(() => property('_NET_WM_NAME').includes('Notes"'), true)

  await browser.click('#maximize-button')
  await browser.until(IS_MAXIMIZED)
  await browser.click('#maximize-button')
  await browser.until(`matchMedia('(display-state: normal)').matches && outerWidth === 1100`)
  // The bar is the window's handle.
  const [x = 0, y = 0] = await browser.evaluate<number[]>('[screenX, screenY]')
  for (const isMaximized of [true, false]) {
    xdotool('mousemove', isMaximized ? x + 400 : 400, isMaximized ? y + 20 : 15)
    xdotool('click', '--repeat', 2, '--delay', 60, 1)
    await browser.until(`${IS_MAXIMIZED} === ${isMaximized}`)
  }
  await browser.until('outerWidth === 1100')
  // Its buttons leave the keyboard to the page, which has it again when the window comes back.
  await browser.click('#minimize-button')
  await browser.until(`matchMedia('(display-state: minimized)').matches`)
  xdotool('search', '--class', 'Corvella.App', 'windowactivate', '--sync')
  await page.until('document.hasFocus()')
})

test('with no browser window open the app asks, signs in, downloads and uploads', async () => {
  await page.click('#ask')
  await browser.until(`document.activeElement?.closest('.page-dialog')`)
  browser.press('Return')
  await becomes(title, 'true')
  await page.until('document.hasFocus()')

  const path = join(userDataPath, 'report.txt')
  await page.click('#file')
  assert.match(await answerSaveDialog(browser, path), /report/)
  await keepTrying('the download', () => existsSync(path))

  await page.evaluate(`location.href = 'long'`)
  await answerSaveDialog(browser, join(userDataPath, 'long.txt'))
  await browser.click('#close-button')
  await browser.until(`document.querySelector('dialog[open]')?.innerText.includes('downloaded')`)
  browser.press('Escape')
  await browser.until(`!document.querySelector('dialog[open]')`)
  finishFile()

  await page.click('#upload')
  await browser.until(`document.querySelector('.file-chooser')?.contains(document.activeElement)`)
  browser.press('ctrl+w', 'Escape')
  await browser.until(`!document.querySelector('.file-chooser')`)

  await page.evaluate(`location.href = 'secret'`)
  await browser.until(`document.activeElement?.id === 'username'`)
  browser.type('ada\tsecret\n')
  await page.until(`location.pathname === '/app/secret' && document.readyState === 'complete'`)
  browser.press('alt+Left')
  await page.until(`location.pathname === '/app/' && ${isLoaded}`)
})

test('a page that can not be had is told of, and is nothing to go back to', async () => {
  await page.click('h1')
  await page.evaluate(`location.href = 'dead'`)
  await page.until(`location.pathname.endsWith('/error/index.html') && ${isLoaded}`)
  assert.equal(await host(), undefined)
  browser.press('alt+Left')
  await page.until(`location.pathname === '/app/' && ${isLoaded}`)
})

test('Back to a page that can not be had any more keeps what comes after it', async () => {
  const shows = (path: string) => page.until(`location.pathname.endsWith('${path}') && ${isLoaded}`)
  await page.click('h1')
  await page.evaluate(`location.href = 'passing'`)
  await shows('/app/passing')
  await page.click('#further')
  await shows('/app/further')
  hasPassed = true
  for (const [key, path] of [
    ['alt+Left', '/error/index.html'],
    ['alt+Right', '/app/further'],
    ['alt+Left', '/error/index.html'],
    ['alt+Left', '/app/'],
  ] as const) {
    browser.press(key)
    await shows(path)
  }
})

test('a PDF is shown by the browser, as the app that it belongs to, and left with one step', async () => {
  await page.click('h1')
  await page.evaluate(`location.href = 'report.pdf'`)
  // A damaged one is offered as a file.
  const path = join(userDataPath, 'report.pdf')
  await answerSaveDialog(browser, path)
  await keepTrying('the download', () => existsSync(path))
  await page.until(`location.pathname.endsWith('/pdfViewer/index.html') && ${isLoaded}`)
  assert.equal(await host(), undefined)
  browser.press('alt+Left')
  await page.until(`location.pathname === '/app/' && ${isLoaded}`)
})

test('a sign-in leads through other sites and back, with their hosts in the bar', async () => {
  assert.equal(await host(), undefined)
  await page.click('#login')
  await becomes(host, `Not secure \u00b7 ${new URL(login).host}`)
  await page.until(isLoaded)
  await page.click('#send')
  await page.until(`location.pathname === '/session' && ${isLoaded}`)
  assert.deepEqual(posted, ['user=ada'])
  await page.click('#back')
  await becomes(host, undefined)
})

test('a sign-in in a pop-up talks to the app and closes itself', async () => {
  await page.until(isLoaded)
  await page.click('#popup')
  await becomes(title, 'signed in')
  await browser.until(
    `!document.querySelector('.popup-edge') && document.querySelectorAll('controlledframe').length > 0`,
  )
  await page.until('document.hasFocus()')
})

test('the answer to a form that wants a window stands above the app, and the form is sent whole', async () => {
  posted.length = 0
  await page.click('#receipt')
  const receipt = await browser.findPage('/app/receipt')
  await receipt.until(isLoaded)
  assert.deepEqual(posted, ['order=7'])
  assert.equal(await browser.countWindows(), 1)
  browser.press('ctrl+w')
  await page.until('document.hasFocus()')
})

test("the keys of the browser are the page's", async () => {
  for (const key of ['t', 'n', 'l', 'f']) {
    browser.press(`ctrl+${key}`)
    await becomes(title, key)
  }
  assert.equal(await browser.countWindows(), 1)
  await page.click('#full')
  await page.until(
    `innerWidth === ${await browser.evaluate('screen.width')} && innerHeight === ${await browser.evaluate('screen.height')}`,
  )
  await becomes(() => shown(browser, '#bar'), undefined)
  await page.evaluate('document.exitFullscreen()')
  await browser.until(`document.getElementById('bar').checkVisibility()`)
})

test('a question stands in the bar once nobody is typing, and what is allowed holds in tabs too', async () => {
  const isAsked = `document.querySelector('.as-perm:not([hidden]) .primary:not([aria-disabled])') === document.activeElement`
  await page.click('#microphone')
  await browser.until(isAsked)
  assert.match((await shown(browser, '.as-perm'))!, /notes\.localhost:\d+ wants to use your microphone/)
  browser.press('Escape')
  await becomes(title, 'NotAllowedError')

  await page.evaluate(`setTimeout(() => ${MICROPHONE}, 500)`)
  xdotool('type', '--delay', 100, 'to whom is this typed')
  await becomes(title, 'd')
  await browser.until(isAsked)
  browser.press('Escape')
  await becomes(title, 'NotAllowedError')

  await page.click('#full')
  await page.until('document.fullscreenElement')
  await page.evaluate(`${MICROPHONE}; 0`)
  await browser.until(isAsked)
  await page.evaluate('location.reload()')
  await becomes(() => shown(browser, '.as-perm'), undefined)
  await page.until(isLoaded)

  await page.click('#microphone')
  await browser.until(isAsked)
  browser.press('Return')
  await becomes(title, 'heard')
})

test('a link that wants a window gets one of the same app', async () => {
  await page.click('#window')
  const other = await browser.findPage('/app/three')
  await other.until(isLoaded)
  assert.equal(await browser.countWindows(), 2)
  browser.press('ctrl+w')
  await becomes(browser.countWindows, 1)
})

test('a link out of the app opens one tab, also one that a service worker would answer', async () => {
  await page.evaluate(`navigator.serviceWorker.register('/worker.js')
    .then(() => navigator.serviceWorker.ready).then(() => 0)`)
  await page.click('#outer')
  const window = await browser.findWindow(IS_BROWSER_WINDOW)
  await showsTabs(window, '[from the worker]')
  assert.equal(await page.evaluate('location.pathname'), '/app/')

  const tab = await window.findPage('/outer')
  await tab.evaluate(`${MICROPHONE}; 0`)
  await showsTabs(window, '[heard]')
  const zoom = await tab.evaluate<number>('devicePixelRatio')
  xdotool('search', '--class', 'Corvella.App', 'windowactivate', '--sync')
  await page.click('h1')
  browser.press('ctrl+plus')
  await tab.until(`devicePixelRatio > ${zoom}`)
  await page.wheel('h1', 2, 'ctrl')
  await tab.until(`devicePixelRatio <= ${zoom}`)

  await page.click('#note')
  const note = await browser.findPage('/app/note')
  await note.evaluate(`location.href = '/outer'`)
  await showsTabs(window, 'heard', '[from the worker]')
  assert.equal(await note.evaluate('location.pathname'), '/app/note')
  await note.evaluate('setTimeout(close)')
})

test('a web page and the bar have no more rights than they need', async () => {
  for (const name of ['quit', 'apps:list', 'newWindow', 'settingChanged'])
    await assert.rejects(invoke(browser, name), /not accepted/, name)
})

test('browser and app go on without one another, and the last window ends the program', async () => {
  const window = await browser.findWindow(IS_BROWSER_WINDOW)
  await window.evaluate(`corvellaWindow.endpoint.send('close')`)
  await becomes(browser.countWindows, 1)
  await browser.click('.as-end')
  const next = await browser.findWindow(IS_BROWSER_WINDOW)
  await becomes(() => tabTitles(next), ['[notes/app/]'])

  await browser.evaluate('moveTo(200, 100)')
  await browser.until('screenX === 200')
  await browser.evaluate(`corvellaWindow.endpoint.invoke('maximize')`)
  await browser.until(IS_MAXIMIZED)
  await browser.evaluate(`corvellaWindow.endpoint.send('close')`)
  await becomes(browser.countWindows, 1)
  await next.evaluate(`corvellaWindow.endpoint.send('close')`)
  await keepTrying('the end of the program', () => !isAlive(browser.processId!))
  const tabs = readFileSync(join(userDataPath, 'sessionRestore.json'), 'utf8')
  for (const name of ['/outer', '/app/']) assert.ok(tabs.includes(site + name), name)
})

test('a window that was closed maximised comes back so, and from there to its place', async () => {
  const again = await startBrowser(options)
  await again.until(`document.body.classList.contains('maximized')`)
  await again.click('#maximize-button')
  await again.until('screenX === 200 && screenY === 100 && outerWidth === 1100')
  await again.close()
})
