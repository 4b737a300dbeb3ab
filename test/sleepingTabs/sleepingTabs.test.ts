import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { choose } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { becomes } from '../support/wait.ts'

const FILLING = 'style="position: fixed; inset: 0; width: 100%; height: 100%"'

const WRITES = `function write() {
    const { contentDocument } = document.querySelector('iframe')
    contentDocument.open()
    contentDocument.write('<body contenteditable style="height: 100vh">')
    contentDocument.close()
  }`

const pages = {
  book: `<p>${'Once upon a time there was a browser. '.repeat(30)}`.repeat(80),
  story: '<p>Once upon a time</p><div style="height: 5000px"></div>',
  choice:
    '<select><option>one<option>two</select><input type="password"><iframe sandbox src="form"></iframe>',
  // The frame is of another site, and tells the page what happens in it.
  letter: `<iframe src="OTHER/form" ${FILLING}></iframe>
    <script>onmessage = ({ data }) => { globalThis.heard = data }</script>`,
  form: `<textarea ${FILLING} onfocus="top.postMessage('focus', '*')" oninput="top.postMessage(value, '*')"></textarea>
    <script>top.postMessage('loaded', '*')</script>`,
  // Many editors are like this: a frame that a script has written, some in place of a page that was there.
  editor: `<iframe ${FILLING}></iframe><script>${WRITES} write()</script>`,
  oldEditor: `<iframe src="story" ${FILLING}></iframe><script>${WRITES}
    frames[0].document
    frames[0].addEventListener('load', write)
  </script>`,
  drawing: `<p ${FILLING}>Draw<script>onpointerdown = () => { onbeforeunload = event => event.preventDefault() }</script>`,
  order: '<form method="post" action="receipt"><button>Pay</button></form>',
}

let site: Site
let browser: Browser

const tab = (title: string) => `.tab-item[title^="${title}"]`

async function open(name: string): Promise<void> {
  await takeKeyboard('ctrl+t')
  await load(name)
}

/** A page that has just got the keyboard can still take it back from a menu. */
async function takeKeyboard(keys: string): Promise<void> {
  browser.press(keys)
  await browser.until(`document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`)
}

async function load(name: string, window: Pick<Browser, 'until'> = browser): Promise<void> {
  browser.type(`${site.address}/${name}`)
  browser.press('Return')
  await window.until(`document.querySelector('${tab(name)}.active')`)
}

const isAsleep = (name: string) =>
  browser.evaluate<boolean>(`document.querySelector('${tab(name)}.corv-sleeping') !== null`)

/** Gives what the browser says about it. */
async function putOthersToSleep(): Promise<string> {
  await browser.until(`!document.querySelector('.toast')`)
  await takeKeyboard('ctrl+l')
  await browser.click('#menu-button')
  await choose(browser, 'Tools')
  await choose(browser, 'Put other tabs to sleep')
  await browser.until(`document.querySelector('.toast')`)
  return browser.evaluate(`document.querySelector('.toast').textContent`)
}

before(async () => {
  site = await openSite(pages)
  // Then no log can tell how a page was asked for.
  browser = await startBrowser({ settings: { devNetworkCapture: false } })
})

after(async () => {
  await browser?.close()
  site?.close()
})

test("tabs sleep when the user asks for it, but for those that hold something typed or a form's answer", async () => {
  await load('start')
  await takeKeyboard('ctrl+l')
  await load('story')
  const story = await browser.findPage('/story')
  await story.click('p')
  browser.press('End')
  await story.until('scrollY > 1000')
  await open('choice')
  await open('letter')
  const letter = await browser.findPage('/letter')
  await letter.until(`heard === 'loaded'`)
  await letter.click('iframe')
  await letter.until(`heard === 'focus'`)
  browser.type('hello')
  await letter.until(`heard === 'hello'`)
  for (const name of ['editor', 'oldEditor']) {
    await open(name)
    const editor = await browser.findPage(`/${name}`)
    await editor.until(`frames[0].document.body?.isContentEditable`)
    await editor.click('iframe')
    await editor.until('frames[0].document.hasFocus()')
    browser.type('hello')
    await editor.until(`frames[0].document.body.textContent === 'hello'`)
  }
  await open('drawing')
  await (await browser.findPage('/drawing')).click('p')
  await open('order')
  await (await browser.findPage('/order')).click('button')
  await browser.until(`document.querySelector('${tab('receipt')}.active')`)
  await open('last')

  assert.equal(
    await putOthersToSleep(),
    'Put 2 tabs to sleep (5 kept awake: unsaved input x4, shows a form result).',
  )
  const asleep = await Promise.all(
    ['story', 'choice', 'letter', 'editor', 'drawing', 'receipt', 'last'].map(isAsleep),
  )
  assert.deepEqual(asleep, [true, true, false, false, false, false, false])
})

test('a tab wakes where it was scrolled to, and the way back is there', async () => {
  await browser.click(tab('story'))
  const story = await browser.findPage('/story')
  await story.until('scrollY > 1000')
  await browser.click('#back-button')
  await browser.until(`document.querySelector('${tab('start')}.active')`)
})

test('a tab wakes at what was read in it, also where its site is zoomed in another tab meanwhile', async () => {
  await open('book')
  const asleep = await browser.findPage('/book')
  await asleep.evaluate(`document.querySelectorAll('p')[40].scrollIntoView()`)
  await open('last')
  await putOthersToSleep()
  await becomes(() => isAsleep('book'), true)
  browser.press('ctrl+plus', 'ctrl+plus')
  await browser.click(tab('book'))
  const book = await browser.findPage('/book', 'devicePixelRatio > 1.3')
  await book.until(`Math.abs(document.querySelectorAll('p')[40].getBoundingClientRect().top) < 30`)
})

test('a tab that another window shows stays awake', async () => {
  browser.press('ctrl+shift+n')
  const other = await browser.findWindow(
    `document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`,
  )
  await load('shown', other)
  browser.press('alt+Tab')
  await browser.until(`document.body.classList.contains('focused')`)
  assert.equal(
    await putOthersToSleep(),
    'Put 1 tab to sleep (5 kept awake: unsaved input x4, shows a form result).',
  )
  await (await browser.findPage('/shown')).until('true')
})
