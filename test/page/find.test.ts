import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { choose } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { hasKeyboard, openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const LINES = 'some line\n'.repeat(3000)

const cases: Record<string, [html: string, typed: string, matches: number]> = {
  'a long text': [`<pre>${LINES}${LINES}needle\n${LINES}</pre>`, 'needle', 1],
  'a long line': [`<pre>${'far '.repeat(3000)}needle${' on'.repeat(900)}</pre>`, 'needle', 1],
  'an inner box': [
    `<pre style="height: 100px; overflow: auto">${'line\n'.repeat(20)}needle\n${LINES}</pre>`,
    'needle',
    1,
  ],
  'closed details': [`<pre>${LINES}</pre><details><summary>More</summary><p>needle</details>`, 'needle', 1],
  'a section that waits to be found': ['<div hidden="until-found">needle</div>', 'needle', 1],
  fields: [
    `<textarea>${LINES}needle</textarea><input value="a needle"><input type="password" value="needle">`,
    'needle',
    2,
  ],
  'accents and quotes': ['<p>It&rsquo;s a caf&eacute;', "it's a cafe", 1],
  'a soft hyphen after a dotted capital': ['<p>&#304;zmir NEE&shy;DLE', 'needle', 1],
  'a web component': [
    '<div><template shadowrootmode="open">nee<slot></slot></template>dle<i slot="none">needle</i></div>',
    'needle',
    1,
  ],
  'hidden text': ['<p hidden>needle<p style="visibility: hidden">needle<p>needle', 'needle', 1],
  'words with their readings, a placeholder and a group in a list': [
    `<p>needle<p><ruby>nee<rp>(</rp><rt>ni</rt><rp>)</rp></ruby>dle<p><ruby>x<rt>nee</rt>y<rt>dle</rt></ruby>
      <input placeholder="needle"><select multiple><optgroup label="needle"></select>`,
    'needle',
    5,
  ],
  'what is out of reach': [
    `<p>needle<p inert>needle</p><select><option>needle</select><iframe hidden srcdoc="needle"></iframe>
      <p style="-webkit-text-security: disc">needle<p>nee<select></select>dle`,
    'needle',
    1,
  ],
  'a modal dialog': [
    `<p>needle<dialog>needle</dialog><script>document.querySelector('dialog').showModal()</script>`,
    'needle',
    1,
  ],
}

/** The active match is what the user sees at its place. */
const IS_IN_SIGHT = `(() => {
  const [range] = CSS.highlights.get('corvella-find-active')
  const { left, top, width, height } = range.getBoundingClientRect()
  const seen = document.elementFromPoint(left + width / 2, top + height / 2)
  const node = range.startContainer ?? document.querySelector('textarea')
  return width > 0 && [node, node.parentElement, node.getRootNode().host].includes(seen ?? false)
})()`

const IS_FINDING = `document.activeElement.id === 'findinpage-input' && document.hasFocus()`

/** How long the keyboard takes at most to come to the frame of a match. */
const LEAVES_USER = 300

const KEYS_HEARD = '<script>onkeyup = event => { last = event.key }</script>'

let site: Site
let browser: Browser

async function openBar(): Promise<void> {
  browser.press('ctrl+f')
  await browser.until(IS_FINDING)
}

async function searchFor(text: string): Promise<void> {
  await openBar()
  browser.type(text)
  await browser.until(`document.activeElement.value === ${JSON.stringify(text)}`)
}

const counts = (expected: string) =>
  becomes(
    () => browser.evaluate(`document.getElementById('findinpage-count').textContent.split(' m')[0]`),
    expected,
  )

async function find(name: string, text: string): Promise<TabPage> {
  const page = await visit(browser, `${site.address}/${name}`)
  await searchFor(text)
  return page
}

before(async () => {
  const pages = Object.values(cases).map(([html], index) => [`case${index}`, html])
  site = await openSite({
    ...Object.fromEntries(pages),
    growing: '<p>needle',
    'dot.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="50" height="50"/>',
    picture: '<p>needle</p><img src="dot.svg">',
    twice: '<p>needle needle',
    cut: '<p style="margin: 1000px 0 3000px">needle</p><script>scrollTo(0, 1010)</script>',
    framed: '<iframe height="400" src="inner" style="margin: 3000px 0"></iframe>',
    inner: '<p style="margin: 2000px 0">needle</p>',
    mixed: `<iframe src="OTHER/first"></iframe><p>needle 2<br><iframe src="OTHER/outer"></iframe><p>needle 5`,
    first: 'needle 1',
    outer: '<iframe src="deep"></iframe><p>needle 4',
    deep: 'needle 3',
    link: `<input autofocus><a href="#there">needle</a><p>thread<textarea>word</textarea>${KEYS_HEARD}<div>
      <template shadowrootmode="open" shadowrootdelegatesfocus>caption<input></template></div>`,
    beside: `<input autofocus>side${KEYS_HEARD}<iframe src="near"></iframe><iframe src="OTHER/far"></iframe>`,
    near: `close${KEYS_HEARD}<textarea>word</textarea><div contenteditable>passage</div><p>
      <template shadowrootmode="open">caption<input value="title"></template>`,
    far: `away${KEYS_HEARD}<textarea>thread</textarea>`,
    parts: '<textarea>needle needle needle</textarea><iframe src="growing"></iframe><p>needle needle',
    long: '<p style="margin-bottom: 8000px">needle<input>'.repeat(3),
    list: `<select size="3">${'<option>other'.repeat(50)}<option>needle</select>`,
  })
  browser = await startBrowser()
})

after(async () => {
  await browser?.close()
  site?.close()
})

for (const [index, [name, [, typed, matches]]] of Object.entries(cases).entries()) {
  test(`a match is found and shown: ${name}`, async () => {
    const page = await find(`case${index}`, typed)
    await counts(`1 of ${matches}`)
    await page.until(IS_IN_SIGHT)
  })
}

test('the next step finds what the page has added since', async () => {
  const page = await find('growing', 'needle')
  await counts('1 of 1')
  await page.evaluate(`document.body.prepend('needle'); document.body.append('needle')`)
  browser.press('Return')
  await counts('3 of 3')
})

test('a list box is scrolled to the option that is found', async () => {
  const page = await find('list', 'needle')
  await counts('1 of 1')
  await page.until(`(() => {
    const { left, top, height } = document.querySelector('option:last-child').getBoundingClientRect()
    return document.elementFromPoint(left + 5, top + height / 2)?.label === 'needle'
  })()`)
})

test('a match that the edge of the screen cuts is moved no further than into sight', async () => {
  const page = await find('cut', 'needle')
  await counts('1 of 1')
  await page.until(`(() => {
    const [range] = CSS.highlights.get('corvella-find-active')
    return Math.floor(range.getBoundingClientRect().top) === 0
  })()`)
})

test('a match that is out of sight in a frame comes to the middle of the frame and of the screen', async () => {
  const page = await find('framed', 'needle')
  await counts('1 of 1')
  await page.until(`(() => {
    const frame = document.querySelector('iframe')
    const [range] = frame.contentWindow.CSS.highlights.get('corvella-find-active')
    const { top } = range.getBoundingClientRect()
    const isInMiddle = (place, height) => Math.abs(place - height / 2) < 50
    return isInMiddle(top, 400) && isInMiddle(frame.getBoundingClientRect().top + top, innerHeight)
  })()`)
  browser.press('Escape')
  await page.until('document.hasFocus()')
  const place = await page.evaluate('scrollBy(0, -innerHeight / 2 - 100); scrollY')
  await openBar()
  await counts('1 of 1')
  assert.equal(await page.evaluate('scrollY'), place, 'the bar alone leaves the reader where they are')
})

test('the steps go down the page, through frames of other sites and those within them too', async () => {
  const page = await find('mixed', 'needle')
  const first = await browser.findFrame('/first')
  const outer = await browser.findFrame('/outer')
  const places = [
    [first, 'window'],
    [page, 'window'],
    [outer, 'frames[0]'],
    [outer, 'window'],
    [page, 'window'],
  ] as const
  for (const [index, [place, frame]] of places.entries()) {
    await counts(`${index + 1} of 5`)
    await place.until(`(() => {
      const [range] = ${frame}.CSS.highlights.get('corvella-find-active') ?? []
      return range?.startContainer.data.trim() === 'needle ${index + 1}'
    })()`)
    browser.press('Return')
  }
  await counts('1 of 5')
})

test('the bar outlives its page as long as the user types in it, and else ends with the next one', async () => {
  const page = await find('growing', 'need')
  await page.evaluate('globalThis.isOld = true; location.reload()')
  await page.until(`!globalThis.isOld && CSS.highlights.has('corvella-find-active')`)
  await page.evaluate(`location = '/file.zip'`)
  await answerSaveDialog(browser)
  await browser.until(IS_FINDING)
  browser.press('End')
  browser.type('le')
  await browser.until(`document.activeElement.value === 'needle'`)
  await page.evaluate(`location = '/twice'`)
  await counts('1 of 2')
  const next = await browser.findPage('/twice')
  await next.click('p')
  await next.until('document.hasFocus()')
  await next.evaluate(`location = '/list'`)
  await browser.until(`document.getElementById('findinpage-bar').hidden`)
  await hasKeyboard(browser, '/list')
})

test('the bar ends with its page when the window itself opens the next one', async () => {
  const page = await find('picture', 'needle')
  await counts('1 of 1')
  await page.click('img', 3)
  await choose(browser, 'View Image')
  await browser.until(`document.getElementById('findinpage-bar').hidden`)
})

test('after Escape the keys are for what was found, and no more for the field before', async () => {
  const page = await find('link', 'thread')
  await counts('1 of 1')
  await page.evaluate(`document.querySelector('p').firstChild.replaceWith('thread')`)
  browser.press('Escape')
  await page.until(`document.hasFocus() && String(getSelection()) === 'thread'`)
  browser.type('x')
  await page.until(`last === 'x' && document.querySelector('input').value === ''`)
  browser.press('Tab')
  await page.until(`document.activeElement.matches('textarea')`)

  await find('link', 'thread')
  await counts('1 of 1')
  await page.evaluate(`document.querySelector('p').firstChild.data = 'gone'`)
  browser.press('Escape')
  await page.until('document.hasFocus()')
  browser.type('z')
  await page.until(`last === 'z' && document.querySelector('input').value === ''`)

  await find('link', 'caption')
  await counts('1 of 1')
  browser.press('Escape')
  await page.until(`document.hasFocus() && String(getSelection()) === 'caption'`)
  browser.type('y')
  await page.until(
    `last === 'y' && document.querySelector('div').shadowRoot.querySelector('input').value === ''`,
  )

  await find('link', 'word')
  await counts('1 of 1')
  browser.press('Escape')
  await page.until(`document.hasFocus() && document.activeElement.matches('textarea')`)
  browser.type('x')
  await page.until(`document.querySelector('textarea').value === 'x'`)

  await find('link', 'word')
  await counts('1 of 1')
  await page.click('input')
  browser.type('be')
  await page.until(`document.querySelector('input').value === 'be'`)
  browser.press('Escape')
  await page.until(`!CSS.highlights.has('corvella-find')`)
  browser.type('fore')
  await page.until(`document.querySelector('input').value === 'before'`)
  await openBar()
  await counts('1 of 1')
  browser.press('Escape')
  await page.until(`document.hasFocus() && !CSS.highlights.has('corvella-find')`)
  browser.type('hand')
  await page.until(`document.querySelector('input').value === 'beforehand'`)

  await find('link', 'needle')
  await counts('1 of 1')
  browser.press('Escape')
  await page.until('document.hasFocus()')
  browser.press('Return')
  await page.until(`location.hash === '#there'`)
})

test('after Escape the keys are for the frame that holds what was found, wherever they went before', async () => {
  const page = await visit(browser, `${site.address}/beside`)
  const far = await browser.findFrame('/far')
  const near = 'frames[0]'
  const steps = [
    ['word', page, near, 'a'],
    ['thread', far, 'window', 'b'],
    ['passage', page, near, 'c'],
    ['side', page, 'window', 'd'],
    ['close', page, near, 'e'],
    ['away', far, 'window', 'f'],
    ['side', page, 'window', 'g'],
    ['title', page, near, 'h'],
    ['caption', page, near, 'i'],
  ] as const
  let written = ['', 'word', 'passage', 'title', 'thread']
  for (const [text, place, frame, letter] of steps) {
    await searchFor(text)
    await counts('1 of 1')
    browser.press('Escape')
    await place.until(`${frame}.document.hasFocus() && !${frame}.CSS.highlights.has('corvella-find')`)
    await sleep(LEAVES_USER)
    browser.type(letter)
    await place.until(`${frame}.last === '${letter}'`)
    written = written.map(value => (value === text ? letter : value))
    const fields = [
      await page.evaluate(`document.querySelector('input').value`),
      await page.evaluate(`frames[0].document.querySelector('textarea').value`),
      await page.evaluate(`frames[0].document.querySelector('div').textContent`),
      await page.evaluate(`frames[0].document.querySelector('p').shadowRoot.querySelector('input').value`),
      await far.evaluate(`document.querySelector('textarea').value`),
    ]
    assert.deepEqual(fields, written, text)
  }
})

test('the bar opens with the old text, and leaves the reader where they are until they search for it', async () => {
  const page = await find('long', 'needle')
  await counts('1 of 3')
  browser.press('Escape')
  await page.until('document.hasFocus()')
  await page.evaluate('scrollTo(0, 5000)')
  await openBar()
  await counts('2 of 3')
  assert.equal(await page.evaluate('scrollY'), 5000)
  browser.press('Return')
  await page.until(`CSS.highlights.get('corvella-find-active')?.size === 1 && scrollY > 5000`)
  await counts('2 of 3')
  browser.press('Return')
  await counts('3 of 3')
  browser.press('Escape')
  await page.until(`document.hasFocus() && String(getSelection()) === 'needle'`)
  browser.press('Tab')
  await page.until(`document.activeElement === document.querySelector('p:last-child input')`)
  await openBar()
  await counts('3 of 3')
  browser.press('shift+Return')
  await counts('2 of 3')
  browser.press('Escape')
  await page.until('document.hasFocus()')
  await page.evaluate('scrollTo(0, 5000)')
  await openBar()
  browser.press('shift+Return')
  await counts('1 of 3')
})

test('each time the bar is opened again, a step goes on from the last match, also in fields and frames', async () => {
  const page = await find('parts', 'needle')
  await counts('1 of 6')
  const leave = async () => {
    browser.press('Escape')
    await page.until('document.hasFocus()')
  }
  const IN_TEXT = `document.activeElement.matches('textarea')`
  const step = async () => {
    await openBar()
    browser.press('Return')
  }
  for (const next of [2, 3, 4, 5, 6]) {
    await leave()
    await step()
    await counts(`${next} of 6`)
  }
  browser.press('Return', 'Return')
  await counts('2 of 6')
  await leave()
  await page.until(IN_TEXT)
  browser.type('x')
  await page.until(`document.querySelector('textarea').value === 'needle x needle'`)
  await step()
  await counts('2 of 5')
  browser.press('shift+Return')
  await counts('1 of 5')
  await leave()
  await page.until(IN_TEXT)
  browser.press('Delete', 'Delete', 'Delete', 'Delete')
  await page.until(`document.querySelector('textarea').value === 'needle'`)
  await step()
  await counts('1 of 4')
  browser.press('Return')
  await counts('2 of 4')
  await leave()
  // Another article in the same document.
  await page.evaluate(
    `history.pushState(0, '', '?other'); document.body.innerHTML = '<p>needle'.repeat(4); 0`,
  )
  await step()
  await counts('1 of 4')
})

test('what was searched for in a private tab does not show in others', async () => {
  await openTab(browser, `${site.address}/list`, 'ctrl+shift+p')
  await hasKeyboard(browser, '/list')
  await searchFor('secret')
  browser.press('Escape')
  await browser.until('!document.hasFocus()')
  browser.press('ctrl+w')
  await browser.until(`document.querySelectorAll('.tab-item').length === 1`)
  browser.press('ctrl+f')
  await browser.until(`${IS_FINDING} && document.activeElement.value === ''`)
})
