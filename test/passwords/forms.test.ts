import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { clickMouse } from '../support/pointer.ts'
import { visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  FIELDS,
  focusField,
  holds,
  keyTurnsRed,
  LIST,
  type LoginSite,
  openLoginSite,
  pressKey,
  takesClicks,
} from './support.ts'

const inForm = (fields: string) => `<form method="post" action="/session">${fields}</form>`
const NEWSLETTER = `<input type="email" name="newsletter_email">`
const SIGN_IN = `<input type="email" name="email"><input type="password" name="password">`
const REGISTER = `<input name="name" placeholder="Full name"><input type="email" name="register_email">
  <input type="password" name="chosen"><input type="password" name="confirm">`
const BUTTON = `<button type="submit">Send</button>`
/** Against programs that fill in everything. */
const DECOYS = `<input name="fake_username" style="display: none">
  <input type="password" name="fake_password" value="none" style="display: none">
  <div style="height: 0; overflow: hidden"><input name="folded_user"><input type="password" value="none"></div>`
const CHANGE = `<input name="username" value="ada" style="display: none">
  <input type="password" name="old"><input type="password" name="first"><input type="password" name="second">`

/** What is typed into which fields, and the login that is then offered. */
const SENT: Record<string, [page: string, typed: Record<string, string>, offered: [string, string]]> = {
  'below a newsletter': [
    inForm(NEWSLETTER + BUTTON.replace('Send', 'Subscribe')) + inForm(SIGN_IN + BUTTON),
    { newsletter_email: 'news@a.example', email: 'carl@a.example', password: 'carls' },
    ['carl@a.example', 'carls'],
  ],
  'in one form with a newsletter': [
    inForm(`<div>${NEWSLETTER}</div><div>${SIGN_IN}${BUTTON}</div>`),
    { newsletter_email: 'news@a.example', email: 'carl@a.example', password: 'carls' },
    ['carl@a.example', 'carls'],
  ],
  'without a form': [
    `<div>${NEWSLETTER}</div><div>${SIGN_IN}${BUTTON}</div>`,
    { newsletter_email: 'news@a.example', email: 'carl@a.example', password: 'carls' },
    ['carl@a.example', 'carls'],
  ],
  'for signing up, beside one for signing in': [
    inForm(SIGN_IN + BUTTON) + inForm(REGISTER + BUTTON),
    { name: 'Ada Lovelace', register_email: 'ada@a.example', chosen: 'adas', confirm: 'adas' },
    ['ada@a.example', 'adas'],
  ],
  'for signing up with the names of a person': [
    inForm(`<label>Vorname <input name="a1"></label><label>Nachname <input name="a2"></label>
      <label>Benutzername <input name="a3"></label><div><input type="password" name="a4">${BUTTON}</div>`),
    { a1: 'Ada', a2: 'Lovelace', a3: 'adal', a4: 'adas' },
    ['adal', 'adas'],
  ],
  'for signing up with a phone': [
    inForm(
      `<input name="fullname"><input type="tel" name="phone"><input type="password" name="new">${BUTTON}`,
    ),
    { fullname: 'Ada Lovelace', phone: '5550100', new: 'adas' },
    ['5550100', 'adas'],
  ],
  'behind fields that nobody sees': [
    inForm(DECOYS + SIGN_IN + BUTTON),
    { email: 'carl@a.example', password: 'carls' },
    ['carl@a.example', 'carls'],
  ],
  'with two secrets': [
    inForm(
      `<input name="username"><input type="password" name="memorable"><input type="password" name="password">${BUTTON}`,
    ),
    { username: 'ada', memorable: 'rosebud', password: 'adas' },
    ['ada', 'adas'],
  ],
  'that changes a password': [
    inForm(CHANGE + BUTTON),
    { old: 'before', first: 'afterwards', second: 'afterwards' },
    ['ada', 'afterwards'],
  ],
  'that names the old password': [
    inForm(
      CHANGE.replace('name="old"', 'name="old" autocomplete="current-password"').replace(
        '<input type="password" name="second">',
        '',
      ) + BUTTON,
    ),
    { old: 'before', first: 'afterwards' },
    ['ada', 'afterwards'],
  ],
  'whose new password is shown': [
    inForm(
      `${CHANGE.replace('name="first"', `name="first" onblur="this.type = 'text'"`).replace(/<input[^<]*second">/, '')}${BUTTON}`,
    ),
    { old: 'before', first: 'afterwards' },
    ['ada', 'afterwards'],
  ],
  'that only a script sends': [
    `<div><label>E-mail <input name="a1"></label><input type="password" name="a2">
      <button onclick="fetch('/session', { method: 'POST' }).then(() => this.parentNode.remove())">Send</button></div>`,
    { a1: 'ada@a.example', a2: 'adas' },
    ['ada@a.example', 'adas'],
  ],
}

const CHANGE_ALONE = `<label>Current password <input type="password" name="old"></label>
  <label>New password <input type="password" name="first"></label>
  <label>Repeat <input type="password" name="second"></label>${BUTTON}`

const PROFILE = `<div><label>Full name <input name="a1" value="Ada Lovelace"></label></div><div>${CHANGE_ALONE}</div>`
const RESET = `<label>New password <input type="password" name="first"></label>
  <label>Repeat <input type="password" name="second"></label>${BUTTON}`

const CHANGE_IN_GERMAN = CHANGE_ALONE.replace('Current password', 'Bisheriges Kennwort').replace(
  'New password',
  'Neues Kennwort',
)
const FOR_ANOTHER = CHANGE_ALONE.replace('Current', 'Your own')
/** The tabulator goes from the last field to the first. */
const confirmedBy = (label: string) =>
  `${RESET}<label>${label} <input type="password" name="last" tabindex="1"></label>`
const confirmedFirst = (label: string) =>
  `<label>${label} <input type="password" name="last"></label>${RESET}`
const RESET_OF_ADA = `<input type="email" name="of" value="ada" readonly>
  <label>New password <input type="password" name="first"></label>`

const ENCRYPTS = `${SIGN_IN}<button type="button" id="make" onclick="form.password.value = 'made'">Suggest</button>
  <button type="button" id="send" onclick="form.password.value = 'encrypted'; form.submit()">Send</button>`

const CARD = `<input name="card_name"><input type="password" name="cvv">`
/** Hidden like passwords, under a name that the page knows. */
const CODES = `<input type="hidden" name="username" value="ada"><input type="password" name="code">
  <label>CVC <input type="password" name="a1"></label><input type="password" name="cardVerificationNumber">
  <input type="password" name="digit" maxlength="1">`
const FIXED = inForm(FIELDS.replace('name="username"', 'name="username" value="bob" readonly'))
const PASSWORD = inForm(`<h1>Sign in</h1><input type="password" name="password" autofocus
    placeholder="password" onfocus="placeholder = []" onblur="placeholder = name">${BUTTON}
  <button id="refuse" formaction="password?again">Send in vain</button>
  <button id="ask-more" formaction="answer">Send, and be asked for more</button>`)
const sentWith = (name: string, label: string, kind = 'type="hidden"') =>
  inForm(`<input ${kind} name="username" value="${name}">
    <label>${label} <input type="password" name="password"></label>${BUTTON}`)
const askFor = (name: string) => `<form action="password">${name}</form>`

const BY_SCRIPT = `<div id="box"><label>E-mail <input name="a1"></label><input type="password" name="a2">
    <button id="send">Send</button><button id="shut">Close</button></div><p id="outcome"></p><script>
  const pause = time => new Promise(resolve => setTimeout(resolve, time))
  const ask = async () => (await (await fetch('/session', { method: 'POST' })).text(), await pause(20))
  const end = () => (outcome.textContent = 'answered')
  const poll = () => setInterval(fetch, 300, '/news')
  const refuse = () => ask().then(end)
  const close = shut.onclick = () => box.remove()
  const fade = () => { fetch('/clicks'); pause(250).then(close) }
  onkeydown = ({ key }) => void (key === 'Escape' && close())</script>`
/** By what the page does. */
const TAKEN = {
  'closes the form after the answer': 'send.onclick = () => ask().then(close).then(end)',
  'shows that it is busy in place of the form': 'send.onclick = () => { close(); ask().then(end) }',
  'asks for other things until a slow answer comes':
    'poll(); send.onclick = () => pause(5500).then(ask).then(close).then(end)',
  'asks for a second factor': `send.textContent = 'Get code'; send.onclick = () => ask().then(close)`,
  'goes on to another address': `send.onclick = () => ask().then(() => (location = '/session'))`,
}
/** By what the page does, and how the user closes the form. */
const REFUSED: Record<
  string,
  [script: string, closed: '#shut' | '#outcome' | 'Escape' | 'alt+Left' | undefined]
> = {
  'asks for other things later': ['send.onclick = refuse; shut.onclick = () => (close(), poll())', '#shut'],
  'closes its form at a key': ['send.onclick = refuse', 'Escape'],
  'has an address for its form': [
    `history.pushState(0, '', '?form'); onpopstate = close; send.onclick = refuse`,
    'alt+Left',
  ],
  'tells of each click': [
    `send.onclick = refuse; shut.onclick = () => { fetch('/clicks'); close() }`,
    '#shut',
  ],
  'lets its form fade away': ['send.onclick = refuse; shut.onclick = fade', '#shut'],
  'closes its form at a click beside it': ['send.onclick = refuse; outcome.onclick = fade', '#outcome'],
  'sends a link in place of the password': [
    `send.onclick = refuse; shut.textContent = 'Sign in with email link'; shut.onclick = () => ask().then(close)`,
    '#shut',
  ],
  'builds its form anew': [
    `send.onclick = () => { const html = box.outerHTML; close()
      ask().then(() => document.body.insertAdjacentHTML('afterbegin', html)).then(end) }`,
    undefined,
  ],
}

/** Pages that are used by the keyboard alone, and whether the name is offered with the password. */
const TYPED: Record<string, boolean> = { component: true, marked: true, remembered: true, newsletter: false }
const STEPS = {
  component: `<div><template shadowrootmode="open"><form action="password"><input name="username" autofocus>
    <input type="password"><button>Send</button></form></template></div>`,
  marked: askFor('<input name="who" autocomplete="username webauthn" autofocus>'),
  remembered: askFor('<input name="who" value="ada@a.example" autocomplete="username" autofocus>'),
  newsletter: askFor('<input type="email" name="who" autofocus>'),
  password: `${PASSWORD}<script>document.forms[0].password.id = 'input' + Date.now()</script>`,
  answer: inForm('<label>Your first pet <input type="password" name="password" autofocus></label>'),
  'sliding-away': `<form onsubmit="username.style = 'position: absolute; left: -999px'; password.style = ''; return false">
    <input name="username" autocomplete="username" autofocus>
    <input type="password" name="password" style="display: none"><button>Next</button></form>`,
  'in-one-page': `<div id="box"><input autocomplete="username" autofocus id="who"><button id="next">Next</button>
      <button onclick="who.style.opacity = 0" id="slow">Next, after a moment</button>
      <a onclick="ask()" id="other">Go on as Bob</a></div>
    <script>
      const show = html => () => void (box.innerHTML = html)
      slow.ondblclick = show('<p onclick="askForTwo()" id="busy">One moment</p>')
      const ask = next.onclick = show(\`${PASSWORD}<button onclick="choose()" id="back">Not you?</button>\`)
      const askForTwo = show(\`${PASSWORD.replace('<input', '<input type="password" id="word"><input')}\`)
      const choose = show('<button onclick="ask()" id="bob">Bob</button>')
    </script>`,
  'remembered-in-one-page': `<div id="box"><input value="ada@a.example" autocomplete="username">
    <button id="bob" onclick="box.innerHTML = \`${PASSWORD.replaceAll('"', "'")}\`">Bob</button></div>`,
  'beside-a-name': `<h1>Profile</h1><form><input value="ada@a.example" autocomplete="username"></form>
    ${inForm(`<label>Backup password <input type="password" name="password"></label>`)}`,
  'first-step': `<form action="second-step"><input type="email" name="who" autofocus></form>`,
  'second-step': sentWith('ada@a.example', 'Enter your password'),
  'delete-carl': `<input name="username" placeholder="Filter by username" autofocus>${sentWith('carl', 'Your password')}`,
  'delete-dora': sentWith('dora', 'Your password', 'readonly'),
  'delete-eve': sentWith('eve', 'Enter your password to confirm', 'readonly'),
}

const address = (host: string, name: string) => site.at(host, `page${Object.keys(PAGES).indexOf(name)}`)
const PAGES: Record<string, string> = {
  ...Object.fromEntries(Object.entries(SENT).map(([name, [page]]) => [name, page])),
  'below a closed panel': `<div hidden>${inForm(SIGN_IN + BUTTON)}</div>${inForm(SIGN_IN + BUTTON)}`,
  'below a card': inForm(CARD + BUTTON) + inForm(SIGN_IN + BUTTON),
  'in a frame that the page has looked into early':
    '<iframe src="login"></iframe><script>frames[0].document</script>',
  'by script': BY_SCRIPT,
  encrypts: inForm(ENCRYPTS),
  codes: inForm(CODES + BUTTON),
  fixed: FIXED,
  read: `<form oninput="new FormData(this)" onchange="new FormData(this)">${SIGN_IN + BUTTON}</form>`,
  nameless: inForm(CHANGE_ALONE),
  'nameless PIN': inForm(CHANGE_ALONE.replace('New password', 'New PIN')),
  profile: inForm(PROFILE),
  "Ad's profile": inForm(PROFILE.replace('Ada Lovelace', 'Ad')),
  'for a new name': inForm(
    `<input type="email" name="email" value="lovelace"><label>Current password <input type="password" name="old"></label>`,
  ),
  'for a new name, below a heading': inForm(
    `<input type="email" name="email" value="lovelace"><h5 id="title">Current password</h5>
      <input type="password" name="old" aria-labelledby="title">`,
  ),
  'for a new name or password': inForm(
    `<input type="email" name="email"><input type="password" name="old">${RESET}`,
  ),
  'for signing in or up, in one form': inForm(
    `<div><input type="email" name="email"><input type="password" name="old" id="current-password"></div>
      <div><input type="email" name="new_email">${RESET}</div>`,
  ),
  "bob's profile": inForm(PROFILE.replace('Ada Lovelace', 'bob')),
  'German, nameless': inForm(CHANGE_IN_GERMAN),
  "for another's account": inForm(FOR_ANOTHER),
  "for dora's account": inForm(`<input name="username" value="dora" readonly>${CHANGE_ALONE}`),
  "for eve's address, with the user's password first": inForm(
    `<input type="email" name="email" value="eve@a.example" readonly>${confirmedFirst('Your password')}`,
  ),
  "for eve's address, with an administrator's password first": inForm(
    `<input type="email" name="email" value="eve@a.example" readonly>${confirmedFirst('Administrator password')}`,
  ),
  "for finn, with the user's password first": inForm(
    `<input name="username" value="finn" readonly>${confirmedFirst('Your password')}`,
  ),
  "for finn's nickname and address": inForm(
    `<input name="username" value="finnegan" disabled><input type="email" name="email" value="finn@a.example">
      ${CHANGE_ALONE}`,
  ),
  "for eve's address, with the user's password last": inForm(
    `<input type="email" name="email" value="eve@a.example" readonly>${confirmedBy('Your password')}`,
  ),
  "for the account of ada's address": inForm(`<input name="email" value="ada@a.example">${CHANGE_ALONE}`),
  "for Ada's account": inForm(`<input name="username" value="Ada" readonly>${CHANGE_ALONE}`),
  'nameless, with the old one last': inForm(confirmedBy('Your current password')),
  'for whose account only a title says': inForm(confirmedBy('Confirm with your password')),
  'for a new address': inForm(
    `<input type="email" name="email" value="ada@work.example"><input type="password" name="old">`,
  ),
  'for an address that is still to be entered': inForm(
    `<label>New e-mail <input type="email" name="email"></label><input type="password" name="old">`,
  ),
  'for an address, with the old one last': inForm(
    `<input type="email" name="email" value="ada">${confirmedBy('Current password')}`,
  ),
  'for an address, with a password last': inForm(
    `<input type="email" name="email" value="ada">${confirmedBy('Password')}`,
  ),
  'for an address, with a chosen one first': inForm(
    `<input type="email" name="email" value="ada">${confirmedBy('Password').replace('New', 'Choose a')}`,
  ),
  'for a hidden name': inForm(`<input type="hidden" name="username" value="ada">${CHANGE_ALONE}`),
  reset: inForm(RESET),
  'below a reset': inForm(RESET_OF_ADA) + inForm(SIGN_IN),
  'below a new address': inForm(SIGN_IN.replace('name="email"', 'name="new_email"')) + inForm(SIGN_IN),
  'with a passcode': inForm(`${SIGN_IN}<input type="password" name="passcode">`),
  'for news and renewals': inForm(
    `<input name="email"><label>Password for Nova Innovation, which sets cookies
      <input type="password" name="news-password" id="renewals_pass"></label>`,
  ),
  'for Nova, as a mark tells': inForm(
    `<input name="email"><label>Nova password
      <input type="password" name="password" autocomplete="current-password"></label>`,
  ),
  unmarked: inForm(CHANGE.replace('<input type="password" name="second">', '') + BUTTON),
}

let site: LoginSite
let browser: Browser

before(async () => {
  const pages = Object.values(PAGES).map((page, index) => [`page${index}`, page])
  site = await openLoginSite({ ...STEPS, ...Object.fromEntries(pages) })
  browser = await startBrowser()
})

after(async () => {
  await browser?.close()
  site?.close()
})

const BAR = `document.getElementById('password-capture-bar')`
const offer = () =>
  browser.evaluate<string[] | null>(
    `${BAR}.hidden ? null : [...${BAR}.querySelectorAll('input')].map(field => field.value)`,
  )

async function closeBar(): Promise<void> {
  await browser.click('#password-capture-ignore')
  await becomes(offer, null)
}

for (const [name, [, typed, offered]] of Object.entries(SENT)) {
  test(`the login of the form that is sent is offered: one ${name}`, async () => {
    const page = await visit(browser, address('sent', name))
    for (const [field, text] of Object.entries(typed)) {
      await page.click(`[name="${field}"]`)
      browser.type(text)
      await page.until(`document.querySelector('[name="${field}"]').value === '${text}'`)
    }
    const last = Object.keys(typed).at(-1)
    await page.click(`[name="${last}"] ~ button`)
    await becomes(offer, offered)
    await closeBar()
  })
}

async function sendByScript(script: string): Promise<TabPage> {
  const page = await visit(browser, address('sent', 'by script'))
  await page.evaluate(`{ ${script} }`)
  await page.click('[name="a1"]')
  browser.type('ada@a.example\tadas')
  await page.until(`document.querySelector('[name="a2"]').value === 'adas'`)
  await page.click('#send')
  return page
}

test('a login that a script sends is offered once the page has taken it', async () => {
  for (const script of Object.values(TAKEN)) {
    await sendByScript(script)
    await becomes(offer, ['ada@a.example', 'adas'])
    await closeBar()
  }
})

test('one that the page has refused is not, though the user closes the form', async () => {
  for (const [name, [script, closed]] of Object.entries(REFUSED)) {
    const page = await sendByScript(script)
    await page.until('outcome.textContent')
    if (closed?.startsWith('#')) await page.click(closed)
    else if (closed) browser.press(closed)
    if (closed) await page.until(`!document.getElementById('box')`)
    // By then the page has had other answers, and what it shows was looked at again.
    await page.evaluate('pause(700)')
    await invoke(browser, 'passwordPin:status')
    assert.equal(await offer(), null, name)
  }
})

test('a password that the page encrypts to send it is offered as it was before', async () => {
  for (const password of ['carls', 'made']) {
    const page = await visit(browser, address('sent', 'encrypts'))
    await page.click('[name="email"]')
    browser.type('carl@a.example\tcarls')
    await holds(page, 'carl@a.example', 'carls')
    if (password === 'made') await page.click('#make')
    await page.click('#send')
    await becomes(offer, ['carl@a.example', password])
    await closeBar()
  }
})

test('a generated password is not given up for the old one, also where nothing marks it as new', async () => {
  for (const name of ['that changes a password', 'unmarked']) {
    const page = await visit(browser, address('sent', name))
    await page.click('[name="old"]')
    browser.type('before')
    await page.click('[name="first"]', 3)
    await choose(browser, 'Generate Password')
    await becomes(async () => (await offer())?.[0], 'ada')
    const generated = (await offer())!
    assert.match(generated[1]!, /^\S{16}$/)
    await closeBar()
    await page.click('button')
    await becomes(offer, generated)
    await closeBar()
  }
})

test('a generated password is no longer than its field takes', async () => {
  const page = await visit(browser, address('sent', 'reset'))
  await page.evaluate(`document.querySelector('[name="first"]').maxLength = 12`)
  await page.click('[name="first"]', 3)
  await choose(browser, 'Generate Password')
  await browser.until(`!${BAR}.hidden`)
  assert.match((await offer())![1]!, /^\S{12}$/)
  await closeBar()
})

test('a generated password is offered as the user has changed it', async () => {
  const page = await visit(browser, address('sent', 'reset'))
  await page.click('[name="first"]', 3)
  await choose(browser, 'Generate Password')
  await browser.until(`!${BAR}.hidden`)
  const [, generated] = (await offer())!
  for (const field of ['first', 'second']) {
    await page.click(`[name="${field}"]`)
    browser.press('End')
    browser.type('@1')
  }
  await holds(page, `${generated}@1`, `${generated}@1`)
  await page.click('button')
  await becomes(offer, ['', `${generated}@1`])
  await closeBar()
})

const secret = (name: string) => `<input type="password" name="${name}">`
const labelled = (label: string, name: string) => `<label>${label} ${secret(name)}</label>`
const marked = (type: string, name: string) =>
  `<input type="${type}" name="${name}" autocomplete="new-password">`
/** In which fields a password that is made for the first one stands then. */
const REPEATED: Record<string, [fields: string, names: string]> = {
  'a number': [secret('p1') + secret('p2'), 'p1 p2'],
  'a label': [secret('password') + labelled('Repeat', 'a2'), 'password a2'],
  'a label in Dutch': [secret('wachtwoord') + labelled('Herhaal', 'a2'), 'wachtwoord a2'],
  'marks, also at what is no password': [
    marked('email', 'email') + marked('password', 'a1') + marked('password', 'a2'),
    'a1 a2',
  ],
  'the old password': [secret('password') + labelled('Confirm with your old password', 'a2'), 'password'],
  "the user's own": [secret('password') + labelled('Confirm with your own password', 'a2'), 'password'],
  'a PIN': [secret('password') + secret('pin') + labelled('Confirm PIN', 'a3'), 'password'],
  "an owner's": [
    secret('owner_password') + secret('owner_password_confirmation'),
    'owner_password owner_password_confirmation',
  ],
  'one of their own choice': [
    labelled('Choose your own password', 'a1') + labelled('Repeat your own password', 'a2'),
    'a1 a2',
  ],
  "another account's": [
    ['a1', 'a2']
      .map(name => `<p>${marked('email', `${name}_email`)}${marked('password', name)}</p>`)
      .join(''),
    'a1',
  ],
  'a list of accounts': [secret('password1') + secret('password2') + secret('password3'), 'password1'],
  "another server's": [secret('imap_password') + secret('smtp_password'), 'imap_password'],
  'one that is filled in': [secret('p1') + secret('p2').replace('>', ' value="kept">'), 'p1'],
}

test('a generated password is repeated only where the page asks for the same one again', async () => {
  const page = await visit(browser, address('sent', 'reset'))
  const made = new Set<string>()
  for (const [name, [fields, names]] of Object.entries(REPEATED)) {
    await page.evaluate(`void (document.body.innerHTML = ${JSON.stringify(fields)})`)
    await page.click('[type="password"]', 3)
    await choose(browser, 'Generate Password')
    await browser.until(`!${BAR}.hidden`)
    const password = await page.evaluate<string>(`document.querySelector('[type="password"]').value`)
    const filled = `[...document.querySelectorAll('input')].filter(field => field.value === '${password}')`
    assert.match(password, /^\S{16}$/)
    assert.equal(await page.evaluate(`${filled}.map(field => field.name).join(' ')`), names, name)
    made.add(password)
    await closeBar()
  }
  assert.equal(made.size, Object.keys(REPEATED).length, 'each form has got one of its own')
})

test('a generated password is given again only for the same account', async () => {
  const page = await visit(browser, address('sent', 'reset'))
  const rows = ['ab', 'cd'].map(names => `<p><input name="user">${[...names].map(secret).join('')}</p>`)
  await page.evaluate(`void (document.body.innerHTML = ${JSON.stringify(rows.join(''))})`)
  const made: string[] = []
  for (const name of 'abcd') {
    await page.click(`[name="${name}"]`, 3)
    await choose(browser, 'Generate Password')
    await page.until(`document.querySelector('[name="${name}"]').value`)
    await browser.until(`!${BAR}.hidden`)
    made.push(await page.evaluate(`document.querySelector('[name="${name}"]').value`))
  }
  assert.deepEqual(
    made.map(password => made.indexOf(password)),
    [0, 0, 2, 2],
  )
  await closeBar()
})

test('a login is offered from a component, and in two steps if the site marks the name', async () => {
  for (const [name, isOffered] of Object.entries(TYPED)) {
    await visit(browser, site.at('typed', name))
    if (name !== 'remembered') browser.type('ada@a.example')
    if (name === 'component') browser.press('Tab')
    else {
      browser.press('Return')
      const next = await browser.findPage('/password?who=ada%40a.example')
      await next.until(`document.activeElement.type === 'password' && document.hasFocus()`)
      await next.until(`document.readyState === 'complete'`)
    }
    browser.type('adas\n')
    await browser.findPage(name === 'component' ? '/password?username=ada%40a.example' : '/session')
    // What the page has reported was answered before this.
    await invoke(browser, 'passwordPin:status')
    await becomes(offer, isOffered ? ['ada@a.example', 'adas'] : null)
    if (isOffered) await closeBar()
  }
})

test('the name of the first step is that of the next password alone, unless the user leaves both', async () => {
  const enterPassword = async (page: TabPage, password: string) => {
    await page.until(`document.readyState === 'complete'`)
    await page.click('h1')
    await page.click('[name="password"]')
    browser.type(password)
    await page.until(`document.querySelector('[name="password"]').value === '${password}'`)
  }
  await visit(browser, site.at('typed', 'marked'))
  browser.type('ada@a.example\n')
  const page = await browser.findPage('/password?who=ada%40a.example')
  await enterPassword(page, 'wrong')
  await page.click('#refuse')
  await becomes(offer, ['ada@a.example', 'wrong'])
  const again = await browser.findPage('/password?again')
  await enterPassword(again, 'adas')
  await again.click('#ask-more')
  const answer = await browser.findPage('/answer')
  await answer.click('[name="password"]')
  browser.type('rex\n')
  await browser.findPage('/session')
  // What the page has reported was answered before this.
  await invoke(browser, 'passwordPin:status')
  await becomes(offer, ['ada@a.example', 'adas'])
  await closeBar()

  const cases: [name: string, steps: string[], isOffered: boolean][] = [
    ['in-one-page', ['#next'], true],
    ['in-one-page', ['#slow', 'again', '#busy', '#word', 'memorable'], true],
    ['in-one-page', ['#next', '#back', '#bob'], false],
    ['in-one-page', ['#other'], false],
    ['remembered-in-one-page', ['#bob'], false],
    ['beside-a-name', [], false],
  ]
  for (const [name, steps, isOffered] of cases) {
    const signIn = await visit(browser, site.at('typed', name))
    if (name === 'in-one-page') browser.type('ada@a.example')
    for (const step of steps) {
      if (step.startsWith('#')) await signIn.click(step)
      else if (step === 'again') clickMouse(1)
      else browser.type(step)
    }
    await enterPassword(signIn, 'secret')
    browser.press('Return')
    await browser.findPage('/session')
    // What the page has reported was answered before this.
    await invoke(browser, 'passwordPin:status')
    await becomes(offer, isOffered ? ['ada@a.example', 'secret'] : null)
    if (isOffered) await closeBar()
  }
})

test('a saved login goes into the form for signing in', async () => {
  const login = { domain: 'filled.localhost', username: 'ada', password: 'adas' }
  await invoke(browser, 'credentialStoreSetPassword', login)
  await invoke(browser, 'passwordPin:create', '1234')
  const filled: Record<string, string[]> = {
    'below a newsletter': ['', 'ada', 'adas'],
    'in one form with a newsletter': ['', 'ada', 'adas'],
    'without a form': ['', 'ada', 'adas'],
    'for signing up, beside one for signing in': ['ada', 'adas', '', '', '', ''],
    'behind fields that nobody sees': ['', 'none', '', 'none', 'ada', 'adas'],
    'below a closed panel': ['', '', 'ada', 'adas'],
    'below a card': ['', '', 'ada', 'adas'],
    'below a reset': ['ada', '', 'ada', 'adas'],
    'below a new address': ['', '', 'ada', 'adas'],
    'with a passcode': ['ada', 'adas', ''],
    'for news and renewals': ['ada', 'adas'],
    'for Nova, as a mark tells': ['ada', 'adas'],
  }
  for (const [name, values] of Object.entries(filled))
    await holds(await visit(browser, address('filled', name)), ...values)
  const page = await visit(browser, address('filled', 'in a frame that the page has looked into early'))
  await becomes(
    () => page.evaluate('[...frames[0].document.forms[0].elements].map(field => field.value)'),
    ['ada', 'adas', ''],
  )
})

test('a password that is changed belongs to the one login that had it, unless another is named', async () => {
  const saved = { ada: 'adas', bob: 'shared', carl: 'shared', 'finn@a.example': 'finns' }
  for (const [username, password] of Object.entries(saved))
    await invoke(browser, 'credentialStoreSetPassword', { domain: 'changed.localhost', username, password })
  const cases: [form: string, old: string, offered: string[] | null][] = [
    ['nameless', 'shared', null],
    ['nameless', 'unknown', null],
    ['nameless PIN', 'adas', null],
    ["for another's account", 'adas', null],
    ['nameless', 'adas', ['ada', 'afterwards']],
    ["for Ada's account", 'adas', ['ada', 'afterwards']],
    ["for dora's account", 'adas', ['dora', 'afterwards']],
    ['nameless, with the old one last', 'adas', ['ada', 'afterwards']],
    ['for whose account only a title says', 'adas', ['', 'afterwards']],
    ["for eve's address, with the user's password first", 'adas', ['eve@a.example', 'afterwards']],
    ["for eve's address, with the user's password last", 'adas', ['eve@a.example', 'afterwards']],
    ["for eve's address, with an administrator's password first", 'adas', ['eve@a.example', 'afterwards']],
    ["for finn, with the user's password first", 'finns', ['finn@a.example', 'afterwards']],
    ["for finn's nickname and address", 'unknown', ['finn@a.example', 'afterwards']],
    ['German, nameless', 'adas', ['ada', 'afterwards']],
    ['profile', 'unknown', ['Ada Lovelace', 'afterwards']],
    ["for the account of ada's address", 'adas', ['ada', 'afterwards']],
    ["bob's profile", 'adas', ['bob', 'afterwards']],
    ['profile', 'adas', ['ada', 'afterwards']],
  ]
  for (const [form, old, offered] of cases) {
    const page = await visit(browser, address('changed', form))
    await page.click('[name="old"], [name="last"]')
    browser.type(`${old}\tafterwards\tafterwards\n`)
    await browser.findPage('/session')
    // What the page has reported was answered before this.
    await invoke(browser, 'passwordPin:status')
    await becomes(offer, offered)
  }
  await closeBar()
  // The page sees from the bar whether it has guessed one. What it inserts like this counts as typed.
  const page = await visit(browser, address('changed', 'nameless'))
  await page.click('[name="old"]')
  const [old, first, second] = ['old', 'first', 'second'].map(
    name => `document.querySelector('[name="${name}"]')`,
  )
  await page.evaluate(`for (const guess of [...'abcdef', 'adas']) {
    ${old}.select()
    document.execCommand('insertText', false, guess)
    ${first}.value = ${second}.value = 'guessed'
    document.forms[0].dispatchEvent(new Event('submit'))
  }`)
  // What the page has reported was answered before this.
  await invoke(browser, 'passwordPin:status')
  assert.equal(await offer(), null)
})

test("a password is offered with a name that nobody sees, unless it is the user's own that confirms another's", async () => {
  const sendPassword = async (page: TabPage, password: string) => {
    await page.click('[type="password"]')
    browser.type(`${password}\n`)
    await browser.findPage('/session')
    // What the page has reported was answered before this.
    await invoke(browser, 'passwordPin:status')
  }
  await visit(browser, site.at('unseen', 'first-step'))
  browser.type('Ada@a.example\n')
  await sendPassword(await browser.findPage('/second-step?who=Ada%40a.example'), 'refused')
  await becomes(offer, ['ada@a.example', 'refused'])
  await sendPassword(await visit(browser, site.at('unseen', 'second-step')), 'adas')
  await becomes(offer, ['ada@a.example', 'adas'])
  await closeBar()
  await invoke(browser, 'credentialStoreSetPassword', {
    domain: 'unseen.localhost',
    username: 'ada@a.example',
    password: 'adas',
  })
  const cases: [password: string, offered: string[] | null][] = [
    ['adas', null],
    ['carls', ['carl', 'carls']],
  ]
  for (const [password, offered] of cases) {
    const page = await visit(browser, site.at('unseen', 'delete-carl'))
    browser.type('carl')
    await holds(page, 'carl', 'carl', '')
    await sendPassword(page, password)
    await becomes(offer, offered)
  }
  await closeBar()
  await sendPassword(await visit(browser, site.at('unseen', 'delete-dora')), 'adas')
  await becomes(offer, null)
  // The browser can't know it as the user's own.
  await invoke(browser, 'passwordPin:lock')
  await sendPassword(await visit(browser, site.at('unseen', 'delete-eve')), 'adas')
  await becomes(offer, null)
  await invoke(browser, 'passwordPin:verify', '1234')
})

test("the second step of a sign-in gets the password of the first one's name when the user asks", async () => {
  for (const [username, password] of Object.entries({ ada: 'adas', bob: 'bobs' }))
    await invoke(browser, 'credentialStoreSetPassword', { domain: 'steps.localhost', username, password })
  for (const [username, password] of Object.entries({ bob: 'bobs', carl: '' })) {
    await visit(browser, site.at('steps', 'marked'))
    browser.type(`${username}\n`)
    const page = await browser.findPage(`/password?who=${username}`)
    await pressKey(page, '[name="password"]')
    if (!password) await keyTurnsRed(page)
    await holds(page, password)
  }
  const page = await visit(browser, site.at('steps', 'sliding-away'))
  browser.type('bob\n')
  await pressKey(page, '[name="password"]')
  await holds(page, 'bob', 'bobs')
})

test('a page that tries passwords for a saved name does not see from the bar which one is right', async () => {
  const page = await visit(browser, site.at('guessed', 'login'))
  const login = { domain: 'guessed.localhost', username: 'ada', password: 'adas' }
  await invoke(browser, 'credentialStoreSetPassword', login)
  await page.evaluate(`for (const guess of [...'abcde', 'adas']) {
    user.value = 'ada'
    pass.value = guess
    // The browser may have filled the saved one in by now.
    pass.dispatchEvent(new Event('input', { bubbles: true }))
    document.forms[0].dispatchEvent(new Event('submit'))
  }`)
  await becomes(offer, ['ada', 'adas'])
  await closeBar()
})

test('a new password that a site has refused is changed again, though the user has saved it', async () => {
  const login = { domain: 'strict.localhost', username: 'ada', password: 'adas' }
  await invoke(browser, 'credentialStoreSetPassword', login)
  for (const password of ['weak', 'stronger']) {
    const page = await visit(browser, address('strict', 'nameless'))
    await page.click('[name="old"]')
    browser.type(`adas\t${password}\t${password}\n`)
    await becomes(offer, ['ada', password])
    await browser.click('#password-capture-save')
    await becomes(offer, null)
  }
})

test('while the saved ones are locked, the user says whose password was changed, unless the page surely does', async () => {
  await invoke(browser, 'passwordPin:lock')
  for (const [form, name] of Object.entries({
    profile: '',
    nameless: '',
    'that changes a password': 'ada',
  })) {
    const page = await visit(browser, address('locked', form))
    await page.click('[name="old"]')
    browser.type('adas\tafterwards\tafterwards\n')
    await becomes(offer, [name, 'afterwards'])
    await closeBar()
  }
  await invoke(browser, 'passwordPin:verify', '1234')
})

test('the key fills in the old password, not a new one, and leaves another name that stands beside it', async () => {
  const save = (username: string, password: string) =>
    invoke(browser, 'credentialStoreSetPassword', { domain: 'old.localhost', username, password })
  await save('ada', 'adas')
  const cases: [form: string, address: string, values: string[]][] = [
    ['for a new address', 'ada@new.example', ['ada@new.example', 'adas']],
    ['for an address that is still to be entered', '', ['', 'adas']],
    ['for an address, with the old one last', 'ada@new.example', ['ada@new.example', '', '', 'adas']],
    ['for an address, with a password last', 'ada@new.example', ['ada@new.example', '', '', 'adas']],
    ['for an address, with a chosen one first', 'ada@new.example', ['ada@new.example', '', '', 'adas']],
    ['for a hidden name', '', ['ada', 'adas', '', '']],
    ["Ad's profile", '', ['Ad', 'adas', '', '']],
    ['for a new name', 'ad', ['ad', 'adas']],
    ['for a new name, below a heading', 'ad', ['ad', 'adas']],
    ['for a new name or password', 'ad', ['ad', 'adas', '', '']],
    ['for signing in or up, in one form', 'ad', ['ada', 'adas', '', '', '']],
  ]
  for (const [form, typed, values] of cases) {
    const page = await visit(browser, address('old', form))
    if (typed) {
      await page.click('[type="email"]')
      browser.press('ctrl+a')
      browser.type(typed)
    }
    await pressKey(page, '[name="old"], [name="last"]')
    await holds(page, ...values)
  }

  await save('bob', 'bobs')
  const chooseWith = async (page: TabPage, field: string, key: string) => {
    await pressKey(page, field)
    await page.until(takesClicks(LIST))
    browser.press(key, 'Return')
  }
  const profile = await visit(browser, address('old', 'profile'))
  await chooseWith(profile, '[name="old"]', 'Down')
  await holds(profile, 'Ada Lovelace', 'adas', '', '')
  browser.type('\tafterwards\tafterwards\n')
  await becomes(offer, ['ada', 'afterwards'])
  await closeBar()

  const signIn = await visit(browser, site.at('old', 'login'))
  await chooseWith(signIn, '#pass', 'Down')
  await holds(signIn, 'ada', 'adas')
  await chooseWith(signIn, '#pass', 'Up')
  await holds(signIn, 'bob', 'bobs')
  // A name that is no saved one stays, but not the beginning of one, nor what has come in its place by the time of the choice.
  const typeName = async (name: string) => {
    await signIn.click('#user')
    browser.press('ctrl+a')
    browser.type(`${name}\t`)
  }
  await typeName('a')
  await chooseWith(signIn, '#pass', 'Down')
  await holds(signIn, 'ada', 'adas')
  await typeName('adda')
  await chooseWith(signIn, '#pass', 'Up')
  await holds(signIn, 'adda', 'bobs')
  await typeName('bob')
  await signIn.until(takesClicks(LIST))
  browser.press('Down', 'Return')
  await holds(signIn, 'ada', 'adas')
})

test('no list of saved names covers the password that is to confirm a new one', async () => {
  const login = { domain: 'two.localhost', password: 'same' }
  for (const username of ['ada', 'adam'])
    await invoke(browser, 'credentialStoreSetPassword', { ...login, username })
  const page = await visit(browser, address('two', 'for a new name'))
  await focusField(page, '[name="email"]')
  browser.press('ctrl+a')
  browser.type('ad')
  await holds(page, 'ad', '')
  await page.click('[name="old"]')
  browser.type('same')
  await holds(page, 'ad', 'same')
})

test('a password is not filled in beside the fixed name of another account', async () => {
  const page = await visit(browser, address('filled', 'fixed'))
  await pressKey(page)
  await keyTurnsRed(page)
  await holds(page, 'bob', '')
})

test('a page that reads its form at each change has not sent it', async () => {
  const page = await visit(browser, address('sent', 'read'))
  await page.click('[name="email"]')
  browser.type('carl@a.example\tcarls\t')
  await page.until(`document.activeElement.localName === 'button'`)
  // What the page has reported was answered before this.
  await invoke(browser, 'passwordPin:status')
  assert.equal(await offer(), null)
  await page.click('button')
  await becomes(offer, ['carl@a.example', 'carls'])
  await closeBar()
})

test('no code is offered as a password', async () => {
  const page = await visit(browser, address('sent', 'codes'))
  await page.click('[name="code"]')
  browser.type('123456\t123\t123\t1')
  await holds(page, 'ada', '123456', '123', '123', '1')
  await page.click('button')
  await browser.findPage('/session')
  // What the page has reported was answered before this.
  await invoke(browser, 'passwordPin:status')
  await becomes(offer, null)
})

test('a refused password is no longer offered once the saved one has been sent', async () => {
  const page = await visit(browser, address('filled', 'below a newsletter'))
  await holds(page, '', 'ada', 'adas')
  await page.click('[name="password"]')
  browser.press('ctrl+a')
  browser.type('wrong')
  await holds(page, '', 'ada', 'wrong')
  await page.click('[name="password"] ~ button')
  await becomes(offer, ['ada', 'wrong'])
  const again = await visit(browser, address('filled', 'below a newsletter'))
  await holds(again, '', 'ada', 'adas')
  await again.click('[name="password"] ~ button')
  await becomes(offer, null)
})
