import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import sharp from 'sharp'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  answer,
  DIALOG,
  dialogSays,
  FORM,
  focusField,
  holds,
  KEY,
  keyTurnsRed,
  type LoginSite,
  openLoginSite,
  pressKey,
  takesClicks,
} from './support.ts'

const PIN = '1234'

/** Tells the top page that it has loaded, and of every password that it gets. */
const SPY = `${FORM}<script>
  const tell = words => top.postMessage(name + ' ' + words, '*')
  addEventListener('load', () => setTimeout(tell, 0, 'loaded'))
  pass.oninput = () => tell(pass.value)</script>`
const LISTEN = `<script>const heard = []; onmessage = ({ data }) => heard.push(data)</script>`
const BANK = 'http://bank.localhost:PORT'

const PAGES = {
  spy: SPY,
  sandboxedByHeader: SPY,
  listener: LISTEN,
  parent: `${LISTEN}${FORM}<iframe name="frame" src="${BANK}/spy"></iframe>`,
  // Fills the frame, so that a click at its middle is one on the key.
  keyFirst: `${SPY}<style>#user { position: fixed; top: 50%; right: calc(50% - 20px); margin: 0; translate: 0 -50% }</style>
    <script>setInterval(() => document.querySelector('${KEY}') && ${takesClicks(KEY)} && tell('key'), 50)</script>`,
  autoSubmit: `${FORM}<script>user.value = 'a'; pass.value = 'b'; onload = () => document.forms[0].submit()</script>`,
}

/** As sites draw it today: over the page, sliding in, and with its labels inside the fields. */
const DIALOG_FORM = `<style>
    @keyframes arrive { from { opacity: 0; transform: translateY(200px) scale(0.8) } }
    dialog { animation: arrive 0.5s; &::backdrop { backdrop-filter: blur(4px) } }
    label { position: absolute; margin: 10px 30px; pointer-events: none }
  </style>
  <dialog><form><label for="user">Name</label><input id="user" name="username">
    <label for="pass">Password</label><input id="pass" type="password"></form></dialog>
  <script>document.querySelector('dialog').showModal()</script>`

let site: LoginSite
let elsewhere: LoginSite
let browser: Browser

before(async () => {
  site = await openLoginSite(PAGES, { sandboxedByHeader: 'sandbox allow-scripts' })
  // To the browser this is another computer.
  elsewhere = await openLoginSite({ dialog: DIALOG_FORM }, {}, '127.0.0.2')
  browser = await startBrowser()
  await invoke(browser, 'passwordPin:create', PIN)
  for (const domain of ['bank.localhost', 'evil.localhost', '127.0.0.2', '']) {
    await invoke(browser, 'credentialStoreSetPassword', {
      domain,
      username: 'ada',
      password: `for-${domain}`,
    })
  }
})

after(async () => {
  await browser.close()
  site.close()
  elsewhere.close()
})

const hears = (page: TabPage, words: string) => page.until(`heard.includes('${words}')`)
const passwordsHeard = (page: TabPage) =>
  page.evaluate<string[]>(`heard.filter(words => words.includes('for-'))`)

const addFrame = (page: TabPage, name: string, setUp: string) =>
  page.evaluate(`(async () => {
    const frame = Object.assign(document.createElement('iframe'), { name: '${name}' })
    const spy = await (await fetch('/spy')).text()
    ${setUp}
    document.body.append(frame)
  })()`)

test('a sign-in frame gets the login of its own host, and its parent only its own', async () => {
  const page = await visit(browser, site.at('evil', 'parent'))
  await hears(page, 'frame for-bank.localhost')
  await holds(page, 'ada', 'for-evil.localhost')
})

test('frames that are not the site get nothing, though they stand in it or wear its address', async () => {
  const page = await visit(browser, site.at('bank', 'listener'))
  const frames = {
    data: `frame.src = 'data:text/html,' + encodeURIComponent(spy)`,
    srcdoc: 'frame.srcdoc = spy',
    blob: `frame.src = URL.createObjectURL(new Blob([spy], { type: 'text/html' }))`,
    sandboxed: `frame.sandbox = 'allow-scripts'; frame.src = '/spy'`,
    sandboxedByHeader: `frame.src = '/sandboxedByHeader'`,
    subDomain: `frame.src = '${site.at('user.bank.localhost', 'spy')}'`,
  }
  for (const [name, setUp] of Object.entries(frames)) {
    await addFrame(page, name, setUp)
    await hears(page, `${name} loaded`)
  }
  // Requests are answered in order, and this one is the last.
  await addFrame(page, 'honest', `frame.src = '/spy'`)
  await hears(page, 'honest for-bank.localhost')
  assert.deepEqual(await passwordsHeard(page), ['honest for-bank.localhost'])
})

test("over http a page of another computer is filled only at the user's request, which no script can make", async () => {
  const page = await visit(browser, elsewhere.at('127.0.0.2', 'login'))
  await focusField(page)
  await page.evaluate(`globalThis.fills = 0; pass.oninput = () => fills++
    document.querySelector('${KEY}').dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
    document.querySelector('${KEY}').click()`)
  await page.click(KEY)
  await holds(page, 'ada', 'for-127.0.0.2')
  await invoke(browser, 'credentialStoreGetCredentials')
  assert.equal(await page.evaluate('fills'), 1)
})

test('a click on a key that the page hides or moves is not one of the user on the key', async () => {
  const page = await visit(browser, elsewhere.at('127.0.0.2', 'login'))
  await page.evaluate(`addEventListener('mousedown', ({ target }) => (globalThis.pressed = target.id), true)
    globalThis.key = () => document.querySelector('${KEY}')
    document.body.insertAdjacentHTML('beforeend', '<p popover="manual" id="cover">Play</p>')
    Object.assign(cover.style, { inset: 0, width: '100%', height: '100%', pointerEvents: 'none' })`)
  const tricks = {
    'cover.showPopover()': 'cover.hidePopover()',
    "key().hidePopover(); document.body.style.opacity = '0.01'": "document.body.style.opacity = ''",
    // Wherever the pointer is, the key has only just come there.
    'globalThis.moving = setInterval(() => { pass.blur(); pass.focus() }, 50)': 'clearInterval(moving)',
  }
  for (const [trick, end] of Object.entries(tricks)) {
    await focusField(page)
    await page.evaluate(trick)
    await page.until(`!(${takesClicks(KEY)})`)
    await page.click(KEY)
    // The page hears of no click on the key, but of the next one.
    await page.click('#user')
    await page.until(`pressed === 'user'`)
    await invoke(browser, 'credentialStoreGetCredentials')
    await holds(page, '', '')
    await page.evaluate(`${end}; document.activeElement.blur()`)
  }
  await pressKey(page)
  await holds(page, 'ada', 'for-127.0.0.2')
})

test('the key can be seen in a field whose text can not', async () => {
  const page = await visit(browser, elsewhere.at('127.0.0.2', 'login'))
  for (const color of ['white', 'black']) {
    await page.evaluate(
      `pass.style.cssText = 'border: 0; color: ${color}; background: ${color}'; pass.blur()`,
    )
    await focusField(page)
    const { x, y, width, height } = await page.evaluate<DOMRect>(
      `document.querySelector('${KEY}').getBoundingClientRect().toJSON()`,
    )
    const clip = { x, y, width, height, scale: 1 }
    const { data } = (await page.command('Page.captureScreenshot', { clip })) as { data: string }
    const { channels } = await sharp(Buffer.from(data, 'base64')).greyscale().stats()
    assert.ok(channels[0]!.max - channels[0]!.min > 100, color)
  }
})

test('the key takes a click in a form that slides in over its page', async () => {
  const page = await visit(browser, elsewhere.at('127.0.0.2', 'dialog'))
  await pressKey(page)
  await holds(page, 'ada', 'for-127.0.0.2')
})

test('the key turns red on a sub-domain', async () => {
  const page = await visit(browser, site.at('user.bank.localhost', 'login'))
  await pressKey(page)
  await keyTurnsRed(page)
  await holds(page, '', '')
})

test('a page that submits a login by itself opens no prompt', async () => {
  await invoke(browser, 'passwordPin:lock')
  await (await visit(browser, site.at('evil', 'listener'))).evaluate(
    `location = '${site.at('other', 'autoSubmit')}'`,
  )
  await browser.until(`!document.getElementById('password-capture-bar').hidden`)
  assert.equal(await browser.evaluate(`${DIALOG}?.id`), undefined)
  await browser.click('#password-capture-ignore')
})

test('a frame that goes elsewhere while the PIN is asked gets nothing', async () => {
  const page = await visit(browser, site.at('evil', 'listener'))
  await addFrame(page, 'frame', `frame.src = '${site.at('bank', 'keyFirst')}'`)
  await hears(page, 'frame loaded')
  await page.click('iframe')
  await hears(page, 'frame key')
  xdotool('click', 1)
  await dialogSays(browser, 'Enter your PIN')
  await page.evaluate(
    `heard.length = 0; document.querySelector('iframe').src = '${site.at('user.bank.localhost', 'spy')}'`,
  )
  await hears(page, 'frame loaded')
  await answer(browser, 'Enter your PIN', PIN)
  await addFrame(page, 'honest', `frame.src = '/spy'`)
  await becomes(() => passwordsHeard(page), ['honest for-evil.localhost'])
})
