import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { choose, menuItems } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { visit } from '../support/tabs.ts'

const FILL = 'style="position: fixed; inset: 0; width: 100%; height: 100%"'

const CLOSED = `<div style="float: left"><template shadowrootmode="closed">
  <section><template shadowrootmode="closed"><a href="linked"><img src="square.svg" width="300"></a></template></section>
</template></div>`

let site: Site
let browser: Browser

const count = `document.getElementById('findinpage-count').textContent`

const open = (name: string) => visit(browser, `${site.address}/${name}`)

async function find(text: string): Promise<void> {
  browser.press('ctrl+f')
  await browser.until(`document.activeElement?.closest('#findinpage-bar') && document.hasFocus()`)
  browser.type(text)
}

before(async () => {
  site = await openSite({
    text: `<b id="selected">a word or two</b> <a href="/linked">a link</a> <img src="square.svg" alt="">
      <textarea>teh</textarea><iframe id="link" src="OTHER/link"></iframe><iframe id="word" src="OTHER/word"></iframe>`,
    'square.svg':
      '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40"><rect width="40" height="40"/></svg>',
    link: `<a ${FILL} href="/linked">a link</a>`,
    word: `<textarea ${FILL} rows="1">borwn</textarea>`,
    amounts: `<input id="own" onfocus="select()">
      <input id="busy" onfocus="select()" oncontextmenu="setTimeout(() => { for (const end = Date.now() + 500; Date.now() < end; ); })">
      <iframe id="near" src="amount"></iframe>
      <iframe id="far" src="OTHER/amount"></iframe>`,
    amount: `<input ${FILL} onfocus="select()">`,
    find: `<p>apple, <a href="/linked">apple</a> and</p><iframe src="OTHER/apples"></iframe>`,
    apples: 'apple',
    cell: `<input id="cell" value="old" onblur="this.replaceWith(value)">`,
    many: `<p>${'a b '.repeat(10_000)}</p>`,
    drawn: `<svg><a href="linked"><rect width="99" height="99"/></a></svg>
      <a href="linked"><span><template shadowrootmode="open"><b>inside</b></template></span></a>`,
    shut: `${CLOSED}<iframe src="OTHER/shutFrame"></iframe>`,
    shutFrame: CLOSED,
    linked: '',
    plain: 'Some text.',
  })
  browser = await startBrowser()
})

after(async () => {
  await browser?.close()
  site?.close()
})

test('a link offers to be opened and copied, in a frame of another site too', async () => {
  const page = await open('text')
  for (const [selector, address] of [
    ['a', `${site.address}/linked`],
    ['#link', `${site.address.replace('127.0.0.1', 'localhost')}/linked`],
  ] as const) {
    await page.click(selector, 3)
    assert.deepEqual((await menuItems(browser)).slice(0, 4), [
      address,
      'Open in New Tab',
      'Open in New Private Tab',
      'Save Link As...',
    ])
    await choose(browser, 'Copy Link')
    await browser.until(`navigator.clipboard.readText().then(text => text === '${address}')`)
  }
  await page.click('#link', 3)
  await choose(browser, 'Open in New Tab')
  await browser.until(`document.querySelector('.tab-item:last-child .title').textContent === 'linked'`)
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'text'`)
})

test('a link in a drawing, and one round a web component, are links too', async () => {
  const page = await open('drawn')
  for (const selector of ['rect', 'span']) {
    await page.click(selector, 3)
    assert.equal((await menuItems(browser))[0], `${site.address}/linked`, selector)
    browser.press('Escape')
    await browser.until(`!document.querySelector('.menu')`)
  }
})

test('a picture and its link are offered inside closed web components, in a frame of another site too', async () => {
  const page = await open('shut')
  for (const [selector, host] of [
    ['div', '127.0.0.1'],
    ['iframe', 'localhost'],
  ] as const) {
    await page.click(selector, 3)
    const items = await menuItems(browser)
    assert.equal(items[0], `${site.address.replace('127.0.0.1', host)}/linked`)
    assert(items.includes('View Image'), items.join())
    browser.press('Escape')
    await browser.until(`!document.querySelector('.menu')`)
  }
})

test('a picture and a selected text offer what can be done with them', async () => {
  const page = await open('text')
  await page.click('img', 3)
  await choose(browser, 'Copy')
  await browser.until(`navigator.clipboard.read().then(([item]) => item.types.includes('image/png'))`)

  await page.evaluate(`getSelection().selectAllChildren(document.getElementById('selected'))`)
  await page.click('#selected', 3)
  assert.equal((await menuItems(browser))[0], 'Search with DuckDuckGo')
  await choose(browser, 'Copy')
  await browser.until(`navigator.clipboard.readText().then(text => text === 'a word or two')`)
})

test('a misspelt word is put right or learnt, in a frame of another site too', async () => {
  const page = await open('text')
  await page.click('textarea', 3)
  await choose(browser, 'the')
  await page.until(`document.querySelector('textarea').value === 'the'`)
  browser.type('n')
  await page.until(`document.querySelector('textarea').value === 'then'`)

  await page.click('#word', 3)
  assert.deepEqual((await menuItems(browser)).slice(0, 2), ['brown', 'boron'])
  await choose(browser, 'Add to Dictionary')
  await page.click('#word', 3)
  assert.ok(!(await menuItems(browser)).includes('Add to Dictionary'))
  browser.press('Escape')
})

test("a menu's commands act at the caret, also in frames, and where a busy page's field selects its text on focus", async () => {
  const page = await open('amounts')
  const inFrame = await browser.findFrame('/amount')
  for (const [place, input, { until }] of [
    ['#own', 'own', page],
    ['#busy', 'busy', page],
    ['#near', `near.contentDocument.querySelector('input')`, page],
    ['#far', `document.querySelector('input')`, inFrame],
  ] as const) {
    await page.click(place)
    browser.type('12')
    browser.press('shift+Left', 'ctrl+c', 'Home')
    await until(`${input}.value === '12' && ${input}.selectionEnd === 0`)
    browser.press('Menu')
    await choose(browser, 'Paste')
    await until(`${input}.value === '212'`)
  }
})

test('a page notices nothing of its menu, and then knows again who has the keyboard', async () => {
  const page = await open('cell')
  await page.click('#cell')
  browser.press('ctrl+a', 'ctrl+c', 'End', 'Menu')
  await choose(browser, 'Paste')
  await page.until(`document.getElementById('cell')?.value === 'oldold'`)
  browser.press('ctrl+l')
  await page.until(`!document.hasFocus() && document.body.textContent.trim() === 'oldold'`)
})

test('a frame that takes the focus behind a menu does not get the keys', async () => {
  const page = await open('text')
  const frame = await browser.findFrame('/word')
  await page.click('textarea')
  browser.press('ctrl+a')
  browser.type('a')
  await page.until(`document.querySelector('textarea').value === 'a'`)
  browser.press('Menu')
  await menuItems(browser)
  await frame.evaluate(`window.focus(); document.querySelector('textarea').focus()`)
  await page.until(`document.activeElement.id === 'word'`)
  browser.press('Escape')
  await page.until(`document.activeElement.localName === 'textarea'`)
  browser.type('b')
  await page.until(`document.querySelector('textarea').value === 'ab'`)
})

test('find counts through all frames, steps, and follows a link', async () => {
  const page = await open('find')
  await page.click('p')
  await find('apple')
  await browser.until(`${count} === '1 of 3 matches'`)
  browser.press('Return')
  await browser.until(`${count} === '2 of 3 matches'`)
  browser.press('shift+Return', 'shift+Return')
  await browser.until(`${count} === '3 of 3 matches'`)
  browser.press('Return', 'Return')
  await browser.until(`${count} === '2 of 3 matches'`)
  browser.press('ctrl+Return')
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'linked'`)
  await browser.until(`document.getElementById('findinpage-bar').hidden`)
})

test('the address bar takes the keyboard from a search, and ten thousand matches are no trouble', async () => {
  await open('many')
  await find('a')
  await browser.until(`${count} === '1 of 10000 matches'`)
  browser.press('shift+Return')
  await browser.until(`${count} === '10000 of 10000 matches'`)
  browser.press('ctrl+l')
  browser.type('typed')
  await browser.until(`document.getElementById('tab-editor-input').value.startsWith('typed')`)
  await browser.until(`document.getElementById('findinpage-bar').hidden`)
})

test('Control and the wheel zoom the page and nothing else', async () => {
  const page = await open('plain')
  await page.wheel('html', -4, 'ctrl')
  await page.until('devicePixelRatio > 1.5')
  assert.equal(await browser.evaluate('devicePixelRatio'), 1)
  browser.press('ctrl+0')
  await page.until('devicePixelRatio === 1')
})
