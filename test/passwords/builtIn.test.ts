import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, renameSync, rmdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Credential } from '../../messages/passwords.ts'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { answerSaveDialog, chooseFile } from '../support/fileChooser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  answer,
  assertUnreadable,
  DIALOG,
  dialogSays,
  FIELDS,
  FORM,
  focusField,
  HAS_TAB,
  holds,
  insideOf,
  LIST,
  type LoginSite,
  newFolder,
  noDialog,
  openLoginSite,
  pressKey,
  takesClicks,
} from './support.ts'

const PIN = '48151623'
const SECRET = 'correct-horse-1'
const library = (name: string) =>
  readFileSync(`test/node_modules/${name}/umd/${name}.production.min.js`, 'utf8')

const LOW = 'style="height: 100px; padding: 0; overflow: hidden"'
const PAGES = {
  scripted: `<form method="post" action="/session">${FIELDS}</form><a id="go" href="#" onclick="document.forms[0].submit()">Go</a>`,
  eager: `${FORM}<script>addEventListener('keydown', ({ key, isTrusted }) =>
    isTrusted && key === 'Enter' && document.forms[0].submit(), true)</script>`,
  late: `<button id="open" onclick="this.outerHTML = later.innerHTML">Open</button><template id="later">${FORM}</template>`,
  dropdown: `<div id="box" ${LOW}>${FORM}</div><script>
    for (const type of ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click'])
      addEventListener(type, ({ target }) => (box.hidden ||= !box.contains(target)), true)</script>`,
  dialog: `<dialog closedby="any" ${LOW}>${FORM}</dialog><script>
    document.querySelector('dialog').show()
    document.activeElement.blur()</script>`,
  strict: FORM,
  signUp: `<form>${FIELDS}<input type="password" name="confirm"></form>`,
  framed: `<iframe src="http://other.localhost:PORT/reporting"></iframe><script>onmessage = ({ data }) => (globalThis.inFrame = data)</script>`,
  reporting: `<input type="password" style="height: 150px"><input type="password" name="retype">
    <script>oninput = () => parent.postMessage([...document.querySelectorAll('input')].map(field => field.value), '*')</script>`,
  'react.js': library('react'),
  'react-dom.js': library('react-dom'),
  react: `<div id="root"></div><script src="react.js"></script><script src="react-dom.js"></script><script>
    function Login() {
      const [state, setState] = React.useState({ user: '', pass: '' })
      globalThis.state = state
      const field = (id, type) => React.createElement('input', { id, type, value: state[id],
        onChange: ({ target: { value } }) => setState(before => ({ ...before, [id]: value })) })
      return React.createElement('form', null, field('user', 'text'), field('pass', 'password'))
    }
    ReactDOM.createRoot(root).render(React.createElement(Login))</script>`,
}

const userDataPath = newFolder()
let site: LoginSite
let browser: Browser

before(async () => {
  site = await openLoginSite(PAGES, {
    strict: "require-trusted-types-for 'script'; trusted-types 'none'; style-src 'none'",
  })
  browser = await startBrowser({ userDataPath })
})

after(async () => {
  await browser.close()
  site.close()
})

const BAR = `document.getElementById('password-capture-bar')`
const bar = () =>
  browser.evaluate<string[] | null>(`${BAR}.hidden ? null :
    [${BAR}.querySelector('span').textContent, ...[...${BAR}.querySelectorAll('input')].map(field => field.value)]`)

const saved = async () =>
  (await invoke<Credential[]>(browser, 'credentialStoreGetCredentials')).map(login =>
    Object.values(login).join(' '),
  )

async function typeLogin(address: string, username: string, password: string): Promise<TabPage> {
  const page = await visit(browser, address)
  await focusField(page, '#user')
  browser.type(`${username}\t${password}`)
  await holds(page, username, password)
  return page
}

async function leaveBar(button: string): Promise<void> {
  await browser.click(`#password-capture-${button}`)
  await becomes(bar, null)
}

const ROWS = `[...document.querySelectorAll('.password-row')].map(row =>
  [row.textContent, ...[...row.querySelectorAll('input')].map(field => field.value)].join(' '))`
const rows = () => browser.evaluate<string[]>(ROWS)

async function openViewer(): Promise<void> {
  browser.press('ctrl+shift+k')
  await dialogSays(browser, 'Change PIN')
}

async function closeDialog(): Promise<void> {
  browser.press('Escape')
  await noDialog(browser)
}

test('a sign-in brings the offer to save, below which the user types on; the first login saved asks for a new PIN', async () => {
  const page = await typeLogin(site.at('www.shop.localhost', 'login'), 'ada', SECRET)
  const height = await page.evaluate<number>('innerHeight')
  await page.click('#go')
  await becomes(bar, ['Save password for shop.localhost?', 'ada', SECRET])
  const barHeight = await browser.evaluate<number>(`${BAR}.offsetHeight`)
  await becomes(() => page.evaluate('innerHeight'), height - barHeight)
  await page.until('document.hasFocus()')

  await leaveBar('save')
  await becomes(() => page.evaluate('innerHeight'), height)
  await answer(browser, 'Create a PIN', PIN, '1111')
  await answer(browser, 'The two PINs do not match.', PIN)
  await noDialog(browser)
  assert.deepEqual(await saved(), [`shop.localhost ada ${SECRET}`])
})

test('Enter and a script that submits bring the bar too; "Never save" holds until it is removed', async () => {
  await typeLogin(site.at('blog', 'login'), 'bo', 'by-enter')
  browser.press('Return')
  await becomes(bar, ['Save password for blog.localhost?', 'bo', 'by-enter'])
  await leaveBar('never-save')

  await typeLogin(site.at('blog', 'login'), 'bo', 'unwanted')
  browser.press('Return')
  await browser.findPage('/session')
  await openViewer()
  assert.equal(await bar(), null)
  assert.deepEqual(await rows(), [`shop.localhost ada ${SECRET}`, 'blog.localhostNever saved'])
  await browser.click('.password-row:last-child .password-delete')
  await becomes(async () => (await rows()).length, 1)
  await closeDialog()

  await (await typeLogin(site.at('blog', 'scripted'), 'bo', 'by-script')).click('#go')
  await becomes(bar, ['Save password for blog.localhost?', 'bo', 'by-script'])
})

test('a login that cannot be saved stays in the bar', async () => {
  const file = join(userDataPath, 'passwordStore')
  renameSync(file, `${file}.aside`)
  mkdirSync(file)
  await browser.click('#password-capture-save')
  await dialogSays(browser, 'The saved passwords cannot be opened.')
  await closeDialog()
  rmdirSync(file)
  renameSync(`${file}.aside`, file)
  assert.notEqual(await bar(), null)
  await leaveBar('ignore')
})

test('after a restart nothing secret lies in the profile, and a page that loads opens no prompt', async () => {
  await browser.close()
  assertUnreadable(userDataPath, [SECRET, PIN, 'by-enter', 'by-script'])
  browser = await startBrowser({
    userDataPath,
    isReady: HAS_TAB,
  })
  const page = await visit(browser, site.at('shop', 'login'))
  await focusField(page)
  assert.deepEqual(await invoke(browser, 'passwordPin:status'), { set: true, unlocked: false })
  assert.equal(await browser.evaluate(`${DIALOG}?.id`), undefined)
  await holds(page, '', '')
})

test('a cancel ends the request; the PIN fills, and the server receives the login', async () => {
  const page = await browser.findPage(site.at('shop', 'login'))
  await pressKey(page)
  await dialogSays(browser, 'Enter your PIN')
  await closeDialog()
  await page.until('document.hasFocus()')
  browser.press('ctrl+backslash')
  await answer(browser, 'Enter your PIN', '0000')
  await answer(browser, 'Wrong PIN. 4 tries left.', PIN)
  await holds(page, 'ada', SECRET)
  await page.click('#go')
  await becomes(() => site.received.at(-1), `shop.localhost ada ${SECRET}`)
})

/** As a page does whose script builds the form that its server has sent. */
const REDRAW = 'document.forms[0].outerHTML = document.forms[0].outerHTML'

test('forms fill by themselves: plain, under Trusted Types, late, and in React', async () => {
  await holds(await visit(browser, site.at('www.shop.localhost', 'login')), 'ada', SECRET)
  assert.equal(await bar(), null, 'the login that was sent before is saved already')
  const strict = await visit(browser, site.at('shop', 'strict'))
  await holds(strict, 'ada', SECRET)
  await focusField(strict)
  const late = await visit(browser, site.at('shop', 'late'))
  await late.click('#open')
  await holds(late, 'ada', SECRET)
  const react = await visit(browser, site.at('shop', 'react'))
  await becomes(() => react.evaluate('state'), { user: 'ada', pass: SECRET })
})

test('what stands in the fields is not overwritten, and a sign-up form is left alone', async () => {
  const cases = [
    ['late', 'eve', ''],
    ['late', '', 'typed'],
    ['signUp', '', '', ''],
  ]
  for (const [name, ...values] of cases) {
    const page = await visit(browser, site.at('shop', name!))
    if (name === 'late') {
      await page.evaluate(
        `document.getElementById('open').click(); [user.value, pass.value] = ${JSON.stringify(values)}`,
      )
      // Longer than the quiet time after which the frame asks.
      await page.evaluate('new Promise(resolve => setTimeout(resolve, 400))')
    }
    await saved()
    await focusField(page)
    await holds(page, ...values)
  }
})

const offeredNames = async (page: TabPage) =>
  [...(await insideOf(page, LIST)).matchAll(/role="option"[^>]*>(\w+)/g)].map(([, name]) => name)

test('two logins give a list, which only the user can choose from', async () => {
  await invoke(browser, 'credentialStoreSetPassword', {
    domain: 'shop.localhost',
    username: 'cy',
    password: 'second',
  })
  const page = await visit(browser, site.at('shop', 'login'))
  await page.click('#user')
  await becomes(() => offeredNames(page), ['ada', 'cy'])
  await page.until(takesClicks(LIST))
  assert.equal(await page.evaluate(`document.querySelector('${LIST}').textContent`), '')
  await page.evaluate(`document.querySelector('${LIST}').click()`)
  await holds(page, '', '')
  // From the middle of the field to the first name, and with the button held to the second.
  xdotool('mousemove_relative', 0, 37, 'mousedown', 1, 'mousemove_relative', 0, 35, 'mouseup', 1)
  // Its middle belongs to the second name. Below it lies the password, to which the rest of a double click would go.
  await page.click(LIST)
  xdotool('click', 1)
  browser.type('x')
  await holds(page, 'cyx', 'second')
  assert.equal(await page.evaluate(`document.querySelector('${LIST}')`), null)
})

test('a form that closes at any click outside of it stays open for the key and the list', async () => {
  for (const name of ['dropdown', 'dialog']) {
    const page = await visit(browser, site.at('shop', name))
    await pressKey(page)
    await page.until(takesClicks(LIST))
    // From the key to the second name, below which the box has ended.
    xdotool('mousemove_relative', 0, 25, 'click', '--repeat', 2, '--delay', 60, 1)
    browser.type('x')
    await holds(page, 'cyx', 'second')
    assert.ok(await page.evaluate('user.checkVisibility()'), name)
  }
})

test('the list narrows to what is typed, and lies over no field once another name is', async () => {
  const page = await visit(browser, site.at('shop', 'login'))
  await page.click('#user')
  await page.until(takesClicks(LIST))
  browser.type('C')
  await becomes(() => offeredNames(page), ['cy'])
  browser.type('leo')
  await page.until(`!document.querySelector('${LIST}')`)
  browser.press('BackSpace', 'BackSpace', 'BackSpace')
  await becomes(() => offeredNames(page), ['cy'])
  browser.type('leo')
  await page.until(`!document.querySelector('${LIST}')`)
  await page.click('#user')
  await focusField(page, '#pass')
  await holds(page, 'Cleo', '')

  await page.evaluate(REDRAW)
})

test('the keys choose from the list too, and send the form only while no login is marked', async () => {
  const page = await visit(browser, site.at('shop', 'eager'))
  const sent = site.received.length
  const openList = async () => {
    await page.click('#user')
    await page.until(takesClicks(LIST))
  }
  await openList()
  await page.evaluate(`for (const key of ['ArrowDown', 'Enter'])
    user.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, composed: true }))`)
  browser.press('Escape')
  await page.until(`!document.querySelector('${LIST}')`)
  await holds(page, '', '')

  const tricks = [
    'document.documentElement.style.zoom = 0.3',
    // Only the list's upper edge is left in sight.
    `document.documentElement.style.zoom = ''; onscroll = () => scrollTo(0, 0)
      user.style.cssText = 'position: fixed; top: 0; margin: 0; box-sizing: border-box; height: calc(100vh - 10px)'`,
  ]
  for (const trick of tricks) {
    await page.evaluate(trick)
    await openList()
    browser.press('Down', 'Return', 'Escape')
    await page.until(`!document.querySelector('${LIST}')`)
    await holds(page, '', '')
  }

  // Where the view has no room below it, and as small as the user wants to read it.
  await page.evaluate(`user.style.cssText = 'position: fixed; bottom: 0'`)
  browser.press('ctrl+minus', 'ctrl+minus', 'ctrl+minus', 'ctrl+minus')
  await page.until('devicePixelRatio === 0.5')
  await openList()
  browser.press('Up', 'Up', 'Down', 'Return')
  await holds(page, 'cy', 'second')
  browser.press('ctrl+0')
  await page.until('devicePixelRatio === 1')
  assert.equal(site.received.length, sent)

  await openList()
  browser.press('Down')
  browser.type('d\n')
  await becomes(() => site.received.slice(sent), ['shop.localhost cyd second'])
})

test('"Generate Password" fills a field and its confirmation, also in a frame and in React', async () => {
  const framed = await visit(browser, site.at('new', 'framed'))
  await framed.click('iframe', 3)
  await choose(browser, 'Generate Password')
  await framed.until('inFrame[1]')
  const [password, again] = await framed.evaluate<string[]>('inFrame')
  assert.match(password!, /^[^aeiouAEIOU\s]{16}$/)
  assert.equal(again, password)
  await becomes(bar, ['Save password for other.localhost?', '', password!])
  await browser.click('#password-capture-save')
  await browser.until(`document.activeElement.matches('#password-capture-username:invalid')`)
  await leaveBar('ignore')

  const react = await visit(browser, site.at('new', 'react'))
  await react.click('#pass', 3)
  await choose(browser, 'Generate Password')
  await react.until(`state.pass.length === 16 && state.pass !== '${password}'`)
  await leaveBar('ignore')
})

async function importFile(path: string, outcome: string): Promise<void> {
  await browser.click('#password-viewer-import')
  await answer(browser, 'Importing passwords will overwrite', '')
  await chooseFile(browser, path)
  await dialogSays(browser, outcome)
}

test('the dialog reveals, imports and exports; a file that gives nothing says so', async () => {
  const folder = newFolder()
  await openViewer()
  await browser.click('.password-reveal')
  await becomes(
    () =>
      browser.evaluate(
        `[...document.querySelectorAll('.password-row input:last-of-type')].map(field => field.type)`,
      ),
    ['text', 'password'],
  )
  writeFileSync(join(folder, 'other.csv'), 'login_uri,login_username,login_password\nhttps://a.example,a,b')
  await importFile(join(folder, 'other.csv'), 'No logins were found in this file.')
  writeFileSync(
    join(folder, 'in.csv'),
    'name,url,username,password,note\nx,https://shop.localhost/a,cy,"0,7",\n',
  )
  await importFile(join(folder, 'in.csv'), 'Imported 1 login.')
  assert.deepEqual(await rows(), [`shop.localhost ada ${SECRET}`, 'shop.localhost cy 0,7'])

  await invoke(browser, 'passwordPin:lock')
  await browser.click('#password-viewer-export')
  await answer(browser, 'in plain text', '')
  await answer(browser, 'Enter your PIN', PIN)
  const file = join(folder, 'out.csv')
  assert.equal(await answerSaveDialog(browser, file), 'credentials.csv')
  await dialogSays(browser, 'Exported 2 logins.')
  assert.equal(
    readFileSync(file, 'utf8'),
    `url,username,password\r\nhttps://shop.localhost,ada,${SECRET}\r\nhttps://shop.localhost,cy,"0,7"`,
  )
  assert.equal(statSync(file).mode & 0o777, 0o600)
})

test('a deletion that meets the lock asks for the PIN, and without it the row stays', async () => {
  await invoke(browser, 'passwordPin:lock')
  const askToDelete = async () => {
    await browser.click('.password-delete')
    await answer(browser, 'Delete password for shop.localhost?', '')
    await dialogSays(browser, 'Enter your PIN')
  }
  await askToDelete()
  browser.press('Escape')
  await dialogSays(browser, 'Saved passwords are locked')
  assert.equal((await rows()).length, 2)
  await askToDelete()
  await answer(browser, 'Enter your PIN', PIN)
  await becomes(rows, ['shop.localhost cy 0,7'])
  assert.deepEqual(await saved(), ['shop.localhost cy 0,7'])
})

test('a changed PIN, entered in one window, unlocks all', async () => {
  await browser.click('#password-viewer-change-pin')
  await answer(browser, 'Enter your current PIN', PIN, '2468')
  await dialogSays(browser, 'Export credentials')
  await closeDialog()
  await invoke(browser, 'passwordPin:lock')

  await browser.evaluate('globalThis.isFirst = true')
  browser.press('ctrl+shift+n')
  const second = await browser.findWindow(
    `!globalThis.isFirst && document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`,
  )
  await browser.evaluate(`document.getElementById('passwords-button').click()`)
  await browser.until(`${DIALOG}.id === 'password-pin'`)
  await second.click('#passwords-button')
  await dialogSays(second, 'Enter your PIN')
  browser.type('2468\n')
  for (const window of [second, browser]) await window.until(`${DIALOG}.id === 'password-viewer'`)
})
