import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { pasted } from '../support/clipboard.ts'
import { choose } from '../support/menu.ts'
import { startOtherProgram } from '../support/otherProgram.ts'
import { editAddress, hasKeyboard, IS_EDITING, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import {
  askHost,
  type Context,
  clickInFrame,
  pinnedButton,
  profileWith,
  RED_DOT,
  refusalOf,
  workerOf,
  writeExtension,
} from './support.ts'
import { openWeb, type Web } from './web.ts'

const withPopup = writeExtension(
  'With popup',
  {
    action: { default_popup: 'popup.html' },
    options_page: 'options.html#window',
    permissions: ['alarms', 'notifications'],
    optional_permissions: ['cookies'],
    optional_host_permissions: ['http://*/*'],
  },
  {
    'worker.js':
      'globalThis.heard = []; chrome.notifications.onClosed.addListener((...args) => heard.push(args))',
    'popup.html':
      '<body style="margin:0;width:240px"><div style="height:100px"><a target="_blank">link</a></div>',
    'options.html': '<!doctype html><title>Choices</title><input autofocus>',
  },
)
const clicker = writeExtension(
  'Clicker',
  {
    action: { default_title: 'Click me' },
    icons: { 16: 'dot.png' },
    permissions: ['activeTab', 'scripting', 'contextMenus'],
  },
  {
    'dot.png': RED_DOT,
    'worker.js': `globalThis.heard = []
      chrome.action.onClicked.addListener(tab => heard.push(tab.title))
      chrome.contextMenus.onClicked.addListener(({ menuItemId, checked }) => heard.push([menuItemId, checked]))
      chrome.runtime.onInstalled.addListener(() => [
        { id: 'box', type: 'checkbox', title: 'Box' },
        { id: 'one', type: 'radio', title: 'One', checked: true },
        { id: 'two', type: 'radio', title: 'Two' },
        { id: 'more', title: 'More' },
        { id: 'inner', title: 'Inner', parentId: 'more' },
        { id: 'link', title: 'For links', contexts: ['link'] },
      ].forEach(item => chrome.contextMenus.create(item)))`,
  },
)

let web: Web
let browser: Browser
let page: TabPage
let worker: Context

const TAB_ID = '(await chrome.tabs.query({ active: true }))[0].id'
const HAS_POPUP = `document.querySelector('.ext-popup.is-sized') !== null`

/** In this time a popup that has lost the keyboard is closed. */
const POPUP_LEAVES = 3000

/** In this time a page that can take the keyboard has it. */
const TAKES_KEYBOARD = 300

/** The engine asks in the window itself, and takes the keyboard for that. */
async function ask(context: Context, question: string): Promise<{ answer: Promise<unknown> }> {
  await context.until('document.hasFocus()')
  const answer = context.evaluate(question)
  answer.catch(() => {})
  await browser.until('!document.hasFocus()')
  return { answer }
}

/** A page stands still while the engine asks about its unsaved work. */
const isAsking = async ({ evaluate }: Context) =>
  (await Promise.race([evaluate('1').catch(() => 'gone'), sleep(1000, 'asks')])) === 'asks'

async function stayInPage(kind = 'page-dialog'): Promise<void> {
  const question = `document.querySelector('dialog.${kind}[open]')`
  await browser.until(`${question}?.contains(document.activeElement)`)
  browser.press('Escape')
  await browser.until(`!${question}`)
}

async function openPopup(): Promise<Context> {
  await browser.click(pinnedButton(withPopup))
  await browser.until(HAS_POPUP)
  const popup = await browser.findInExtension('popup.html')
  await popup.until(`document.querySelector('a') !== null`)
  return popup
}

before(async () => {
  const text = '<p style="margin:200px 0;height:200px">Text</p>'
  web = await openWeb({
    first: text,
    second: text,
    framing: '<iframe src="second"></iframe>',
    'plain.js': 'code',
  })
  browser = await startBrowser({
    userDataPath: profileWith([withPopup, clicker]),
    settings: { extPinned: [withPopup.id] },
  })
  worker = await workerOf(browser, clicker)
  page = await visit(browser, web.at('first'))
})

after(async () => {
  await browser.close()
  web.close()
})

test('the popover pins an extension by keyboard', async () => {
  const focused = () =>
    browser.evaluate('document.activeElement.ariaLabel ?? document.activeElement.innerText')
  await browser.click('#extensions-button')
  await becomes(focused, 'Close')
  await browser.until(
    `document.querySelectorAll('.ext-row .icon-button:enabled').length === 2 && document.hasFocus()`,
  )
  browser.press('Down', 'Down', 'Tab')
  await becomes(focused, 'Pin Clicker to the toolbar')
  browser.press('space')
  await becomes(focused, 'Unpin Clicker from the toolbar')
  browser.press('Escape')
  await hasKeyboard(browser, 'first')
  await becomes(
    () => browser.evaluate(`[...document.querySelectorAll('.ext-action')].map(each => each.title)`),
    ['With popup', 'Click me'],
  )
  // Whoever has come to the button with keys goes on from there.
  await browser.evaluate(`document.getElementById('extensions-button').focus()`)
  browser.press('Return')
  await becomes(focused, 'Close')
  browser.press('Escape')
  await becomes(focused, 'Extensions')
})

test('a click without a popup opens the tab to the extension, and its badge lasts, until the tab navigates', async () => {
  const readTitle = () =>
    refusalOf(
      worker,
      `(async () => (await chrome.scripting.executeScript({ target: { tabId: ${TAB_ID} }, func: () => document.title }))[0].result)()`,
    )
  const label = () => browser.evaluate(`document.querySelector('${pinnedButton(clicker)}').ariaLabel`)
  assert.match(await readTitle(), /^Cannot access/)
  await browser.click(pinnedButton(clicker))
  await becomes(() => worker.evaluate('heard'), ['first'])
  assert.equal(await readTitle(), 'not refused: "first"')
  await worker.evaluate(`(async () => {
    await chrome.action.setBadgeText({ tabId: ${TAB_ID}, text: '12345' })
    await chrome.action.setTitle({ tabId: ${TAB_ID}, title: 'Here' })
  })()`)
  await becomes(label, 'Here (12345)')
  page = await visit(browser, web.at('second'))
  await becomes(label, 'Click me')
  assert.match(await readTitle(), /^Cannot access/)
})

test('the page menu shows the items with the icon, and keeps their marks', async () => {
  const ITEMS = `[...document.querySelectorAll('.menu + .menu .menu-item')].map(row => row.textContent + ' ' + (row.ariaChecked ?? row.ariaHasPopup))`
  async function openItems(): Promise<void> {
    await page.click('p', 3)
    await browser.click('.menu-item:has(img)')
  }
  await openItems()
  await becomes(() => browser.evaluate(ITEMS), ['Box false', 'One true', 'Two false', 'More menu'])
  await browser.click('[role=menuitemradio][aria-checked=false]')
  await becomes(() => worker.evaluate('heard.at(-1)'), ['two', true])
  await openItems()
  await becomes(() => browser.evaluate(ITEMS), ['Box false', 'One false', 'Two true', 'More menu'])
  await browser.click('[role=menuitemcheckbox]')
  await becomes(() => worker.evaluate('heard.at(-1)'), ['box', true])
})

test('a popup hangs under its button, follows its content and closes on a click into the page', async () => {
  const popup = await openPopup()
  const place = () =>
    browser.evaluate(`(() => {
      const [frame, button] = ['.ext-popup', '${pinnedButton(withPopup)}'].map(each => document.querySelector(each).getBoundingClientRect())
      return [frame.width, frame.height, frame.right - button.right, frame.top - Math.round(button.bottom)].map(each => Math.round(each) || 0)
    })()`)
  await becomes(place, [240, 100, 0, 5])
  await popup.evaluate(`document.querySelector('div').style.height = '180px'`)
  await becomes(place, [240, 180, 0, 5])
  await page.click('p')
  await browser.until(`!(${HAS_POPUP})`)
})

test('a popup stays while it asks something, and its question goes with it', async () => {
  const popup = await openPopup()
  await browser.evaluate('void (window.isSame = true)')
  const { answer } = await ask(popup, `confirm('Sure?')`)
  await sleep(POPUP_LEAVES)
  browser.press('Return')
  assert.equal(await answer, true)
  await ask(popup, `confirm('Sure?') || confirm('Really not?')`)
  browser.press('ctrl+t')
  await showsTabs(browser, 'second', '[New Tab]')
  await browser.until(`document.querySelector('.ext-popup, iframe') === null`)
  browser.press('Return', 'ctrl+w')
  await showsTabs(browser, '[second]')
  assert.equal(await browser.evaluate('window.isSame'), true)
})

test('F5 over the question of a popup ends the question, and leaves the window and its tabs alone', async () => {
  await browser.evaluate('void (window.isSame = true)')
  await page.evaluate('void (window.isSame = true)')
  const { answer } = await ask(await openPopup(), `confirm('Sure?')`)
  browser.press('F5')
  assert.equal(await answer, false)
  await page.click('p')
  await browser.until(`!(${HAS_POPUP})`)
  assert.equal(await browser.evaluate('window.isSame'), true)
  assert.equal(await page.evaluate('window.isSame'), true)
})

test('Tab goes round within a popup', async () => {
  const popup = await openPopup()
  await popup.evaluate(
    `document.body.append(document.createElement('input'), document.createElement('button'))`,
  )
  await popup.until('document.hasFocus()')
  for (const [key, element] of [
    ['Tab', 'input'],
    ['Tab', 'button'],
    ['Tab', 'input'],
    ['shift+Tab', 'button'],
  ] as const) {
    browser.press(key)
    await popup.until(`document.activeElement.localName === '${element}'`)
  }
  await popup.evaluate(`{
    const dialog = document.createElement('dialog')
    dialog.append(document.createElement('textarea'), document.createElement('select'))
    document.body.append(dialog)
    dialog.showModal()
  }`)
  for (const element of ['textarea', 'select', 'textarea']) {
    await popup.until(`document.activeElement.localName === '${element}'`)
    browser.press('Tab')
  }
  await popup.evaluate(`document.querySelector('dialog').remove()`)
  browser.press('Escape')
  await browser.until(`!(${HAS_POPUP})`)
})

test('a field that a popup draws late has the keyboard if it asks for it', async () => {
  const popup = await openPopup()
  await popup.until('document.hasFocus()')
  await popup.evaluate(
    `document.body.append(Object.assign(document.createElement('input'), { autofocus: true }))`,
  )
  await popup.until(`document.activeElement.localName === 'input'`)
  browser.press('Escape')
  await browser.until(`!(${HAS_POPUP})`)
})

test("a popup's link becomes a tab", async () => {
  const popup = await openPopup()
  await popup.evaluate(`document.querySelector('a').href = '${web.at('linked')}'`)
  await clickInFrame(browser, popup, 'a')
  await showsTabs(browser, 'second', '[linked]')
  await browser.until(`!(${HAS_POPUP})`)
})

test('an optional permission is granted only after a yes', async () => {
  const own = await workerOf(browser, withPopup)
  assert.equal(await own.evaluate(`chrome.permissions.request({ permissions: ['tabs'] })`), false)
  for (const [label, isGranted] of [
    ['Deny', false],
    ['Allow', true],
  ] as const) {
    const answer = own.evaluate(
      `chrome.permissions.request({ permissions: ['cookies'], origins: ['http://127.0.0.1/*'] })`,
    )
    await browser.until(
      `document.querySelector('dialog:modal')?.textContent.includes('Read and change cookies on sites it can access')`,
    )
    await browser.evaluate(
      `[...document.querySelectorAll('dialog:modal button')].find(each => each.textContent === '${label}').id = 'choice'`,
    )
    await browser.click('dialog:modal #choice')
    assert.equal(await answer, isGranted)
    if (!isGranted) {
      // Until the user turns to it again, it can't ask once more.
      assert.equal(await own.evaluate(`chrome.permissions.request({ permissions: ['cookies'] })`), false)
      await openPopup()
      await browser.click(pinnedButton(withPopup))
      await browser.until(`!(${HAS_POPUP})`)
    }
    assert.equal(await own.evaluate(`fetch('${web.at('first')}').then(() => true, () => false)`), isGranted)
    assert.equal(await own.evaluate(`chrome.permissions.contains({ permissions: ['cookies'] })`), isGranted)
  }
})

test('a notification is shown, and reports its click', async () => {
  const own = await workerOf(browser, withPopup)
  await browser.evaluate(`void (window.Notification = class extends Notification {
    constructor(...args) { super(...args); window.shown = this }
  })`)
  await own.evaluate(`chrome.notifications.onClicked.addListener(id => heard.push(id))`)
  await own.evaluate(`chrome.notifications.create('news', { title: 'Title', message: 'Body' })`)
  await browser.until(`window.shown?.title === 'Title' && shown.body === 'Body'`)
  await browser.evaluate(`shown.dispatchEvent(new Event('click'))`)
  await becomes(() => own.evaluate('heard'), ['news', ['news', true]])
})

test('a page of the extension shows in a tab, with its title and the keys of the browser', async () => {
  const own = await workerOf(browser, withPopup)
  await own.evaluate(`chrome.tabs.create({ url: 'options.html?tab' })`)
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  const inTab = await browser.findInExtension('options.html?tab')
  assert.equal(
    await inTab.evaluate('chrome.tabs.getCurrent().then(tab => tab.url)'),
    `chrome-extension://${withPopup.id}/options.html?tab`,
  )
  await inTab.until(`document.hasFocus() && document.activeElement.localName === 'input'`)
  // The engine gives a dialog the focus as soon as it opens.
  await inTab.evaluate(`(() => {
    const dialog = document.createElement('dialog')
    dialog.append(document.createElement('input'))
    document.body.append(dialog)
    addEventListener('blur', () => { dialog.showModal(); dialog.close() }, { once: true })
  })()`)
  browser.press('ctrl+l')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  await inTab.until('!document.hasFocus()')
  await inTab.evaluate(
    `(input => (window.focus(), input.focus(), input.select()))(document.querySelector('input'))`,
  )
  browser.type('typed')
  await browser.until(`document.activeElement.value?.startsWith('typed')`)
  browser.press('Escape')

  await typeAddress(browser, web.at('first'))
  await showsTabs(browser, 'second', 'linked', '[first]')
  await hasKeyboard(browser, 'first')
  browser.press('alt+Left')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  await (await browser.findInExtension('options.html?tab')).until('document.hasFocus()')
  browser.press('alt+Right')
  await showsTabs(browser, 'second', 'linked', '[first]')
  browser.press('alt+Left')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
})

test("in a tab, an extension's page and the frames in it are searched, zoomed and printed", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await inTab.evaluate(`(() => {
    document.body.insertAdjacentHTML('beforeend', '<label><input>needle<input type="checkbox"></label><iframe></iframe>')
    frames[0].document.body.append('needle')
  })()`)
  await inTab.until('document.hasFocus()')
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input'`)
  browser.type('needle')
  await browser.until(`document.getElementById('findinpage-count').textContent.startsWith('1 of 2')`)
  browser.press('Escape')
  await inTab.until(`document.hasFocus() && String(getSelection()) === 'needle'`)
  // Its field had the keyboard before the search.
  await editAddress(browser)
  await inTab.until('!document.hasFocus()')
  browser.press('Escape')
  await inTab.until('document.hasFocus()')
  await sleep(TAKES_KEYBOARD)
  assert.equal(await inTab.evaluate('document.activeElement.localName'), 'body')
  browser.press('Tab')
  await inTab.until(`document.activeElement.matches('[type=checkbox]')`)
  await inTab.evaluate(`(() => {
    for (const page of [window, frames[0]]) page.onkeydown = ({ key }) => (globalThis.pressed = key)
    document.querySelector('label input').focus()
  })()`)
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input'`)
  browser.press('Return')
  await browser.until(`document.getElementById('findinpage-count').textContent.startsWith('2 of 2')`)
  browser.press('Escape')
  await inTab.until('document.hasFocus()')
  await sleep(TAKES_KEYBOARD)
  browser.type('j')
  await inTab.until(`pressed === 'j'`)
  assert.equal(await inTab.evaluate(`document.querySelector('label input').value`), '')

  const width = await inTab.evaluate<number>('innerWidth')
  browser.press('ctrl+plus')
  await inTab.until(`innerWidth < ${width}`)
  browser.press('ctrl+0')
  await inTab.until(`innerWidth === ${width}`)
  await inTab.evaluate(`print = () => { globalThis.isPrinted = true }`)
  browser.press('ctrl+p')
  await inTab.until('globalThis.isPrinted')
  await inTab.evaluate(`document.querySelectorAll('label, iframe').forEach(each => each.remove())`)
})

test("in a tab, an extension's page takes a key for itself, copies, and moves into a frame of its own", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await inTab.evaluate(`void (onkeydown = event => {
    event.preventDefault()
    window.taken = event.key
  })`)
  browser.press('ctrl+f')
  await inTab.until(`window.taken === 'f'`)
  await sleep(TAKES_KEYBOARD)
  assert.equal(await inTab.evaluate('document.hasFocus()'), true)
  await inTab.evaluate('void (onkeydown = null)')

  await inTab.evaluate(`(() => {
    const button = document.body.appendChild(document.createElement('button'))
    button.onclick = () => navigator.clipboard.writeText('copied').then(() => button.remove(), error => { button.textContent = error })
  })()`)
  await clickInFrame(browser, inTab, 'button')
  await inTab.until(`document.querySelector('button') === null`)
  assert.equal(String(pasted('UTF8_STRING')), 'copied')

  // Back from there, no press gives the page a right to the keyboard.
  await editAddress(browser)
  browser.press('Escape')
  await inTab.until('document.hasFocus()')
  await inTab.evaluate(`(() => {
    const frame = Object.assign(document.createElement('iframe'), { src: 'popup.html' })
    frame.onload = () => setTimeout(() => {
      const field = frame.contentDocument.createElement('input')
      frame.contentDocument.body.append(field)
      field.focus()
    })
    document.body.append(frame)
  })()`)
  await inTab.until(`frames[0]?.document.hasFocus() && frames[0].document.activeElement.matches('input')`)
  await inTab.evaluate(`document.querySelector('iframe').remove(), document.querySelector('input').focus()`)
})

test("in a tab, an extension's page shows sites in frames, also after a redirect and as plain text", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await inTab.evaluate(`(() => {
    for (const src of ['${web.at('to-framing')}', '${web.at('plain.js')}'])
      document.body.append(Object.assign(document.createElement('iframe'), { src }))
  })()`)
  const site = await browser.findFrame('/framing')
  await site.until(`frames[0]?.document.querySelector('p')`)
  const other = web.at('plain.js', 'other.localhost')
  assert.equal(
    await site.evaluate(`fetch('${other}', { mode: 'no-cors' }).then(({ type }) => type)`),
    'opaque',
  )
  const plain = await browser.findFrame('/plain.js')
  await plain.until(`document.body.textContent === 'code'`)
  await inTab.evaluate(`document.querySelectorAll('iframe').forEach(frame => frame.remove())`)
})

test("beside another page, an extension's page gets the keyboard by each click in it, and can't take it", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await browser.click('.tab-item[title*="second"]', 3)
  await choose(browser, 'Open in split view')
  const beside = await browser.findPage('second')
  await beside.until(`document.visibilityState === 'visible'`)
  const withEditor = `(() => {
    document.body.append(document.createElement('iframe'))
    frames[0].document.body.contentEditable = 'true'
  })()`
  await inTab.evaluate(withEditor)
  await beside.evaluate(withEditor)
  for (let typed = 'x'; typed.length <= 6; typed += 'x') {
    await clickInFrame(browser, inTab, typed.length % 2 ? 'input' : 'iframe')
    await browser.until(`document.activeElement.matches('controlledframe + iframe')`)
    await inTab.until('document.hasFocus()')
    browser.press('x')
    await inTab.until(
      `document.querySelector('input').value + frames[0].document.body.textContent === '${typed}'`,
    )
    await beside.click('iframe')
    browser.press('x')
    await beside.until(`frames[0].document.body.textContent === '${typed}'`)
    await beside.click('p')
    await hasKeyboard(browser, 'second')
  }
  await beside.evaluate(`document.querySelector('iframe').remove()`)
  // Many an editor shows its text itself, and takes the keys in a field out of sight.
  for (let times = 0; times < 3; times++) {
    await inTab.evaluate(`(() => {
      document.querySelector('iframe').remove()
      document.body.append(document.createElement('iframe'))
      const editor = frames[0].document
      editor.body.innerHTML = 'Text<textarea style="position:fixed;left:-999px"></textarea>'
      editor.onclick = () => editor.querySelector('textarea').focus()
    })()`)
    await clickInFrame(browser, inTab, 'iframe')
    browser.press('x')
    await inTab.until(`frames[0].document.querySelector('textarea').value === 'x'`)
    await beside.click('p')
    await hasKeyboard(browser, 'second')
  }
  await inTab.evaluate(`document.querySelector('iframe').remove()`)
  await inTab.evaluate(`document.querySelector('input').select()`)
  await sleep(TAKES_KEYBOARD)
  assert.equal(await inTab.evaluate('document.hasFocus()'), false)
  browser.press('ctrl+shift+g')
  await browser.click('.tab-item[title*="Choices"]')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  await inTab.until('document.hasFocus()')
})

test("in a hidden tab, an extension's page leaves the keyboard to whoever has it, whatever its script does", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await inTab.until('document.hasFocus()')
  const whatComesOf = (action: string) =>
    inTab.evaluate(`new Promise(resolve => {
      addEventListener('focus', () => resolve('takes it'), { once: true })
      ${action}
      setTimeout(resolve, ${TAKES_KEYBOARD}, 'waits')
    })`)
  const openDialog = (html: string) => `{
    const dialog = document.createElement('dialog')
    dialog.setHTMLUnsafe(${JSON.stringify(html)})
    document.body.append(dialog)
    dialog.showModal()
  }`
  browser.press('ctrl+2')
  await showsTabs(browser, 'second', '[linked]', 'Choices')
  await hasKeyboard(browser, 'linked')
  browser.press('ctrl+l')
  await browser.until(`document.activeElement.id === 'tab-editor-input'`)
  browser.press('Escape')
  await hasKeyboard(browser, 'linked')
  browser.press('ctrl+1')
  await showsTabs(browser, '[second]', 'linked', 'Choices')
  await hasKeyboard(browser, 'second')
  // As a script writes it, and with a page of its own.
  for (const attributes of [{}, { srcdoc: 'text' }]) {
    const openEditor = `new Promise(resolve => {
      const frame = Object.assign(document.createElement('iframe'), ${JSON.stringify(attributes)})
      function edit() {
        frame.contentWindow.addEventListener('focus', () => resolve('takes it'))
        frame.contentDocument.body.contentEditable = 'true'
        frame.contentDocument.body.focus()
        frame.contentWindow.focus()
      }
      frame.onload = () => setTimeout(edit)
      document.body.append(frame)
      edit()
      setTimeout(resolve, ${TAKES_KEYBOARD}, 'waits')
    })`
    assert.equal(await inTab.evaluate(openEditor), 'waits', JSON.stringify(attributes))
  }
  // Also while no part of the window has the keyboard.
  await editAddress(browser)
  const program = await startOtherProgram()
  await browser.until('!document.hasFocus()')
  await inTab.evaluate(`(() => {
    document.body.append(document.createElement('iframe'))
    const editor = frames[frames.length - 1]
    editor.document.body.contentEditable = 'true'
    editor.document.body.focus()
  })()`)
  program.end()
  await browser.until(IS_EDITING)
  await sleep(TAKES_KEYBOARD)
  browser.type('typed')
  await browser.until(`document.activeElement.value?.includes('typed')`)
  browser.press('Escape')
  await hasKeyboard(browser, 'second')

  await inTab.evaluate(`document.querySelectorAll('iframe').forEach(added => added.remove())`)
  const popup = await openPopup()
  await popup.until('document.hasFocus()')
  await inTab.evaluate(`document.body.append(Object.assign(document.createElement('form'), {
    innerHTML: '<label>Agree <input type="checkbox" id="agree" required></label><input id="code"><button>Send</button>'
  }))`)
  const steps = [
    `document.getElementById('agree').reportValidity()`,
    `document.querySelector('label').click()`,
    `const { code, 2: send } = document.querySelector('form').elements
    send.onclick = () => code.setCustomValidity('Unknown')
    send.click()`,
    `location.hash = 'agree'`,
    `const part = document.createElement('div')
    document.querySelector('form').append(part)
    part.setHTMLUnsafe('<p><template shadowrootmode="open"><dialog><input></dialog></template></p>')
    part.firstChild.shadowRoot.firstChild.showModal()`,
    'window.focus()',
    openDialog('<p hidden><input autofocus></p><p contenteditable>Name</p>'),
  ]
  for (const step of steps) {
    // To the engine the user is then at work in all pages of the extension.
    browser.press('x')
    assert.equal(await whatComesOf(step), 'waits', step)
  }
  assert.equal(await inTab.evaluate(`document.getElementById('agree').checked`), true)
  await inTab.evaluate(`document.querySelector('form').remove()`)
  await popup.until('document.hasFocus()')
  browser.press('Escape')
  await browser.until(`!${HAS_POPUP}`)
  browser.press('ctrl+shift+Tab')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  await inTab.until(`document.hasFocus() && document.activeElement.isContentEditable`)
  await inTab.evaluate(`document.querySelector('dialog').remove()`)

  await inTab.evaluate(`document.querySelector('body > input').focus()`)
  await editAddress(browser)
  await inTab.until('!document.hasFocus()')
  const component = (html: string) => `<p><template shadowrootmode="open">${html}</template></p>`
  await inTab.evaluate(openDialog(component(component('<textarea></textarea>'))))
  browser.press('Escape')
  await inTab.until(
    `document.hasFocus() && document.activeElement.shadowRoot?.activeElement.shadowRoot.activeElement.localName === 'textarea'`,
  )
  browser.press('Escape')
  await inTab.until(`document.activeElement.matches('body > input')`)
  await inTab.evaluate(`document.querySelector('dialog').remove()`)

  await inTab.evaluate(openDialog('<textarea></textarea>'))
  await inTab.until(`document.activeElement.localName === 'textarea'`)
  await editAddress(browser)
  await inTab.until('!document.hasFocus()')
  await inTab.evaluate(`document.querySelector('dialog').close()`)
  browser.press('Escape')
  await inTab.until(`document.activeElement.matches('body > input')`)
  await inTab.evaluate(`document.querySelector('dialog').remove()`)
})

test("back from the address bar, an extension's page has the focus where a tab would have it", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  const focused = () =>
    inTab.evaluate<string>('document.activeElement.id || document.activeElement.localName')
  await inTab.evaluate(`document.body.insertAdjacentHTML('beforeend', \`<p style="margin:300px 0">Text</p><div popover id="notice">Saved</div>
    <dialog><div tabindex="-1"><input id="first"><input id="second"></div></dialog>\`)`)
  async function whileAway(action: string): Promise<unknown> {
    await inTab.evaluate(`document.querySelector('body > input').focus()`)
    await editAddress(browser)
    await inTab.until('!document.hasFocus()')
    return inTab.evaluate(action)
  }

  await whileAway('document.body.focus()')
  browser.press('Escape')
  await inTab.until(`document.hasFocus() && document.activeElement.matches('body > input')`)

  // As some do to copy it.
  await whileAway(`getSelection().selectAllChildren(document.querySelector('p'))`)
  browser.press('Escape')
  await inTab.until(`document.hasFocus() && document.activeElement.matches('body > input')`)

  // So do libraries that keep the focus in a dialog.
  const openDialog = `(() => {
    document.querySelector('dialog').showModal()
    const fields = [...document.querySelectorAll('dialog input')].filter(field => !field.closest('[inert]'))
    fields.find(field => (field.focus(), document.activeElement === field))
    return fields.length
  })()`
  assert.equal(await whileAway(openDialog), 2)
  browser.press('Escape')
  await inTab.until('document.hasFocus()')
  await becomes(focused, 'first')
  await inTab.evaluate(`document.querySelector('dialog').close()`)
  await becomes(focused, 'input')

  await whileAway('notice.showPopover(), notice.hidePopover()')
  browser.press('Escape')
  await inTab.until('document.hasFocus()')
  await becomes(focused, 'input')
  await inTab.evaluate('document.activeElement.blur(), notice.showPopover()')
  await sleep(TAKES_KEYBOARD)
  assert.equal(await focused(), 'body')
  await inTab.evaluate('notice.remove()')

  await whileAway('')
  await clickInFrame(browser, inTab, 'p')
  await inTab.until('document.hasFocus()')
  await sleep(TAKES_KEYBOARD)
  assert.equal(await focused(), 'body')
  await inTab.evaluate(`document.querySelectorAll('p, dialog').forEach(added => added.remove())`)
})

test("in a tab, an extension's page has the keyboard once more when it is loaded anew", async () => {
  const find = () => browser.findInExtension('options.html?tab')
  const reloads = ['F5', 'ctrl+r', '#reload-button', 'F5', 'ctrl+r', '#reload-button']
  await (await find()).until('document.hasFocus()')
  for (const [index, how] of reloads.entries()) {
    await (await find()).evaluate('window.isOld = true')
    await (how.startsWith('#') ? browser.click(how) : browser.press(how))
    await keepTrying(`the keyboard after reload ${index} (${how})`, async () =>
      (await find())
        .evaluate(`!window.isOld && document.hasFocus() && document.activeElement.matches('input')`)
        .catch(() => false),
    )
  }
})

test("in a tab, an extension's page asks before unsaved work is lost, and never over another tab", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await clickInFrame(browser, inTab, 'input')
  await inTab.evaluate(`void addEventListener('beforeunload', event => event.preventDefault())`)
  const value = () => inTab.evaluate(`document.querySelector('input').value`)
  browser.type('work')
  await becomes(value, 'work')
  const reload = 'void setTimeout(() => location.reload())'
  await ask(inTab, reload)
  browser.press('Escape')
  assert.equal(await value(), 'work')
  for (const leave of [
    () => browser.press('F5'),
    () => browser.click('#reload-button'),
    () => typeAddress(browser, web.at('first')),
  ]) {
    await leave()
    await stayInPage()
    assert.equal(await value(), 'work')
  }
  await inTab.evaluate('void close()')
  await stayInPage('message-box')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  assert.equal(await value(), 'work')
  await inTab.evaluate(`document.querySelector('input').focus()`)
  await ask(inTab, reload)
  browser.press('Return')
  await becomes(value, '')
  const { answer } = await ask(inTab, `confirm('Sure?')`)
  browser.press('ctrl+Tab')
  await showsTabs(browser, '[second]', 'linked', 'Choices')
  assert.equal(await answer, false)
  browser.press('ctrl+shift+Tab')
  await showsTabs(browser, 'second', 'linked', '[Choices]')
})

test("in a tab, an extension's page also stays for a frame in it, and while it is too busy to say", async () => {
  const inTab = await browser.findInExtension('options.html?tab')
  await inTab.evaluate(`new Promise(resolve => {
    const frame = document.createElement('iframe')
    Object.assign(frame, { src: 'popup.html', onload: resolve })
    document.body.append(frame)
  })`)
  await inTab.evaluate(`void frames[0].addEventListener('beforeunload', event => event.preventDefault())`)
  await clickInFrame(browser, inTab, 'iframe')
  await inTab.until('frames[0].document.hasFocus()')
  browser.press('F5')
  await stayInPage()
  await inTab.evaluate(
    'void setTimeout(() => { for (const end = performance.now() + 4000; performance.now() < end; ); })',
  )
  await browser.click('#reload-button')
  await stayInPage()
  assert.equal(await inTab.evaluate('frames.length'), 1, 'it was not loaded anew')
})

test("in an extension's own window the keys for reloading, zooming and closing are about that window", async () => {
  const before = await browser.countWindows()
  await askHost(browser, 'openOptions', withPopup.id)
  const options = await browser.findInExtension('options.html#window')
  await options.until('document.hasFocus()')
  await options.evaluate('window.isOld = true')
  browser.press('F5')
  await options.until(
    `!window.isOld && document.hasFocus() && chrome.tabs.query({}).then(tabs => tabs.length === 3)`,
  )
  browser.press('ctrl+plus')
  await options.until('devicePixelRatio > 1')
  browser.press('ctrl+0')
  await options.until('devicePixelRatio === 1')

  await options.evaluate(`void (onbeforeunload = event => event.preventDefault())`)
  for (const close of [() => browser.press('ctrl+w'), () => options.evaluate('void close()')]) {
    await close()
    await keepTrying('the question', () => isAsking(options))
    do browser.press('Escape')
    while (await isAsking(options))
  }
  await options.evaluate('void (onbeforeunload = null)')
  browser.press('ctrl+w')
  await becomes(browser.countWindows, before)
})

test('an options page that saves and closes in one go has saved', async () => {
  const before = await browser.countWindows()
  await askHost(browser, 'openOptions', withPopup.id)
  const options = await browser.findInExtension('options.html#window')
  await options.until(`document.readyState === 'complete'`)
  await options.evaluate(`void chrome.alarms.create('saved', { delayInMinutes: 600 }), close()`)
  await becomes(browser.countWindows, before)
  const worker = await workerOf(browser, withPopup)
  assert.equal(await worker.evaluate(`chrome.alarms.get('saved').then(alarm => alarm?.name)`), 'saved')
})

test('turning an extension off closes its tab and its one options window', async () => {
  const before = await browser.countWindows()
  await askHost(browser, 'openOptions', withPopup.id)
  await askHost(browser, 'openOptions', withPopup.id)
  await becomes(browser.countWindows, before + 1)
  const options = await browser.findInExtension('options.html#window')
  await options.until(`document.hasFocus() && chrome.tabs.query({}).then(tabs => tabs.length === 3)`)
  await options.evaluate(`addEventListener('keyup', ({ key }) => { window.lastKey = key })`)
  browser.press('ctrl+n', 'x')
  await options.until(`window.lastKey === 'x'`)
  assert.equal(await browser.countWindows(), before + 1)
  await askHost(browser, 'setEnabled', { id: withPopup.id, on: false })
  await becomes(browser.countWindows, before)
  await showsTabs(browser, 'second', '[linked]')
  await browser.until(`document.querySelector('${pinnedButton(withPopup)}') === null`)
})

test('the last browser window asks about unsaved work in a tab, and leaves that in an own window of an extension alone', async () => {
  await askHost(browser, 'setEnabled', { id: withPopup.id, on: true })
  const own = await workerOf(browser, withPopup)
  await own.evaluate(`chrome.tabs.create({ url: 'options.html?last' })`)
  await showsTabs(browser, 'second', 'linked', '[Choices]')
  const inTab = await browser.findInExtension('options.html?last')
  await clickInFrame(browser, inTab, 'input')
  await inTab.evaluate(`void addEventListener('beforeunload', event => event.preventDefault())`)
  const window = Number(xdotool('getactivewindow'))
  await askHost(browser, 'openOptions', withPopup.id)
  const options = await browser.findInExtension('options.html#window')
  await options.until(`document.hasFocus() && document.activeElement.matches('input')`)
  browser.type('work')
  await options.until(`document.querySelector('input').value === 'work'`)
  await options.evaluate(`void (onbeforeunload = event => event.preventDefault())`)
  const taskbar = await startOtherProgram()
  // Each page is asked by the engine, and the busy one answers last.
  await browser.evaluate(
    'void setTimeout(() => { for (const end = performance.now() + 1000; performance.now() < end; ); })',
  )
  taskbar.closeWindow(window)
  const question = `document.querySelector('dialog[open]')`
  await browser.until(
    `${question}?.innerText.includes('"Choices"') && ${question}.contains(document.activeElement) && document.hasFocus()`,
  )
  await browser.click('dialog[open] .primary')
  await becomes(browser.countWindows, 1)
  taskbar.end()
  await options.until(`document.hasFocus() && document.querySelector('input').value === 'work'`)
  await options.evaluate('void (onbeforeunload = null)')
  browser.press('ctrl+w')
  await keepTrying('the end of the program', async () => (await browser.countWindows().catch(() => 0)) === 0)
})
