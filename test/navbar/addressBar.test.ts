import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { findChromium } from '../../platform/engine/executable.ts'
import { type Browser, freePort, keepTrying, startBrowser, xdotool } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { editAddress, openTab, typeAddress, visit } from '../support/tabs.ts'
import { nextEvent } from '../support/wait.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-address-'))
let wasAskedOnce = false
let answerLate: (() => void) | undefined
const server = createServer(async (request, response) => {
  if (request.url === '/never' || (request.url === '/once' && wasAskedOnce)) return
  wasAskedOnce ||= request.url === '/once'
  if (request.url === '/late')
    await new Promise<void>(resolve => {
      answerLate = resolve
    })
  response.setHeader('Content-Type', 'text/html')
  response.setHeader('Cache-Control', 'no-store')
  response.end(`<!doctype html><title>${request.url}</title>
    ${request.url === '/returns' ? '<script>history.back()</script>' : ''}
    <input autofocus oninput="document.title = value" onblur="dataset.isLeft = true"
      style="position: fixed; inset: 0">`)
})
const { port, close } = await listen(server)

let browser: Browser
/** How often somebody has tried to speak HTTPS with the server, which it can't. */
let secureTries = 0
/** Until then it leaves the next ones without an answer. */
let refusal: Promise<void> | undefined

/** An engine that finds every example site on this computer. */
function engineWithSites(): string {
  const file = join(folder, 'chromium.sh')
  const addRule = 's/^--host-resolver-rules=.*/&,MAP *.example.com 127.0.0.1/'
  writeFileSync(
    file,
    `#!/bin/bash
for argument; do set -- "$@" "$(sed '${addRule}' <<< "$argument")"; shift; done
exec '${findChromium()}' "$@"
`,
  )
  chmodSync(file, 0o755)
  return file
}

const titleIs = (title: string) =>
  browser.until(`document.querySelector('.tab-item.active .title').textContent === ${JSON.stringify(title)}`)

const field = `document.getElementById('tab-editor-input')`
const selectedText = `${field}.value.slice(${field}.selectionStart, ${field}.selectionEnd)`

const pathIs = (path: string) =>
  browser.until(`document.getElementById('omnibox-path').textContent === ${JSON.stringify(path)}`)

const open = (address: string) => typeAddress(browser, address)

before(async () => {
  server.on('clientError', async (_, socket) => {
    secureTries++
    await refusal
    socket.destroy()
  })
  browser = await startBrowser({
    userDataPath: join(folder, 'profile'),
    environment: { CORVELLA_CHROMIUM: engineWithSites() },
  })
})

after(async () => {
  await browser?.close()
  close()
  removeFolder(folder)
})

test('a site without HTTPS opens after one try, and at once the next time', async () => {
  await open(`plain.example.com:${port}/first`)
  await titleIs('/first')
  assert.deepEqual(
    await browser.evaluate(
      `['host', 'path'].map(part => document.getElementById('omnibox-' + part).textContent)`,
    ),
    [`plain.example.com:${port}`, '/first'],
  )
  assert.equal(await browser.evaluate(`document.getElementById('omnibox-icon').title`), 'Not secure')

  const tries = secureTries
  assert.ok(tries > 0)
  await open(`plain.example.com:${port}/second`)
  await titleIs('/second')
  assert.equal(secureTries, tries)
})

test('Back and Forward pass the try over HTTPS', async () => {
  await open(`http://localhost:${port}/before`)
  await titleIs('/before')
  await open(`other.example.com:${port}/after`)
  await titleIs('/after')
  await browser.click('#back-button')
  await titleIs('/before')
  await browser.click('#forward-button:enabled')
  await titleIs('/after')
})

test('Back keeps the page while the next one is tried over HTTPS or HTTP', async () => {
  await openTab(browser, `http://localhost:${port}/before`)
  await titleIs('/before')
  let refuse = () => {}
  refusal = new Promise(resolve => {
    refuse = resolve
  })
  const tries = secureTries
  await open(`secure.example.com:${port}/after`)
  await keepTrying('a try over HTTPS', () => secureTries > tries)
  browser.press('alt+Left')
  await pathIs('/before')
  refuse()

  await open(`http://localhost:${port}/next`)
  await titleIs('/next')
  await open(`insecure.example.com:${port}/late`)
  const answer = await keepTrying('a try over HTTP', () => answerLate)
  await browser.click('#back-button:enabled')
  await pathIs('/next')
  answer()
  await browser.click('#back-button:enabled')
  await titleIs('/before')
})

test('a site where nobody answers for HTTPS is soon asked over HTTP', async () => {
  await openTab(browser, `http://localhost:${port}/before`)
  await titleIs('/before')
  refusal = new Promise(() => {})
  await open(`silent.example.com:${port}/after`)
  await titleIs('/after')
  refusal = undefined
  await browser.click('#back-button:enabled')
  await titleIs('/before')
})

test('Escape and F5 also act at the moment in which a site has refused HTTPS', async () => {
  await openTab(browser, `http://localhost:${port}/before`)
  await titleIs('/before')
  const pressAtRefusal = async (key: string) => {
    const [, socket] = await nextEvent(server, 'clientError')
    await nextEvent(socket as Socket, 'close')
    browser.press(key)
  }
  const isStopped = pressAtRefusal('Escape')
  await open(`stopped.example.com:${port}/late`)
  await isStopped
  await pathIs('/before')

  pressAtRefusal('F5')
  await open(`reloaded.example.com:${port}/after`)
  await titleIs('/after')
  await browser.click('#back-button:enabled')
  await titleIs('/before')
})

test('while a site is tried over HTTP, Escape keeps the page before and F5 asks the site again', async () => {
  await openTab(browser, `http://localhost:${port}/before`)
  await titleIs('/before')
  const isAsked = async () => {
    const answer = await keepTrying('a try over HTTP', () => answerLate)
    answerLate = undefined
    return answer
  }
  answerLate = undefined
  await open(`slow.example.com:${port}/late`)
  await isAsked()
  browser.press('Escape')
  await pathIs('/before')

  await open(`slower.example.com:${port}/late`)
  await isAsked()
  browser.press('F5')
  const answer = await isAsked()
  answer()
  await titleIs('/late')
})

test('the try over HTTPS is nothing to go back to in a new tab', async () => {
  await openTab(browser, `third.example.com:${port}/only`)
  await titleIs('/only')
  await open(`http://localhost:${port}/next`)
  await titleIs('/next')
  await browser.click('#back-button:enabled')
  await titleIs('/only')
  await browser.until(
    `document.getElementById('back-button').disabled && !document.getElementById('forward-button').disabled`,
  )
})

test('Back to a page that can not be reached keeps what comes after it', async () => {
  const dead = `http://localhost:${await freePort()}/dead`
  for (const [address, title] of [
    [`http://localhost:${port}/before`, '/before'],
    [dead, 'An error occurred'],
    [`http://localhost:${port}/further`, '/further'],
  ] as const) {
    await open(address)
    await titleIs(title)
  }
  browser.press('alt+Left')
  await titleIs('An error occurred')
  await browser.click('#forward-button:enabled')
  await titleIs('/further')
})

test('a site that was down is asked over HTTPS again by a reload', async () => {
  const dead = await freePort()
  await open(`restarted.example.com:${dead}/`)
  await titleIs('An error occurred')
  let isAsked = false
  const restarted = createServer((_, response) => response.end('<title>up again</title>'))
  restarted.on('clientError', (_, socket) => {
    isAsked = true
    socket.destroy()
  })
  const { close: end } = await listen(restarted, dead)
  browser.press('F5')
  await titleIs('up again')
  assert.ok(isAsked)
  end()
})

test('Back and Forward keep the pages around one whose server has ended since', async () => {
  const passing = createServer((_, response) => {
    response.setHeader('Cache-Control', 'no-store')
    response.end('<title>passing</title>')
  })
  const { port: passingPort, close: end } = await listen(passing)
  for (const [address, title] of [
    [`http://localhost:${port}/before`, '/before'],
    [`http://localhost:${passingPort}/`, 'passing'],
    [`http://localhost:${port}/further`, '/further'],
  ] as const) {
    await open(address)
    await titleIs(title)
  }
  end()
  for (const [button, title] of [
    ['back', 'An error occurred'],
    ['forward', '/further'],
    ['back', 'An error occurred'],
    ['back', '/before'],
  ] as const) {
    await browser.click(`#${button}-button:enabled`)
    await titleIs(title)
  }
})

test('Back passes what a page has added by itself, and nothing that the user has clicked for', async () => {
  const shows = (path: string) =>
    browser.until(`document.getElementById('omnibox-path').textContent === ${JSON.stringify(path)}`)
  const address = `http://localhost:${port}`
  await open(`${address}/before`)
  await titleIs('/before')
  await open(`${address}/holding`)
  await titleIs('/holding')
  const holding = await browser.findPage('/holding')
  await holding.evaluate(`onpopstate = () => history.pushState(0, '', '?again')
    for (let i = 0; i < 5; i++) history.pushState(0, '', '?' + i)`)
  await shows('/holding?4')
  browser.press('alt+Left')
  await titleIs('/before')
  await browser.click('#forward-button:enabled')
  await titleIs('/holding?4')
  await (await browser.findPage('/holding?4')).evaluate(`setTimeout(() => { location.href = '/clicked' })`)
  await titleIs('/clicked')
  const clicked = await browser.findPage('/clicked')
  await clicked.evaluate(`onclick = () => history.pushState(0, '', location.search + '?+')`)
  await clicked.click('input')
  await shows('/clicked?+')
  await clicked.click('input')
  await shows('/clicked?+?+')
  await clicked.evaluate(`onkeydown = event => {
    event.preventDefault()
    document.title = event.key + ' is taken'
  }; 0`)
  browser.press('alt+Left')
  await titleIs('ArrowLeft is taken')
  for (const path of ['/clicked?+', '/clicked', '/before']) {
    xdotool('click', 8)
    await shows(path)
  }
})

test('a page that goes back at once keeps its address until the page before is there', async () => {
  await openTab(browser, `http://localhost:${port}/once`)
  await titleIs('/once')
  await open(`http://127.0.0.1:${port}/returns`)
  await titleIs('/returns')
  assert.match(
    await browser.evaluate(`document.getElementById('omnibox-display').textContent`),
    /^127\.0\.0\.1/,
  )
  browser.press('ctrl+w')
  await titleIs('/before')
})

test('the bar opens with its address selected, takes letters after a dialog, and gives the keyboard back to the page', async () => {
  const address = `http://localhost:${port}/page`
  await open(address)
  await titleIs('/page')
  await browser.click('#omnibox')
  await browser.until(`${selectedText} === '${address}'`)
  await (await browser.findPage('/page')).evaluate(`location.hash = 'further'`)
  await browser.until(`${selectedText} === '${address}#further'`)
  browser.type('unheard')
  await browser.until(`${field}.value === 'unheard'`)
  browser.press('ctrl+shift+k')
  await browser.until(`document.activeElement.matches('dialog input')`)
  browser.press('Escape')
  await browser.until(`!document.querySelector('dialog')`)
  browser.type('!')
  await browser.until(`${field}.value === 'unheard!'`)
  const page = await browser.findPage('/page#further')
  for (const key of ['Escape', 'F5']) {
    await page.evaluate('globalThis.isOld = true')
    await editAddress(browser)
    browser.press(key)
    await browser.until(`!document.body.classList.contains('is-edit-mode')`)
    await page.until(
      `document.activeElement.localName === 'input' && document.hasFocus() && ${key === 'F5' ? '!' : ''}globalThis.isOld`,
    )
  }
  browser.type('typed into the page')
  await titleIs('typed into the page')
  // The page can still have some of the letters before Ctrl+A.
  xdotool('key', '--delay', '12', 'ctrl+t', 'a', 'b', 'c', 'ctrl+a', 'x', 'y', 'z')
  await browser.until(`${field}.value === 'xyz'`)
  browser.press('ctrl+w')
})

test('the field of a first page gets the keyboard and keeps it', async () => {
  const address = `http://localhost:${port}/first`
  async function openBeside(): Promise<void> {
    await editAddress(browser)
    browser.type(address)
    browser.press('alt+Return')
  }
  for (const openFirst of [() => openTab(browser, address), openBeside]) {
    await openFirst()
    const page = await browser.findPage('/first')
    await page.until('document.hasFocus()')
    browser.type('typed at once')
    await titleIs('typed at once')
    assert.equal(await page.evaluate(`document.querySelector('input').dataset.isLeft`), undefined)
    browser.press('ctrl+w')
    await titleIs('typed into the page')
  }
})

test('what is typed while a page comes stays in the bar', async () => {
  await openTab(browser, `http://localhost:${port}/late`)
  await keepTrying('the page is asked for', () => answerLate)
  browser.press('ctrl+l')
  await browser.until(`document.activeElement === ${field}`)
  await browser.evaluate(`${field}.addEventListener('blur', () => { globalThis.hasLostKeys = true }); 0`)
  browser.type('next')
  answerLate?.()
  await titleIs('/late')
  browser.type(' page')
  await browser.until(`${field}.value === 'next page'`)
  assert.equal(await browser.evaluate('globalThis.hasLostKeys ?? false'), false)
  browser.press('Escape')
  browser.press('ctrl+w')
  await titleIs('typed into the page')
})

for (const [use, keys] of [
  ['is typed again', ['End', 'BackSpace', 'n']],
  ['the caret was moved in', ['End']],
] as const) {
  test(`an address that ${use} stays in the bar when the page changes its own`, async () => {
    // The bar would complete an address that was visited with an end.
    const path = `/${keys.length}again`
    const address = `http://127.0.0.1:${port}${path}`
    await openTab(browser, address)
    const page = await browser.findPage(path, 'document.hasFocus()')
    await editAddress(browser)
    browser.press(...keys)
    await browser.until(`${field}.value === '${address}' && ${field}.selectionStart === ${address.length}`)
    await page.evaluate(`location.hash = 'there'`)
    await pathIs(`${path}#there`)
    assert.equal(await browser.evaluate(`${field}.value`), address)
    browser.press('Escape', 'ctrl+w')
    await titleIs('typed into the page')
  })
}

test('Escape stops the first page of a tab and leaves its address in the bar', async () => {
  const address = `http://localhost:${port}/never`
  await openTab(browser, address)
  await browser.until(`!document.body.matches('.is-edit-mode') &&
    document.querySelector('.tab-item.active .progress-bar[loading]:not([loading=false])')`)
  browser.press('Escape')
  await browser.until(`document.activeElement === ${field} && ${selectedText} === '${address}'`)
  browser.press('ctrl+w')
  await titleIs('typed into the page')
})

test('an empty tab that the user comes back to has the keyboard in its address field, with what was typed there', async () => {
  browser.press('ctrl+t')
  await browser.until(`document.activeElement === ${field}`)
  browser.type('left')
  await browser.until(`${field}.value === 'left'`)
  browser.press('ctrl+1')
  await browser.until(`document.querySelector('.tab-item:first-child.active') && !document.hasFocus()`)
  browser.press('ctrl+9')
  await browser.until(`document.querySelector('.tab-item:last-child.active')`)
  browser.type(' and further')
  await browser.until(`document.activeElement === ${field} && ${field}.value === 'left and further'`)
  browser.press('ctrl+w')
  await titleIs('typed into the page')
})

test('own tiles and the background are there after a restart', async () => {
  browser.press('ctrl+t')
  await browser.until(`document.activeElement === ${field}`)
  // Without a text there is nothing to open.
  browser.press('Return', 'Escape')
  await browser.click('.ntp-add-tile button')
  browser.type('Mine')
  browser.press('Tab')
  browser.type(`localhost:${port}/mine`)
  browser.press('Return')
  await browser.until(`document.querySelector('.ntp-tile[title^="Mine"]')`)
  await browser.click('#ntp-image-picker')
  await browser.click('.ntp-bg-tile:nth-child(4)')
  await browser.until(`document.body.classList.contains('ntp-has-background')`)

  await browser.close()
  browser = await startBrowser({ userDataPath: join(folder, 'profile') })
  await browser.until(`document.getElementById('ntp-background').src.endsWith('/sunrise.jpg')`)
  await browser.click('.ntp-tile[title^="Mine"]')
  await titleIs('/mine')
})

test('a host that is longer than the bar shows its end, which says whose site it is', async () => {
  await open(`http://${'bank.example.'.repeat(17)}evil.localhost:${port}/login`)
  await titleIs('/login')
  await browser.until(`{
    const text = document.createRange()
    text.selectNodeContents(document.getElementById('omnibox-host'))
    const { left, right } = text.getBoundingClientRect()
    const bar = document.getElementById('omnibox-display').getBoundingClientRect()
    left < bar.left && right <= bar.right + 1
  }`)
})

test('a drag over the address at rest selects the part that it goes over, and a double click a word', async () => {
  await visit(browser, `127.0.0.1:${port}/some/way/to/the/page`)
  await browser.drag('#omnibox-host', '#omnibox-path', 8)
  await browser.until(`/^[\\d.]*:${port}\\/some\\/way\\/t?$/.test(${selectedText})`)
  browser.press('Escape', 'Escape')
  await browser.until(`!document.body.matches('.is-edit-mode')`)
  await browser.click('#omnibox-path')
  xdotool('click', 1)
  await browser.until(`/^\\w{2,3}$/.test(${selectedText})`)
  browser.press('Escape')
})
