import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { READER, viewerAddress } from '../../ext/viewers/addresses.ts'
import { clickButton } from '../agent/panel.ts'
import { showView } from '../skills/views.ts'
import { answerApproval, callTool } from '../support/bridge.ts'
import { freePort, type TabPage } from '../support/browser.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { choose } from '../support/menu.ts'
import { HTML, openProxiedWeb, type ProxiedWeb } from '../support/proxiedWeb.ts'
import { closeOtherTabs, openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { type BrowserWithPort, connectPlaywright, startWithTabsPort } from '../support/tabsPort.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { closeDialog, pressButton, says, takeScreenshot } from '../tools/dialog.ts'
import { articles } from './articles.ts'

const NEWS = 'http://news.example'
const LIGHTHOUSE = `${NEWS}/world/2020/lighthouse`
const BUTTON = '.tab-item.active .reader-button'
const ARTICLE = `document.querySelector('.reader-frame').contentDocument`

let web: ProxiedWeb
let browser: BrowserWithPort

before(async () => {
  web = await openProxiedWeb(articles)
  browser = await startWithTabsPort({ settings: web.settings })
})

after(async () => {
  await browser.close()
  web.close()
})

async function readerOf(url: string): Promise<TabPage> {
  const page = await browser.findPage(`?url=${encodeURIComponent(url)}`)
  await page.until(`${ARTICLE}.querySelector('.reader-main') && !document.body.ariaBusy`)
  return page
}

async function read(url: string): Promise<TabPage> {
  await typeAddress(browser, viewerAddress(READER, url))
  return readerOf(url)
}

const textOf = (page: TabPage, selector: string) =>
  page.evaluate<string>(`${ARTICLE}.querySelector('${selector}').textContent`)

const storedSettings = () => readFileSync(join(browser.userDataPath, 'settings.json'), 'utf8')

const isRemembered = (url: string, isReaderable: boolean) =>
  becomes(
    () => JSON.parse(JSON.parse(storedSettings()).readerData ?? '{}').data?.URLStatus[url]?.isReaderable,
    isReaderable,
  )

/** Waits until the tab shows the site's own page, and the window has heard that it is an article. */
async function staysOn(url: string): Promise<void> {
  const page = await browser.findPage(url)
  await page.until(`location.href === '${url}' && document.readyState === 'complete'`)
  await browser.until(`document.querySelector('${BUTTON}.can-reader:not(.is-reader)')`)
}

test('an article gets the button and reads with all that belongs to it; a shop gets none', async () => {
  await visit(browser, `${NEWS}/shop`)
  assert.equal(await browser.evaluate(`document.querySelector('${BUTTON}').checkVisibility()`), false)
  await visit(browser, LIGHTHOUSE)
  await browser.click(BUTTON)
  const page = await readerOf(LIGHTHOUSE)

  assert.equal(await textOf(page, '.article-title'), 'The last <lighthouse> keeper of the north')
  assert.equal(await textOf(page, '.article-authors'), 'Ada Quill (January 31, 2019)')
  await page.until(`${ARTICLE}.images[0].naturalWidth === 900 && document.querySelector('.site-icon.loaded')`)
  assert.deepEqual(
    await page.evaluate(
      `[...document.querySelectorAll('#site-nav-links a')].slice(1).map(a => a.text + a.className)`,
    ),
    ['Home', 'Worldselected', 'Science'],
  )
  assert.equal(await page.evaluate(`${ARTICLE}.getElementById('onward').href`), `${NEWS}/shop`)

  const entries = await page.evaluate('history.length')
  await page.evaluate(`${ARTICLE}.getElementById('mark').click()`)
  await page.until(`scrollY > 1000 && ${ARTICLE}.querySelector(':target').id === 'note'`)
  assert.equal(await page.evaluate('history.length'), entries)
})

test('with the keyboard in the article it scrolls, is searched and printed alone, and Back leaves it', async () => {
  const page = await readerOf(LIGHTHOUSE)
  await page.until(`document.hasFocus() && document.activeElement.matches('.reader-frame')`)
  browser.press('Home')
  await page.until('scrollY === 0')

  await page.evaluate(
    `frames[0].print = () => { globalThis.printed = 'article' }; print = () => { globalThis.printed = 'all' }`,
  )
  browser.press('ctrl+p')
  await becomes(() => page.evaluate('globalThis.printed'), 'article')

  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input' && document.hasFocus()`)
  browser.type('far below')
  await browser.until(`document.getElementById('findinpage-count').textContent === '1 of 1 match'`)
  await page.until('scrollY > 1000')
  browser.press('Escape')

  await browser.click('#back-button')
  await showsTabs(browser, '[Shop]')
})

test('an article that was read opens in reader view at once, until its original is asked for', async () => {
  await typeAddress(browser, LIGHTHOUSE)
  const page = await readerOf(LIGHTHOUSE)
  await page.click('#backtoarticle-link')
  await isRemembered(LIGHTHOUSE, false)
  await staysOn(LIGHTHOUSE)
})

test('after reader view a comment is still there, and a link saves what it names', async () => {
  const commented = `${NEWS}/commented`
  await visit(browser, commented)
  await (await browser.findPage('/commented')).evaluate(`comment.value = 'begun'`)
  await browser.click(BUTTON)
  await (await readerOf(commented)).click('#backtoarticle-link')
  await staysOn(commented)
  const page = await browser.findPage('/commented')
  await becomes(() => page.evaluate('comment.value'), 'begun')
  await page.click('#lamp')
  await browser.until(`document.activeElement.value === 'lamp.svg'`)
  browser.press('Escape')
})

test('an article in the middle of the history is read and left again, with all around it kept', async () => {
  const story = 'http://club.example/story'
  const title = 'For members'
  const goTo = async (key: string, title: string) => {
    browser.press(key)
    await showsTabs(browser, `[${title}]`)
  }
  const isRead = async () => {
    const page = await readerOf(story)
    await page.until('document.hasFocus()')
    return page
  }
  await visit(browser, 'http://club.example/login')
  await visit(browser, story)
  await visit(browser, `${NEWS}/shop`)
  await goTo('alt+Left', title)
  await browser.until(`document.querySelector('${BUTTON}.can-reader')`)
  await browser.click(BUTTON)
  await isRead()
  await goTo('alt+Right', 'Shop')
  await goTo('alt+Left', title)
  await (await isRead()).click('#backtoarticle-link')
  await staysOn(story)
  assert.equal(await (await browser.findPage(story)).evaluate('document.title'), title)
  await goTo('alt+Right', 'Shop')

  // Once it has been read again, it opens in reader view by itself.
  await typeAddress(browser, viewerAddress(READER, story))
  await isRead()
  await isRemembered(story, true)
  await goTo('alt+Left', 'Shop')
  browser.press('alt+Left')
  await isRead()
  await goTo('alt+Right', 'Shop')
})

test('it reads behind a login, after a redirect, and in the character set that the page names', async () => {
  await visit(browser, 'http://club.example/login')
  const members = await read('http://club.example/story')
  assert.equal(await textOf(members, '.article-title'), 'For members')
  // The original was never shown: the text can only have come from the reader.
  await keepTrying('the article is in the history', () =>
    browser.evaluate(`corvellaWindow.endpoint.invoke('placesRequest', { action: 'searchPlacesFullText', text: 'members wick' })
      .then(places => places.some(({ url }) => url === 'http://club.example/story'))`),
  )

  const moved = await read(`${NEWS}/short`)
  assert.equal(
    await moved.evaluate(`${ARTICLE}.getElementById('onward').href`),
    'http://other.example/long/next',
  )
})

test('the headline stands there once, and without the name of the site', async () => {
  const headlines = {
    cyrillic: 'Маяк',
    'after-site': '灯塔的最后一夜',
    'without-spaces': '灯塔的最后一夜',
  }
  for (const [name, headline] of Object.entries(headlines)) {
    const page = await read(`${NEWS}/${name}`)
    assert.deepEqual(
      await page.evaluate(`[...${ARTICLE}.querySelectorAll('h1, h2')].map(heading => heading.textContent)`),
      [headline],
    )
  }
})

test('connected apps read the article, get it as Markdown, and click its links', async () => {
  await read(LIGHTHOUSE)
  const client = await browser.connect()
  const page = callTool(client, 'read_page')
  await answerApproval(browser, 'Allow')
  assert.match(await page, /The last <lighthouse> keeper of the north\n+Ada Quill/)

  browser.press('ctrl+m')
  await choose(browser, 'Tools')
  await choose(browser, 'Send page to Claude Code')
  await keepTrying('the article in the inbox', async () =>
    (await callTool(client, 'get_inbox')).includes(
      '\n# The last <lighthouse> keeper of the north\n\n## Ada Quill',
    ),
  )

  // The first one leads to the end of the article, far from the other.
  const text = await page
  for (const link of ['1', 'More']) {
    const id = Number(text.match(`\\[(\\d+)\\] a "${link}"`)?.[1])
    assert.match(await callTool(client, 'click', { id }), /^Clicked/)
  }
  await showsTabs(browser, '[Shop]')
  const route = LIGHTHOUSE.replace('http://', '')
  const article = articles[route]
  // Long after the reader itself has loaded.
  articles[route] = response => {
    articles[route] = article!
    setTimeout(() => response.writeHead(200, HTML).end(article), 1000)
  }
  for (const tool of ['navigate', 'new_tab']) {
    const answer = await callTool(client, tool, { url: LIGHTHOUSE })
    assert.match(answer, /^(Loaded|Opened) .*\(The last <lighthouse> keeper of the north\)$/)
  }
  await closeOtherTabs(browser)
})

test('what is watched and pictured in reader view is the article', async () => {
  await read(LIGHTHOUSE)
  await showView(browser, 'Page watchers')
  await clickButton(browser, 'Watch this page')
  await browser.until(
    `[...document.querySelectorAll('.watcher-form input')].some(({ value }) => value === '${LIGHTHOUSE}')`,
  )
  // What stands in the reader would not be found on the page that is checked.
  await clickButton(browser, 'Pick a part of the page')
  await says(browser, 'Open the original article first.')
  await browser.click('#agent-button')

  await takeScreenshot(browser, 'Visible area')
  await pressButton(browser, 'Save PNG')
  assert.match(await answerSaveDialog(browser), /^corvella-news\.example-/)
  await closeDialog(browser)
})

test('an article that Playwright loads stays itself, until the user loads it', async () => {
  await visit(browser, `${NEWS}/shop`)
  const client = await connectPlaywright(browser.host)
  const page = client
    .contexts()[0]!
    .pages()
    .find(each => each.url().endsWith('/shop'))!
  await page.goto(LIGHTHOUSE)
  await staysOn(LIGHTHOUSE)
  await client.close()
  await typeAddress(browser, LIGHTHOUSE)
  await readerOf(LIGHTHOUSE)
})

test('an article on this computer shows its pictures', async () => {
  const page = await read(`${web.address}/lighthouse`)
  await page.until(`${ARTICLE}.images[0].naturalWidth === 900`)
})

test('a dead server and an empty page say so', async () => {
  const dead = `http://127.0.0.1:${await freePort()}/gone`
  const page = await read(dead)
  assert.equal(await textOf(page, '.reader-main'), 'Failed to load article.')
  assert.equal(await page.evaluate('document.title'), `Reader View | ${dead}`)
  assert.equal(await textOf(await read(`${NEWS}/empty`), '.reader-main'), 'No article found.')
})

test('a hostile article runs nothing and reaches nothing', async () => {
  const page = await read(`${NEWS}/hostile`)
  const addresses = await page.evaluate<
    string[]
  >(`[...${ARTICLE}.body.querySelectorAll('*')].flatMap(element =>
    ['href', 'src', 'srcset'].flatMap(name => element.getAttribute(name) ?? []))`)
  assert.deepEqual(addresses.map(decodeURIComponent), [
    `/reader/picture?url=${NEWS}/x`,
    `/reader/picture?url=${NEWS}/a.png 1x`,
    'mailto:ada@news.example',
    `${NEWS}/detour`,
  ])
  const active = 'script, meta, form, input, iframe, [onerror], [style]'
  assert.equal(await page.evaluate(`${ARTICLE}.body.querySelector('${active}')?.outerHTML`), undefined)

  // Whatever the cleaning might miss does not run either.
  await page.evaluate(`new Promise(failed => {
    ${ARTICLE}.body.insertAdjacentHTML('beforeend', '<img id="missed" src="data:," onerror="top.ran = true">')
    ${ARTICLE}.getElementById('missed').addEventListener('error', () => failed())
  })`)

  // A link may lead to the web, and the web must not lead on to the browser's own pages.
  await browser.evaluate(`globalThis.failed = []; void corvellaWindow.endpoint.on('view-event',
    ({ event, args }) => event === 'did-fail-load' && failed.push(args[0]))`)
  await page.evaluate(`${ARTICLE}.querySelector('[href$=detour]').click()`)
  await browser.until('failed.includes(-3)')
  assert.ok(web.heard.includes('news.example/detour'))
  assert.deepEqual(await page.evaluate('[location.pathname, globalThis.ran]'), ['/reader/index.html', null])
})

test('a reader whose address changes in place starts anew', async () => {
  const page = await readerOf(`${NEWS}/hostile`)
  await page.evaluate(`history.replaceState(null, '', '?url=${encodeURIComponent(`${NEWS}/cyrillic`)}')`)
  await page.until(`document.title === 'Маяк'`)
})

test('the theme is kept for this time of the day', async () => {
  const page = await readerOf(`${NEWS}/cyrillic`)
  await page.evaluate('Date.prototype.getHours = () => 23')
  await page.click('#settings-button')
  await page.click('[data-theme=sepia]')
  await page.until(`${ARTICLE}.body.getAttribute('theme') === 'sepia'`)
  await becomes(
    () =>
      storedSettings()
        .match(/reader\w+Theme/g)
        ?.join(),
    'readerNightTheme',
  )
})

test('after "Yes" the articles of the site open in reader view, and its home page does not', async () => {
  const page = await readerOf(`${NEWS}/cyrillic`)
  await page.click('#auto-redirect-yes')
  await page.until(`document.getElementById('auto-reader-checkbox').checked`)
  await visit(browser, `${NEWS}/?front`)
  await staysOn(`${NEWS}/?front`)
  await typeAddress(browser, `${NEWS}/second`)
  const second = await readerOf(`${NEWS}/second`)
  assert.equal(await second.evaluate(`document.getElementById('auto-redirect-banner').hidden`), true)
})

test('the answer to a form stays, though its address was read before', async () => {
  await read(`${NEWS}/sent`)
  await isRemembered(`${NEWS}/sent`, true)
  const form = await visit(browser, `${NEWS}/form`)
  await form.click('button')
  await showsTabs(browser, '[Sent]')
  await visit(browser, `${NEWS}/shop`)
  browser.press('alt+Left')
  await showsTabs(browser, '[Sent]')
  await typeAddress(browser, `${NEWS}/sent`)
  await readerOf(`${NEWS}/sent`)
})

test('a word that is typed while an article opens by itself is searched for in it', async () => {
  const page = await visit(browser, `${NEWS}/?front`)
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input' && document.hasFocus()`)
  browser.type('qua')
  await page.evaluate(`location = '${LIGHTHOUSE}?found'`)
  browser.type('gga')
  await browser.until(`document.activeElement.value === 'quagga'`)
  await browser.until(`document.getElementById('findinpage-count').textContent === '1 of 1 match'`)
  browser.press('Escape')
})

test('a private tab enters and leaves reader view without a trace', async () => {
  await openTab(browser, `${NEWS}/secret`, 'shift+ctrl+p')
  const page = await readerOf(`${NEWS}/secret`)
  // The answer would name the site.
  assert.ok(await page.evaluate(`document.getElementById('auto-redirect-banner').hidden`))
  await page.click('#backtoarticle-link')
  await staysOn(`${NEWS}/secret`)

  // What is stored after it shows that all before has been written.
  await openTab(browser, viewerAddress(READER, `${NEWS}/?front`))
  await isRemembered(`${NEWS}/?front`, true)
  assert.doesNotMatch(storedSettings(), /secret/)
})
