import assert from 'node:assert/strict'
import { execFile } from 'node:child_process'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { pinnedButton, profileWith, writeExtension } from '../extensions/support.ts'
import { type BrowserWithTools, startWithTools } from '../support/agentTools.ts'
import { type TabPage, xdotool } from '../support/browser.ts'
import { openSite, type Site } from '../support/site.ts'
import { editAddress, openTab } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { IN_COMPOSER, IS_RUNNING } from './panel.ts'

let browser: BrowserWithTools
let site: Site
let page: TabPage

/** By then the window has heard that no page has the keyboard. */
const LOSS_IS_TOLD = 500

const FORM = `<input id="field"><button onclick="log.push('click')">Go</button>
  <button onclick="log.push(confirm('Sure?'))">Ask</button>
  <button onpointerdown="document.title = 'pressed'" onclick="for (const end = Date.now() + 2000; Date.now() < end; );">Slow</button>
  <textarea id="draft" onfocus="select()"></textarea>
  <button onpointerenter="document.title = 'approached'" onmouseenter="for (const end = Date.now() + 800; Date.now() < end; );">Near</button>
  <script>
    log = []
    addEventListener('keydown', ({ key, target }) => target === draft || log.push(key), true)
  </script>`

const NOTES = '<textarea id="notes" autofocus></textarea>'
/** The page draws its own list, as most do, and closes it when that or the whole window loses the focus. */
const MENU = `<button onclick="menu.hidden = false; choice.focus()">Open</button>
  <button onclick="question.showModal()">Ask</button>
  <div id="menu" hidden><input id="choice" onblur="menu.hidden = true" onkeydown="log.push(event.key)"></div>
  <dialog id="question"><button onclick="question.close(); log.push('yes')">Yes</button></dialog>
  <script>log = []; onblur = () => (menu.hidden = true)</script><hr>`

/** Types without a pause until the agent has done its work, and gives what was typed. */
async function typeDuring(work: () => Promise<unknown>): Promise<string> {
  let isWorking = true
  const working = work().finally(() => {
    isWorking = false
  })
  let typed = ''
  while (isWorking) {
    await promisify(execFile)('xdotool', ['type', '--delay', '60', 'abcdefghij'])
    typed += 'abcdefghij'
  }
  await working
  return typed
}

/**
 * Lets the agent click, type and press Enter while the user types without a pause, and gives what the user typed. The
 * keyboard is the user's when that is all in their field, and the page has seen the agent's input alone.
 */
async function typeBesideAgent(): Promise<string> {
  await page.evaluate('log.length = 0')
  const typed = await typeDuring(async () => {
    assert.match(await browser.tool('click', { id: 2 }), /^Clicked/)
    assert.match(await browser.tool('type_text', { id: 1, text: 'AGENT', press_enter: true }), /^Typed/)
  })
  assert.deepEqual(await page.evaluate('[field.value, log.splice(0)]'), ['AGENT', ['click', 'Enter']])
  return typed
}

/** A key that was held back can come after one that was not. */
const sorted = (text: string) => [...text].sort().join('')

async function endsUpIn(read: () => Promise<string>): Promise<void> {
  const typed = await typeBesideAgent()
  browser.type('z')
  await becomes(async () => sorted(await read()), sorted(`${typed}z`))
}

/** What the user wrote before a task is given along with the page. */
async function openForTask(name: string): Promise<TabPage> {
  await browser.tool('endTask')
  await browser.tool('beginTask')
  assert.match(await browser.tool('navigate', { url: `${site.address}/${name}` }), /^Loaded/)
  await browser.tool('read_page')
  return browser.findPage(`/${name}`)
}

const extension = writeExtension(
  'Notes',
  { action: { default_popup: 'popup.html' } },
  { 'popup.html': `<!doctype html><body style="width: 200px">${NOTES}` },
)

before(async () => {
  site = await openSite({
    form: FORM,
    notes: NOTES,
    leaving: `<a href="next">Next</a><form action="next"><input name="for"></form>${NOTES}`,
    next: NOTES,
    menu: MENU + NOTES,
    sending: `<form action="next">${NOTES}<button>Send</button></form>`,
    late: `<button onclick="setTimeout(() => after.focus(), 10)">Soon</button>
      <button onclick="setTimeout(() => after.focus(), 200)">Late</button><input id="notes">
      <button id="after" onclick="log.push('pressed')">After</button>
      <script>log = []; notes.onchange = () => log.push('change')</script>`,
    away: `<button onclick="log.push('click')">Go</button>${NOTES}<iframe src="OTHER/inner"></iframe>
      <script>log = []</script>`,
    changes: `<button>Go</button><form onsubmit="log.push(model); return false"><input id="field" onchange="model = value"></form>
      <textarea id="notes"></textarea><script>log = []; model = ''</script>`,
    code: `<button>Send code</button><p>${'<input maxlength="1">'.repeat(4)}</p><script>
      for (const box of document.querySelectorAll('input')) box.oninput = () => setTimeout(() => box.nextSibling?.focus())</script>`,
    rows: `${NOTES}${Array.from({ length: 60 }, (_, row) => `<p><button onclick="log.push(${row})">Remove</button>`).join('')}
      <script>log = []</script>`,
    choices: `<button onclick="log.push('click')">Go</button><select id="size"><option>S<option>M</select>
      <script>log = []</script>`,
    busy: `<script>onkeydown = () => (document.title = 'pressed')
      onkeyup = () => { for (const end = Date.now() + 1000; Date.now() < end; ); }</script>`,
    besideBusy: `<iframe src="OTHER/alwaysBusy"></iframe><script>log = []; onkeydown = ({ key }) => log.push(key)</script>`,
    alwaysBusy: `<script>setInterval(() => { for (const end = Date.now() + 300; Date.now() < end; ); })</script>`,
    besideFrame: `${MENU}<iframe src="/inner"></iframe>`,
    besideSite: `${MENU}<iframe src="OTHER/inner"></iframe>`,
    inner: '<textarea id="notes" style="position: fixed; inset: 0; width: 100%"></textarea>',
  })
  browser = await startWithTools({
    userDataPath: profileWith([extension]),
    settings: { extPinned: [extension.id] },
  })
  await browser.tool('navigate', { url: `${site.address}/notes` })
  await browser.tool('new_tab', { url: `${site.address}/form` })
  page = await browser.findPage('/form')
  await browser.tool('beginTask')
  await browser.until(IS_RUNNING)
  await browser.tool('read_page')
})

after(async () => {
  await browser?.close()
  site?.close()
})

test('in the composer, with the caret within the text, also while the agent changes the tab', async () => {
  await browser.click('#agent-button')
  await browser.click('.agent-input')
  await browser.until(IN_COMPOSER)
  browser.type('()')
  browser.press('Left')
  const text = () => browser.evaluate<string>(`document.querySelector('.agent-input').value`)
  await endsUpIn(async () => (await text()).replace(/^\((.*)\)$/, '$1'))

  for (const line of (await browser.tool('list_tabs')).split('\n')) {
    await browser.tool('switch_tab', { tab_id: line.slice(2).split(' ')[0] })
  }
  await browser.tool('navigate', { url: `${site.address}/form` })
  await browser.tool('read_page')
  browser.type('Q')
  await becomes(async () => (await text()).slice(-3), 'zQ)')
})

test('in the composer, when a click of the agent makes the page ask something', async () => {
  assert.match(await browser.tool('click', { id: 3 }), /^Failed: The page opened a dialog/)
  await browser.until(`document.querySelector('.page-dialog')?.checkVisibility()`)
  browser.type(' x')
  await browser.until(`document.querySelector('.agent-input').value.endsWith('Q x)')`)
  await browser.click('.page-dialog .button:not(.primary)')
  await becomes(() => page.evaluate('log'), [false])
})

test('keys that are no text, and shortcuts, are handed on too', async () => {
  await browser.click('.agent-input')
  await browser.until(IN_COMPOSER)
  await page.evaluate('log.length = 0')
  const clicking = browser.tool('click', { id: 4 })
  await browser.until(`document.querySelector('.tab-item[title^="pressed"]')`)
  browser.press('x', 'ctrl+a', 'a', 'c', 'Left', 'B', 'shift+Return', 'Delete', 'd')
  await clicking
  await becomes(() => browser.evaluate(`document.querySelector('.agent-input').value`), 'aB\nd')
  assert.deepEqual(await page.evaluate('log'), [])
})

for (const [when, id, title] of [
  ['just before', 6, 'approached'],
  ['just after', 4, 'pressed'],
] as const) {
  test(`where the user clicks ${when} the agent does, in its page or beside it`, async () => {
    const clickBeside = async (click: () => unknown) => {
      await page.hover('#draft')
      await page.evaluate(`document.title = draft.value = ''`)
      await browser.until(`!document.querySelector('.tab-item[title^="${title}"]')`)
      const clicking = browser.tool('click', { id })
      await browser.until(`document.querySelector('.tab-item[title^="${title}"]')`)
      await click()
      assert.match(await clicking, /^Clicked/)
    }
    await browser.click('.agent-input')
    await clickBeside(() => xdotool('click', 1))
    browser.type('page')
    await becomes(() => page.evaluate('draft.value'), 'page')

    await clickBeside(() => browser.click('.agent-input'))
    browser.press('ctrl+a')
    browser.type('panel')
    await becomes(() => browser.evaluate(`document.querySelector('.agent-input').value`), 'panel')
  })
}

test('in the address bar, also when the page asks something, and then for its question', async () => {
  const text = () => browser.evaluate<string>(`document.getElementById('tab-editor-input').value`)
  await editAddress(browser)
  await endsUpIn(text)

  await page.evaluate('log.length = 0')
  assert.match(await browser.tool('click', { id: 3 }), /^Failed: The page opened a dialog/)
  await browser.until(`document.querySelector('.page-dialog')?.checkVisibility()`)
  browser.type(' x')
  await becomes(async () => (await text()).slice(-2), ' x')
  browser.press('Escape')
  await browser.until(`document.activeElement.closest('.page-dialog')`)
  browser.press('Return')
  await becomes(() => page.evaluate('log'), [true])
})

test("the agent's Enter presses no button of a message box", async () => {
  await browser.tool('showMessageBox')
  await page.evaluate('log.length = 0')
  await browser.until(`document.activeElement.closest('dialog:modal')`)
  assert.match(await browser.tool('click', { id: 2 }), /^Clicked/)
  assert.match(await browser.tool('press_key', { key: 'Enter' }), /^Failed: The page cannot get the keyboard/)
  assert.ok(await browser.evaluate(`document.querySelector('dialog:modal') !== null`))
  browser.press('Return')
  await browser.until(`!document.querySelector('dialog:modal')`)
  assert.deepEqual(await page.evaluate('log.splice(0)'), ['click'])
})

test('in another field of the same page', async () => {
  await page.click('#draft')
  await endsUpIn(() => page.evaluate('draft.value'))
})

test("the user's undo takes back nothing of the agent's, and leaves them in their field", async () => {
  await page.click('#draft')
  await page.evaluate(`draft.value = ''`)
  browser.type('mine')
  await page.until(`draft.value === 'mine'`)
  await browser.tool('type_text', { id: 1, text: 'AGENT' })
  browser.press('ctrl+z')
  browser.type('!')
  await becomes(() => page.evaluate('[field.value, draft.value]'), ['AGENT', 'mine!'])
})

test('the agent waits until the user has chosen from an open list', async () => {
  page = await openForTask('choices')
  await page.click('#size')
  await page.until(`size.matches(':open')`)
  const clicking = browser.tool('click', { id: 1 })
  await sleep(1000)
  assert.deepEqual(await page.evaluate(`[size.matches(':open'), log]`), [true, []])
  browser.press('Down', 'Return')
  await becomes(() => page.evaluate('[size.value, log]'), ['M', ['click']])
  await clicking
})

test('the agent waits for a pause in what the user types into the popup of an extension', async () => {
  page = await openForTask('form')
  await page.evaluate(`addEventListener('click', () => { clickedAt = Date.now() })`)
  await browser.click(pinnedButton(extension))
  const popup = await browser.findInExtension('popup.html')
  await popup.until('document.hasFocus()')
  await popup.evaluate(`addEventListener('keydown', () => { lastKeyAt = Date.now() })`)
  const typing = promisify(execFile)('xdotool', ['type', '--delay', '50', 'without a pause between words'])
  await popup.until(`notes.value !== ''`)
  assert.match(await browser.tool('click', { id: 2 }), /^Clicked/)
  await typing
  await becomes(() => popup.evaluate('notes.value'), 'without a pause between words')
  assert.ok((await page.evaluate<number>('clickedAt')) > (await popup.evaluate<number>('lastKeyAt')))
  browser.press('Escape')
})

test("the popup of an extension leaves the keyboard to the agent's key until the page has it", async () => {
  page = await openForTask('besideBusy')
  await browser.click(pinnedButton(extension))
  const popup = await browser.findInExtension('popup.html')
  await popup.until('document.hasFocus()')
  assert.match(await browser.tool('press_key', { key: 'x' }), /^Pressed/)
  assert.deepEqual(await page.evaluate('log'), ['x'])
  browser.type('on')
  await becomes(() => popup.evaluate('notes.value'), 'on')
  browser.press('Escape')
})

test("far down in a page the agent's click hits its target, though the user's letters scroll back", async () => {
  page = await openForTask('rows')
  await page.click('#notes')
  await typeDuring(() => browser.tool('click', { id: 52 }))
  assert.deepEqual(await page.evaluate('log'), [50])
})

test("an address is opened though the agent's own Enter still keeps its page busy", async () => {
  page = await openForTask('busy')
  const pressing = browser.tool('press_key', { key: 'Enter' })
  await browser.until(`document.querySelector('.tab-item.active[title^="pressed"]')`)
  await openTab(browser, `${site.address}/next`)
  await browser.findPage('/next')
  browser.press('ctrl+w')
  await browser.until(`!document.querySelector('.tab-item[title^="next"]')`)
  await pressing
})

test('the page in which the user writes is left only when they say so', async () => {
  page = await openForTask('leaving')
  for (const [tool, input] of [
    ['click', { id: 1 }],
    ['type_text', { id: 2, text: 'AGENT', press_enter: true }],
    ['go_back', {}],
    ['navigate', { url: `${site.address}/next` }],
  ] as const) {
    await page.evaluate(`notes.value = ''`)
    await page.click('#notes')
    const typing = promisify(execFile)('xdotool', ['type', '--delay', '100', 'a sentence'])
    await page.until(`notes.value !== ''`)
    assert.match(await browser.tool(tool, input), /^Failed: The page opened a dialog \(leave\)/)
    await typing
    await browser.click(`.page-dialog .button${tool === 'navigate' ? '.primary' : ':not(.primary)'}`)
    await browser.until(`!document.querySelector('.page-dialog')`)
    if (tool !== 'navigate') assert.match(await page.evaluate('notes.value'), /^a/)
  }
  await browser.findPage('/next')
})

test('the user leaves the page unasked, and the agent may send what they wrote', async () => {
  page = await openForTask('sending')
  const write = async () => {
    await page.click('#notes')
    browser.type('abc')
    await page.until(`notes.value === 'abc'`)
    await browser.tool('read_page')
  }
  await write()
  // Whoever has kept the page from the agent may still leave it.
  assert.match(await browser.tool('navigate', { url: `${site.address}/next` }), /dialog \(leave\)/)
  await browser.click('.page-dialog .button:not(.primary)')
  browser.press('F5')
  await page.until(`notes.value === ''`)
  await write()
  assert.match(await browser.tool('click', { id: 2 }), /^Clicked.*next/)
})

test('what the page focuses late does not get the keys, and a field tells of its text when the user leaves it', async () => {
  page = await openForTask('late')
  await page.click('#notes')
  browser.type('a')
  let typed = 'a'
  for (const id of [1, 2]) {
    typed += await typeDuring(() => browser.tool('click', { id }))
    await becomes(async () => sorted(await page.evaluate('notes.value')), sorted(typed))
  }
  assert.deepEqual(await page.evaluate('log'), [])
  assert.match(await browser.tool('press_key', { key: 'Enter' }), /^Pressed/)
  await becomes(() => page.evaluate('log'), ['pressed'])
  browser.press('Tab')
  await becomes(() => page.evaluate('log'), ['pressed', 'change'])
})

for (const [place, name] of [
  ['another field', 'menu'],
  ['a frame', 'besideFrame'],
  ["another site's frame", 'besideSite'],
] as const) {
  test(`what the agent opens gets its keys, and stays open, while the user types in ${place}`, async () => {
    const beside = await openForTask(name)
    await beside.click(name === 'menu' ? '#notes' : 'iframe')
    const frame = name === 'besideSite' ? await browser.findFrame('/inner') : beside
    const text = () => frame.evaluate<string>(`(${name === 'besideFrame' ? 'frames[0].' : ''}notes.value)`)
    browser.type('a')
    await becomes(text, 'a')
    const typed = await typeDuring(async () => {
      assert.match(await browser.tool('click', { id: 1 }), /^Clicked/)
      assert.match(await browser.tool('press_key', { key: 'ArrowDown' }), /^Pressed/)
    })
    assert.deepEqual(await beside.evaluate('[menu.hidden, log.splice(0)]'), [false, ['ArrowDown']])
    await becomes(async () => sorted(await text()), sorted(`a${typed}`))

    await browser.tool('click', { id: 2 })
    await browser.tool('press_key', { key: 'Enter' })
    assert.deepEqual(await beside.evaluate('log'), ['yes'])
    await sleep(LOSS_IS_TOLD)
    assert.ok(
      await browser.evaluate(`document.body.classList.contains('focused')`),
      'the window counts as left',
    )
  })
}

test('a page that waits for "change" has heard of the text when Enter sends it, whoever wrote it', async () => {
  page = await openForTask('changes')
  await page.click('#notes')
  browser.type('a')
  await page.until(`notes.value === 'a'`)
  await browser.tool('type_text', { id: 2, text: 'by agent', press_enter: true })
  await becomes(() => page.evaluate('log'), ['by agent'])

  await page.click('#field')
  browser.press('ctrl+a')
  browser.type('mine')
  await page.until(`field.value === 'mine'`)
  await browser.tool('click', { id: 1 })
  browser.press('Return')
  await becomes(() => page.evaluate('log'), ['by agent', 'mine'])

  await editAddress(browser)
  await browser.tool('type_text', { id: 2, text: 'next', press_enter: true })
  await becomes(() => page.evaluate('log'), ['by agent', 'mine', 'next'])
  browser.press('Escape', 'Escape')
})

test('a code goes into its boxes though the agent has just clicked', async () => {
  page = await openForTask('code')
  await page.click('input')
  await browser.tool('click', { id: 1 })
  const text = () =>
    page.evaluate(`Array.from(document.querySelectorAll('input'), ({ value }) => value).join('')`)
  for (const typed of ['1', '12', '123']) {
    browser.type(typed.slice(-1))
    await becomes(text, typed)
  }
})

for (const [place, selector] of [
  ['a field', '#notes'],
  ["another site's frame", 'iframe'],
] as const) {
  test(`back from the address bar in ${place}, not on the button that the agent has clicked meanwhile`, async () => {
    page = await openForTask('away')
    const frame = selector === 'iframe' ? await browser.findFrame('/inner') : page
    await page.click(selector)
    browser.type('a')
    await becomes(() => frame.evaluate('notes.value'), 'a')
    await editAddress(browser)
    for (const _ of [1, 2]) assert.match(await browser.tool('click', { id: 1 }), /^Clicked/)
    browser.press('Escape', 'Escape')
    await frame.until(`document.hasFocus() && document.activeElement === notes`)
    browser.type(' b')
    await becomes(() => frame.evaluate('notes.value'), 'a b')
    assert.deepEqual(await page.evaluate('log'), ['click', 'click'])
  })
}

test('from the address bar the user comes back to their text, which the agent leaves alone, as it does what it opens', async () => {
  page = await openForTask('menu')
  await page.click('#notes')
  browser.type('a')
  await page.until(`notes.value === 'a'`)
  await editAddress(browser)
  assert.match(await browser.tool('press_key', { key: 'Enter' }), /^Pressed/)
  assert.match(await browser.tool('click', { id: 1 }), /^Clicked/)
  assert.match(await browser.tool('press_key', { key: 'ArrowDown' }), /^Pressed/)
  assert.deepEqual(await page.evaluate('[notes.value, menu.hidden, log]'), ['a', false, ['ArrowDown']])
  browser.press('Escape', 'Escape')
  await page.until('document.hasFocus() && document.activeElement === notes')
  browser.type('b')
  await becomes(() => page.evaluate('notes.value'), 'ab')
})

test('back from the address bar who reads can scroll by the space key, which would press a focused button', async () => {
  page = await openForTask('away')
  await page.evaluate('notes.blur()')
  browser.press('Shift_L')
  await editAddress(browser)
  assert.match(await browser.tool('click', { id: 1 }), /^Clicked/)
  browser.press('Escape', 'Escape')
  await page.until('document.hasFocus() && document.activeElement === document.body')
})

test('in the other pane of a split', async () => {
  page = await openForTask('form')
  browser.press('ctrl+shift+g')
  const notes = await browser.findPage('/notes')
  await notes.until('!document.hidden')
  await browser.click('.tab-item[title^="notes"]')
  await notes.evaluate('notes.focus()')
  await notes.until('document.hasFocus()')
  await endsUpIn(() => notes.evaluate('notes.value'))
  await browser.until(`document.querySelector('.tab-item.active[title^="notes"]')`)
})

test('in another window', async () => {
  browser.press('ctrl+shift+n')
  const other = await browser.findWindow(
    `!document.querySelector('.agent-panel') && document.activeElement.id === 'tab-editor-input' && document.hasFocus()`,
  )
  await endsUpIn(() => other.evaluate(`document.getElementById('tab-editor-input').value`))
})
