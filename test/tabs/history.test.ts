import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import { after, test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { listen } from '../support/listen.ts'
import { openSite, openSlowSite, type Site } from '../support/site.ts'
import { hasKeyboard, openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { keepTrying } from '../support/wait.ts'
import { address, browser, open, shownAddress, testInBrowser } from './inBrowser.ts'

const FIELD = '<input id="field">'
const paragraph = '<p>Some words that wrap, and more of them where the page is zoomed. '.padEnd(
  900,
  'Read on. ',
)
const pages = {
  one: FIELD,
  two: FIELD,
  three: FIELD,
  linked: '<a href="two" style="position: fixed; inset: 0">Two</a>',
  frames: '<iframe src="linked"></iframe>',
  app: `<button style="position: fixed; inset: 0" onclick="go(step + 1)">Next</button><script>
    const show = state => { step = state?.step ?? 1; document.title = 'step ' + step }
    const go = step => { history.pushState({ step, note: '<' + '/script>' }, ''); show(history.state) }
    onpopstate = ({ state }) => show(state)
    show(history.state)
  </script>`,
  inFrame: '<iframe src="book"></iframe>',
  manual: `<a href="#more" style="position: fixed; inset: 0">More</a>
    <p style="height: 3000px"><p id="more">Words<p style="height: 3000px">`,
  book: paragraph.repeat(80),
  late: `<script>onload = () => setTimeout(() => document.body.innerHTML = \`${paragraph.repeat(80)}\`, 500)</script>`,
  box: `<div style="height: 300px; overflow: auto">${paragraph.repeat(80)}</div>`,
  feed: `<div id="list" style="height: 300px; overflow: auto"></div><script>
    const addNear = () => { if (list.scrollHeight - list.scrollTop < 2000) list.insertAdjacentHTML('beforeend', \`${paragraph.repeat(10)}\`) }
    list.onscroll = () => setTimeout(addNear, 200)
    addNear()
  </script>`,
  letter: `<form method="post" action="http://127.0.0.1:9/">${FIELD}<button>Send</button></form>`,
}

let site: Site
testInBrowser(async () => {
  site = await openSite(pages)
  return site
})
after(() => site.close())

test('"back" and "forward" know of a step within a frame', async () => {
  await open('frames')
  await showsTabs(browser, 'one', '[frames]')
  const page = await browser.findPage('/frames', `document.readyState === 'complete'`)
  await page.click('iframe')
  await browser.until(`!document.getElementById('back-button').disabled`)
  await browser.click('#back-button')
  await browser.until(`!document.getElementById('forward-button').disabled`)
  await page.until(`frames[0].location.pathname === '/linked'`)
})

test('a copy of a tab and a tab that is reopened lead back and forward as the tab did', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  await visit(browser, `${address()}/three`)
  browser.press('ctrl+shift+d')
  await showsTabs(browser, 'one', 'three', '[three]')
  await browser.click('#back-button:enabled')
  await showsTabs(browser, 'one', 'three', '[two]')

  await hasKeyboard(browser, '/two')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[three]')
  browser.press('ctrl+shift+t')
  await showsTabs(browser, 'one', 'three', '[two]')
  await browser.click('#forward-button:enabled')
  await showsTabs(browser, 'one', 'three', '[three]')

  await hasKeyboard(browser, '/three')
  browser.press('ctrl+w')
  await showsTabs(browser, 'one', '[three]')
  browser.press('ctrl+shift+t')
  await browser.until(`document.querySelectorAll('.tab-item').length === 3`)
  // Its history is still being put back.
  browser.press('alt+Left')
  await showsTabs(browser, 'one', 'three', '[two]')
})

test('a reopened one-page app finds what it has noted in its history, also for an earlier load', async () => {
  await open('app')
  for (const next of ['step 2', 'step 3']) {
    await (await browser.findPage('/app')).click('button')
    await showsTabs(browser, 'one', `[${next}]`)
  }
  async function reopen(title: string): Promise<void> {
    // The program looks at a page's history only when that has been at rest for a moment.
    await pause(500)
    browser.press('ctrl+w')
    await showsTabs(browser, '[one]')
    browser.press('ctrl+shift+t')
    await showsTabs(browser, 'one', title)
    await browser.until(`!document.getElementById('back-button').disabled`)
  }
  await reopen('[step 3]')
  await reopen('[step 3]')
  // The page of another site knows nothing of the ones before.
  await visit(browser, `${address().replace('127.0.0.1', 'localhost')}/two`)
  await reopen('[two]')
  await browser.click('#back-button:enabled')
  await showsTabs(browser, 'one', '[step 3]')
  await browser.click('#back-button:enabled')
  await showsTabs(browser, 'one', '[step 2]')
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
})

test('a tab that is reopened after a step within its page, or to another site, leads back to where it was', async () => {
  await open('manual')
  await (await browser.findPage('/manual')).evaluate('scrollTo(0, 200)')
  await (await browser.findPage('/manual')).click('a')
  const showsWords = async (end: string) => {
    const page = await browser.findPage(end)
    await page.until(`document.getElementById('more')?.textContent === 'Words'`)
  }
  await showsWords('/manual#more')
  // The program looks at a page's history only when that has been at rest for a moment.
  await pause(500)
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  browser.press('ctrl+shift+t')
  await showsWords('/manual#more')
  await browser.click('#back-button:enabled')
  await showsWords('/manual')
  const isThere = () => browser.findPage('/manual', 'scrollY === 200')
  await isThere()
  // The page of another site knows nothing of the one before.
  await visit(browser, `${address().replace('127.0.0.1', 'localhost')}/two`)
  await pause(500)
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  browser.press('ctrl+shift+t')
  await showsTabs(browser, 'one', '[two]')
  await browser.click('#back-button:enabled')
  await isThere()
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
})

test('a reopened tab has the frames of its page at their places', async () => {
  await open('inFrame')
  const page = await browser.findPage('/inFrame', `frames[0]?.document.readyState === 'complete'`)
  await page.until(`frames[0].document.querySelectorAll('p').length === 80`)
  await page.evaluate('frames[0].scrollTo(0, 700)')
  await hasKeyboard(browser, '/inFrame')
  browser.press('ctrl+w')
  await showsTabs(browser, '[one]')
  browser.press('ctrl+shift+t')
  await browser.findPage('/inFrame', 'frames[0]?.scrollY === 700')
})

test('a zoomed page whose lines wrap is still at its place after a reload, and after "back"', async () => {
  await open('book')
  await hasKeyboard(browser, '/book')
  browser.press('ctrl+plus', 'ctrl+plus')
  const page = await browser.findPage('/book', 'devicePixelRatio > 1.3')
  await page.evaluate(`document.querySelectorAll('p')[40].scrollIntoView()`)
  const isThere = `document.querySelectorAll('p')[40]?.getBoundingClientRect().top`
  await page.until(`Math.abs(${isThere}) < 2`)
  // The engine notes the place a moment later.
  await pause(500)
  browser.press('F5')
  await browser.findPage(
    '/book',
    `performance.getEntriesByType('navigation')[0].type === 'reload' && Math.abs(${isThere}) < 2`,
  )
  await visit(browser, `${address()}/two`)
  browser.press('alt+Left')
  await browser.findPage('/book', `Math.abs(${isThere}) < 2`)

  await pause(500)
  const next = await visit(browser, `${address()}/two`)
  browser.press('ctrl+0')
  await next.until('devicePixelRatio === 1')
  browser.press('alt+Left')
  await browser.findPage('/book', `Math.abs(${isThere}) < 30`)
})

test('"back" leads to the same place in a page that is filled late, and in parts that scroll or grow by themselves', async () => {
  for (const name of ['late', 'box', 'feed']) {
    await visit(browser, `${address()}/${name}`)
    const isThere = `Math.abs(document.querySelectorAll('p')[40]?.getBoundingClientRect().top - 8) < 10`
    const page = await browser.findPage(
      `/${name}`,
      `document.querySelectorAll('p')[40] || void list.scrollTo(0, list.scrollHeight)`,
    )
    await page.evaluate(`document.querySelectorAll('p')[40].scrollIntoView()`)
    await page.until(isThere)
    await visit(browser, `${address()}/two`)
    browser.press('alt+Left')
    await browser.findPage(`/${name}`, isThere)
  }
  await visit(browser, `${address()}/one`)
})

test('Back and Escape lead from a reopened page that its server holds up to the one before, and Forward to it again', async () => {
  let isHeldUp = false
  const server = createServer((_request, response) => {
    if (!isHeldUp) response.setHeader('Content-Type', 'text/html').end('<title>third</title>')
  })
  const { port, close } = await listen(server)
  try {
    await open('two')
    await showsTabs(browser, 'one', '[two]')
    await visit(browser, `${address()}/three`)
    await visit(browser, `http://127.0.0.1:${port}/`)
    await showsTabs(browser, 'one', '[third]')
    for (const key of ['alt+Left', 'Escape']) {
      await pause(500)
      isHeldUp = true
      browser.press('ctrl+w')
      await showsTabs(browser, '[one]')
      browser.press('ctrl+shift+t')
      await showsTabs(browser, 'one', '[third]')
      // By then the engine has told all that it has to say of the entries.
      await pause(1000)
      isHeldUp = false
      browser.press(key)
      await showsTabs(browser, 'one', '[three]')
      await browser.click('#forward-button:enabled')
      await showsTabs(browser, 'one', '[third]')
    }
  } finally {
    close()
  }
})

test('copies of a tab that waits for its next page lead back to the one that it shows', async () => {
  const slow = await openSlowSite()
  try {
    await open('two')
    await showsTabs(browser, 'one', '[two]')
    await typeAddress(browser, slow.address)
    await browser.until(`${shownAddress}.startsWith('${slow.address}')`)
    browser.press('ctrl+shift+d', 'ctrl+shift+d', 'ctrl+shift+d')
    await showsTabs(browser, 'one', 'two', 'two', 'two', '[two]')
    await browser.click('#back-button:enabled')
    await browser.findPage('/two', `document.hasFocus() && document.querySelector('input')`)
    slow.answer()
    await showsTabs(browser, 'one', 'slow', 'slow', 'slow', '[two]')
    browser.press('ctrl+4')
    await showsTabs(browser, 'one', 'slow', 'slow', '[slow]', 'two')
    await browser.click('#back-button:enabled')
    await showsTabs(browser, 'one', 'slow', 'slow', '[two]', 'two')
  } finally {
    slow.close()
  }
})

test('a dead server gives an error page, which "back" and "forward" pass over once the server runs', async () => {
  const { port } = new URL(site.address)
  const tryAgain = async (page: string) => {
    await showsTabs(browser, 'one', '[An error occurred]')
    await browser.until(`${shownAddress} === '${address()}/${page}'`)
    const errorPage = await browser.findPage(page)
    await errorPage.until(`document.activeElement.id === 'primary-button' && document.hasFocus()`)
    site = await openSite(pages, Number(port))
    browser.press('Return')
    await showsTabs(browser, 'one', `[${page}]`)
  }
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  site.close()
  await typeAddress(browser, `${address()}/three`)
  await tryAgain('three')
  await browser.click('#back-button')
  await showsTabs(browser, 'one', '[two]')

  await hasKeyboard(browser, '/two')
  site.close()
  browser.press('F5')
  await tryAgain('two')
  await browser.click('#forward-button')
  await showsTabs(browser, 'one', '[three]')
})

test('a long history outlives its error page, however often that is reloaded', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  const page = await browser.findPage('/two')
  await page.click('#field')
  await page.evaluate(`for (let step = 1; step <= 20; step++) location.hash = step`)
  await visit(browser, `${address()}/three`)
  browser.press('alt+Left')
  await showsTabs(browser, 'one', '[two]')
  await hasKeyboard(browser, '/two#20')
  site.close()
  browser.press('F5')
  await showsTabs(browser, 'one', '[An error occurred]')
  site = await openSite(pages, Number(new URL(site.address).port))
  browser.press('F5', 'F5', 'F5')
  await showsTabs(browser, 'one', '[two]')
  await hasKeyboard(browser, '/two#20')
  browser.press('alt+Right')
  await showsTabs(browser, 'one', '[three]')
})

test('a form is sent once, though its server was dead and its page is left during a full reload', async () => {
  const asked: string[] = []
  const answers: Record<string, string> = {
    '/shop': '<title>shop</title><form method="post" action="order"><button id="go">Order</button></form>',
    '/order': '<title>ordered</title>',
    '/slow': '<title>slow</title><img src="picture">',
  }
  const openShop = (port?: number) => {
    const server = createServer(({ method, url = '' }, response) => {
      asked.push(`${method} ${url}`)
      const html = answers[url]
      // The picture never comes.
      if (html) response.setHeader('Content-Type', 'text/html').end(html)
    })
    return listen(server, port)
  }
  const question = `document.querySelector('dialog[open]')`
  const orders = () => asked.filter(request => request.endsWith('/order'))
  let shop = await openShop()
  const { port } = shop
  try {
    await openTab(browser, `127.0.0.1:${port}/shop`)
    await showsTabs(browser, 'one', '[shop]')
    const page = await browser.findPage('/shop')
    shop.close()
    await page.click('#go')
    await showsTabs(browser, 'one', '[An error occurred]')
    shop = await openShop(port)
    browser.press('F5')
    await browser.until(`${question}?.contains(document.activeElement)`)
    assert.deepEqual(orders(), [])
    browser.press('Return')
    await showsTabs(browser, 'one', '[ordered]')
    assert.deepEqual(orders(), ['POST /order'])

    await typeAddress(browser, `127.0.0.1:${port}/slow`)
    await showsTabs(browser, 'one', '[slow]')
    browser.press('ctrl+F5')
    await keepTrying(
      'the full reload',
      () => asked.filter(request => request === 'GET /picture').length === 2,
    )
    browser.press('alt+Left')
    await browser.until(`${question}?.contains(document.activeElement)`)
    browser.press('Escape')
    await browser.until(`!${question}`)
    assert.deepEqual(orders(), ['POST /order'])
  } finally {
    shop.close()
  }
})

test('a letter whose server is dead is still there after "back"', async () => {
  await open('letter')
  await showsTabs(browser, 'one', '[letter]')
  const page = await browser.findPage('/letter')
  await page.click('#field')
  browser.type('Dear Ada')
  await page.click('button')
  await showsTabs(browser, 'one', '[An error occurred]')
  await browser.click('#back-button')
  await showsTabs(browser, 'one', '[letter]')
  await (await browser.findPage('/letter')).until(`field.value === 'Dear Ada'`)
})

test('an error page runs no script in the name of trying again', async () => {
  await openTab(
    browser,
    `zuli://app/pages/error/index.html?ec=-102&url=javascript:document.title='ran'//script`,
  )
  await showsTabs(browser, 'one', '[An error occurred]')
  const page = await browser.findPage('//script')
  await page.click('#primary-button')
  await page.evaluate('new Promise(resolve => setTimeout(resolve, 300))')
  await showsTabs(browser, 'one', '[An error occurred]')
})

test('a page whose process ends can be brought back with its history, and one that hangs can be closed', async () => {
  await open('two')
  await showsTabs(browser, 'one', '[two]')
  const page = await visit(browser, `${address()}/three`)
  page.crash()
  await showsTabs(browser, 'one', '[Something went wrong.]')
  browser.press('F5')
  await showsTabs(browser, 'one', '[three]')
  await hasKeyboard(browser, '/three')
  browser.press('alt+Left')
  await showsTabs(browser, 'one', '[two]')

  for (let crashes = 0; crashes < 2; crashes++) {
    const revisited = await browser.findPage('/two')
    revisited.crash()
    await showsTabs(browser, 'one', '[Something went wrong.]')
    await (await browser.findPage('two')).click('#primary-button')
    await showsTabs(browser, 'one', '[two]')
    await hasKeyboard(browser, '/two')
    browser.press('alt+Right')
    await showsTabs(browser, 'one', '[three]')
    await hasKeyboard(browser, '/three')
    browser.press('alt+Left')
    await showsTabs(browser, 'one', '[two]')
  }

  const revived = await browser.findPage('/two')
  revived.evaluate('for (;;);').catch(() => {})
  await browser.click('.tab-item.active .tab-close-button')
  await showsTabs(browser, '[one]')
})
