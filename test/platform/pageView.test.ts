import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { isDeepStrictEqual } from 'node:util'
import type { PageView } from '../../platform/pages/pageView.ts'
import { evaluate } from '../../platform/protocol/evaluate.ts'
import { freePort } from '../support/browser.ts'
import { type Layer, next, PAGE, startLayer } from '../support/layer.ts'
import { listen } from '../support/listen.ts'
import type { Point } from '../support/pointer.ts'
import { keepTrying, nextEvent, within } from '../support/wait.ts'

let layer: Layer

const FIELD =
  '<textarea id="field" style="position:fixed;left:10px;top:10px;width:200px;height:50px"></textarea>'
const FRAME = 'position:fixed;left:10px;top:100px;width:300px;height:200px'

before(async () => {
  layer = await startLayer({
    page({ url = '' }) {
      const frame =
        url === '/framed' ? `<iframe src="${layer.otherSite}/inner" style="${FRAME}"></iframe>` : ''
      const script = url === '/endless' ? '<script>for (;;);</script>' : ''
      return `${script}<title>Page ${url}</title><p>find <b>m</b>e</p>${FIELD}${frame}<p style="height:3000px">`
    },
    files: { 'pages/own/index.html': '<!doctype html><title>Own page</title>own' },
    contentScript: `if (/hostile|own/.test(location.pathname)) corvellaPage.send('getSettingsData')`,
    pageWorldScript: `window.early = document.documentElement ? 'late' : 'early'`,
  })
})

after(() => layer.close())

const type = (page: PageView, text: string) =>
  page.executeJavaScript(`document.getElementById('field').value = ${JSON.stringify(text)}`)
const typed = (page: PageView) => page.executeJavaScript(`document.getElementById('field').value`)

test("the script for the page's own world is there before the page, also in a frame made this moment", async () => {
  const page = await layer.open(`${layer.site}/world`)
  const inNewFrame = `'early' in document.body.appendChild(document.createElement('iframe')).contentWindow`
  assert.deepEqual(await page.executeJavaScript(`[early, ${inNewFrame}]`), ['early', true])
  page.close()
})

test('a load raises its events in order, and the empty first page is nothing to go back to', async () => {
  const { pages, window, site } = layer
  const page = pages.create({ partition: 'persist:test', window })
  const names = [
    'did-start-navigation',
    'did-start-loading',
    'did-navigate',
    'dom-ready',
    'did-finish-load',
    'did-stop-loading',
  ] as const
  const raised: string[] = []
  for (const name of names) page.on(name, () => raised.push(name))
  page.load(`${site}/first#part`)
  assert.equal(page.isLoading(), true)
  const [[url, status, text]] = await Promise.all([
    next(page, 'did-navigate'),
    next(page, 'did-stop-loading'),
  ])
  assert.deepEqual([url, status, text], [`${site}/first#part`, 200, 'OK'])
  assert.deepEqual(raised, names)
  const { activeIndex, entries } = await page.getNavigationHistory()
  assert.deepEqual([page.url, activeIndex, entries.length], [`${site}/first#part`, 0, 1])
  page.close()
})

test('back and forward move through the history, which another page can take over', async () => {
  const { pages, window, site, open, served } = layer
  const page = await open(`${site}/one`)
  for (const path of ['/two', '/three']) {
    page.load(site + path)
    await next(page, 'did-finish-load')
  }
  page.goToOffset(-1)
  assert.equal((await next(page, 'did-navigate'))[0], `${site}/two`)

  const history = await page.getNavigationHistory()
  assert.deepEqual(history, {
    activeIndex: 1,
    entries: ['/one', '/two', '/three'].map(path => ({ url: site + path, title: `Page ${path}` })),
  })
  served.length = 0
  const copy = pages.create({ partition: 'persist:test', window })
  const isShown = next(copy, 'did-finish-load')
  await copy.restoreHistory(history)
  await isShown
  assert.deepEqual(await copy.getNavigationHistory(), history)
  assert.deepEqual(
    served.filter(request => !request.includes('favicon')),
    ['GET /two'],
  )

  const hasty = pages.create({ partition: 'persist:test', window })
  hasty.restoreHistory({ activeIndex: 1, entries: history.entries.slice(0, 2) })
  hasty.load(`${site}/three`)
  await keepTrying('the next page follows the restored one', async () => {
    const { activeIndex, entries } = await hasty.getNavigationHistory()
    const isThere = activeIndex === 2 && !hasty.isLoading()
    return isThere && isDeepStrictEqual(entries, history.entries)
  })
  for (const each of [page, copy, hasty]) each.close()
})

test('who has gone back from a page that failed is not taken to what comes in its place', async () => {
  const { site, open } = layer
  const page = await open(`${site}/before`)
  const dead = `http://127.0.0.1:${await freePort()}/dead`
  for (const isEarly of [true, false]) {
    page.load(dead)
    await next(page, 'did-fail-load')
    const isBack = next(page, 'did-navigate')
    page.goToOffset(-1)
    if (!isEarly) await isBack
    await page.showInstead(`${site}/instead`)
    assert.equal((await isBack)[0], `${site}/before`)
    await keepTrying('the page is there', () => !page.isLoading())
    assert.equal(page.url, `${site}/before`)
    assert.deepEqual(
      (await page.getNavigationHistory()).entries.map(({ url }) => url),
      [`${site}/before`, dead],
    )
  }
  page.close()
})

test('what was typed outlives hiding, and goes along to another window', async () => {
  const { site, window, open, openWindow } = layer
  const page = await open(`${site}/typed`)
  await type(page, 'half a sentence')
  await page.executeJavaScript(`scrollTo(0, 700); sessionStorage.setItem('step', '2')`)
  page.detach()
  await keepTrying('the page is hidden', () => page.executeJavaScript('document.hidden'))
  page.attach(window)
  assert.equal(await typed(page), 'half a sentence')

  const other = await openWindow()
  const isThere = next(page, 'did-finish-load')
  page.attach(other)
  await isThere
  await keepTrying('the text is back', async () => (await typed(page)) === 'half a sentence')
  await keepTrying('the page is scrolled', async () => (await page.executeJavaScript('scrollY')) === 700)
  assert.equal(await page.executeJavaScript(`sessionStorage.getItem('step')`), '2')

  // The page outlives that window too.
  await other.close()
  await keepTrying('the page is in no window', () => page.window === undefined)
  const isBack = next(page, 'did-finish-load')
  page.attach(window)
  await isBack
  await keepTrying('the text is back', async () => (await typed(page)) === 'half a sentence')
  page.close()
})

test('what was typed and the history go along when a page moves on before it is there again', async () => {
  let visits = 0
  const server = createServer(({ url }, response) => {
    if (url === '/typed' && ++visits === 2) return
    response
      .writeHead(200, { 'Content-Type': 'text/html', 'Cache-Control': 'no-store' })
      .end('<title>A page</title><input id="field">')
  })
  const { port, close } = await listen(server)
  const page = await layer.open(`http://127.0.0.1:${port}/first`)
  for (const path of ['typed', 'last']) {
    page.load(`http://127.0.0.1:${port}/${path}`)
    await next(page, 'did-finish-load')
  }
  visits = 0
  page.goToOffset(-1)
  await next(page, 'did-finish-load')
  visits = 1
  await type(page, 'half a sentence')
  const history = await page.getNavigationHistory()

  const other = await layer.openWindow()
  page.attach(other)
  await keepTrying('the page is asked for', () => visits === 2)
  page.attach(layer.window)
  await keepTrying('the text is back', async () => (await typed(page)) === 'half a sentence')
  assert.deepEqual(await page.getNavigationHistory(), history)
  page.close()
  await other.close()
  close()
})

test('what is typed in a page that is still coming in goes along, and not what was there before', async () => {
  let visits = 0
  const server = createServer(({ url }, response) => {
    response.setHeader('Content-Type', 'text/html').write('<title>A page</title><input id="field">')
    if (url !== '/typed' || ++visits !== 2) response.end()
  })
  const { port, close } = await listen(server)
  const page = await layer.open(`http://127.0.0.1:${port}/typed`)
  await type(page, 'old')
  const other = await layer.openWindow()
  page.attach(other)
  await keepTrying('the field is there', async () => visits === 2 && (await typed(page)) === '')
  await type(page, 'newer')
  page.attach(layer.window)
  await keepTrying('the newer text is back', async () => (await typed(page)) === 'newer')
  assert.equal(visits, 3)
  page.close()
  await other.close()
  close()
})

test('a page that moves to another window on its way to the next address arrives there, still logged in', async () => {
  let held: ServerResponse | undefined
  const server = createServer(({ url }, response) => {
    if (url === '/next' && !held) held = response
    else response.setHeader('Content-Type', 'text/html').end('<title>A page</title>')
  })
  const { port, close } = await listen(server)
  const address = `http://127.0.0.1:${port}`
  const page = await layer.open(`${address}/shown`)
  await page.executeJavaScript(`sessionStorage.setItem('token', '7')`)
  page.load(`${address}/next`)
  await keepTrying('the next page is asked for', () => held !== undefined)

  const isThere = next(page, 'did-finish-load')
  const other = await layer.openWindow()
  page.attach(other)
  await isThere
  assert.deepEqual(
    (await page.getNavigationHistory()).entries.map(({ url }) => url),
    [`${address}/shown`, `${address}/next`],
  )
  assert.equal(await page.executeJavaScript(`location.pathname + sessionStorage.getItem('token')`), '/next7')
  page.close()
  await other.close()
  close()
})

test('a page that moves to another window while it asks for a file or sends a form is there again, with what was typed', async () => {
  const asked: string[] = []
  const server = createServer(({ method, url = '' }, response) => {
    const isHeld = method === 'POST' || (url === '/file' && !asked.includes('GET /file'))
    asked.push(`${method} ${url}`)
    if (isHeld) return
    if (url === '/file') response.setHeader('Content-Disposition', 'attachment')
    response
      .setHeader('Content-Type', 'text/html')
      .end(`<form method="post" action="/sent"><input id="field"></form>`)
  })
  const { port, close } = await listen(server)
  for (const [leave, request] of [
    [`location.href = '/file'`, 'GET /file'],
    [`document.forms[0].submit()`, 'POST /sent'],
  ] as const) {
    const page = await layer.open(`http://127.0.0.1:${port}/shown`)
    await page.executeJavaScript(`field.value = 'typed'; ${leave}`)
    await keepTrying(request, () => asked.includes(request))
    const other = await layer.openWindow()
    page.attach(other)
    await keepTrying(
      'the page is there again',
      async () => (await page.executeJavaScript(`document.querySelector('#field')?.value`)) === 'typed',
    )
    assert.equal((await page.getNavigationHistory()).entries.length, 1)
    page.close()
    await other.close()
  }
  assert.deepEqual(
    asked.filter(request => request.endsWith('/sent')),
    ['POST /sent'],
  )
  close()
})

test('a crash fails waiting calls at once, and the next load revives the page', async () => {
  const { site, open } = layer
  const page = await open(`${site}/fragile`)
  const waiting = page.executeJavaScript('new Promise(() => {})')
  const isGone = next(page, 'render-process-gone')
  page.load('chrome://crash')
  await assert.rejects(waiting, /crashed/)
  assert.equal((await isGone)[0].reason, 'crashed')
  await assert.rejects(page.executeJavaScript('1'), /crashed/)
  page.load(`${site}/revived`)
  await next(page, 'did-finish-load')
  assert.equal(await page.executeJavaScript('document.title'), 'Page /revived')
  page.close()
})

const firstLoads: Record<string, (url: string) => PageView | Promise<PageView>> = {
  'of a new page': url => {
    const page = layer.pages.create({ partition: 'persist:test', window: layer.window, bounds: PAGE })
    page.load(url)
    return page
  },
  'of a window that a page opens': async url => {
    const opener = await layer.open(`${layer.site}/opener`)
    let adopted: PageView | undefined
    layer.pages.answer('newWindow', (_, request) => {
      adopted = request.adopt()
    })
    await opener.executeJavaScript(`open('${url}'); 1`, true)
    return keepTrying('the window is there', () => adopted)
  },
}

for (const [which, start] of Object.entries(firstLoads)) {
  test(`a reload leaves the first load ${which} alone, whose server takes its time`, async () => {
    const server = createServer()
    const { port, close } = await listen(server)
    const request = nextEvent(server, 'request')
    const page = await start(`http://127.0.0.1:${port}/`)
    const [, response] = (await request) as [IncomingMessage, ServerResponse]
    await page.reload()
    await page.reloadIgnoringCache()
    const isLoaded = next(page, 'did-finish-load')
    response.setHeader('Content-Type', 'text/html')
    response.end('<title>Late</title>')
    await isLoaded
    assert.equal(await page.executeJavaScript('document.title'), 'Late')
    page.close()
    close()
  })
}

test('a full reload joins the one for which a form may have to be sent again', async () => {
  const { site, open, pages, requests } = layer
  const page = await open(`${site}/form`)
  const isSent = next(page, 'did-finish-load')
  page.executeJavaScript(`document.body.innerHTML = '<form method="post">'; document.forms[0].submit()`)
  await isSent
  let asked = 0
  let sendAgain = () => {}
  const answer = new Promise<boolean>(resolve => {
    sendAgain = () => resolve(true)
  })
  pages.answer('resend', () => {
    asked++
    return answer
  })
  page.reload()
  await keepTrying('the question', () => asked)
  let isRequested = false
  const stopLooking = requests.use('testServices', () => {
    isRequested = true
    return undefined
  })
  const isLoadedAnew = page.reloadIgnoringCache()
  await keepTrying('the request of the full reload', () => isRequested)
  stopLooking()
  sendAgain()
  await isLoadedAnew
  assert.equal(asked, 1)
  pages.answer('resend', () => false)
  await within('the end of a full reload that the user has refused', page.reloadIgnoringCache(), 10_000)
  page.close()
})

test("a form is not sent again unasked while the page's tools keep the cache off", async () => {
  const { site, open, pages, engine, served } = layer
  const page = await open(`${site}/order`)
  for (const script of [
    `document.body.innerHTML = '<form method="post">'; document.forms[0].submit()`,
    `location = '/after'`,
  ]) {
    const isLoaded = next(page, 'did-finish-load')
    page.executeJavaScript(script)
    await isLoaded
  }
  await page.toggleDevTools()
  const { targetInfos } = await engine.browser.send('Target.getTargets')
  const { targetId } = targetInfos.find(({ url }) => url.startsWith('devtools:'))!
  const { sessionId } = await engine.browser.send('Target.attachToTarget', { targetId, flatten: true })
  const load = (name: string) => `await import('devtools://devtools/bundled/core/${name}.js')`
  const switchOff = `(async () => {
    const [SDK, Common] = [${load('sdk/sdk')}, ${load('common/common')}]
    const shown = SDK.TargetManager.TargetManager.instance().primaryPageTarget()
    if (!shown?.model(SDK.NetworkManager.NetworkManager)) return false
    Common.Settings.Settings.instance().moduleSetting('cache-disabled').set(true)
    return true
  })()`
  await keepTrying('the tools', () =>
    evaluate(engine.session(sessionId), { expression: switchOff }).catch(() => false),
  )

  let asked = 0
  pages.answer('resend', () => {
    asked++
    return false
  })
  page.goToOffset(-1)
  await next(page, 'did-stop-loading')
  assert.deepEqual([asked, page.url], [1, `${site}/after`])
  assert.equal(served.filter(request => request === 'POST /order').length, 1)
  page.close()
})

test('a page that hangs can be left and closed', async () => {
  const { site, open } = layer
  const hung = await open(`${site}/hung`)
  const waiting = hung.executeJavaScript('for (;;);')
  const other = await open(`${site}/alive`)
  hung.close()
  await assert.rejects(waiting)
  assert.equal(await other.executeJavaScript('1 + 1'), 2)
  other.close()
})

test('a page that hangs, also from its first line on, is left by Back and loaded anew', async () => {
  const { site, open } = layer
  const page = await open(`${site}/before`)
  page.load(`${site}/endless`)
  await next(page, 'did-navigate')
  page.goToOffset(-1)
  assert.equal((await next(page, 'did-navigate'))[0], `${site}/before`)
  await keepTrying('the page is there', () => !page.isLoading())
  const waiting = page.executeJavaScript('for (;;);')
  page.reloadIgnoringCache()
  await assert.rejects(waiting)
  assert.equal((await next(page, 'did-navigate'))[0], `${site}/before`)
  page.close()
})

test('private pages share nothing with others and leave nothing behind', async () => {
  const { site, open } = layer
  const keep = `document.cookie = 'secret=1'; localStorage.setItem('secret', '1'); caches.open('secret').then(() => 1)`
  const read = `caches.keys().then(keys => document.cookie + localStorage.getItem('secret') + keys)`
  const normal = await open(`${site}/normal`)
  const secret = await open(`${site}/secret`, { partition: 'private-1' })
  await secret.executeJavaScript(keep)
  const neighbour = await open(`${site}/neighbour`, { partition: 'private-2' })
  const same = await open(`${site}/same`, { partition: 'private-1' })
  assert.deepEqual(
    [
      await normal.executeJavaScript(read),
      await neighbour.executeJavaScript(read),
      await same.executeJavaScript(read),
    ],
    ['null', 'null', 'secret=11secret'],
  )
  await normal.executeJavaScript(keep)
  await normal.partitionData.clear()
  assert.equal(await normal.executeJavaScript(read), 'null')
  assert.equal(await secret.executeJavaScript(read), 'secret=11secret')
  secret.close()
  same.close()
  await keepTrying('the data is gone', async () => {
    const later = await open(`${site}/later`, { partition: 'private-1' })
    const left = await later.executeJavaScript(read)
    later.close()
    return left === 'null'
  })
  normal.close()
  neighbour.close()
})

test("no web page reaches the browser's own pages or their messages", async () => {
  const { handle } = await import('../../platform/router.ts')
  const askedBy = new Set<string>()
  handle('getSettingsData', (_, { frameURL }) => {
    askedBy.add(frameURL)
  })
  const { site, open, pages } = layer
  const page = await open(`${site}/hostile`)
  const own = 'https://app.zuli.invalid/pages/own/index.html'
  const frameText = `new Promise(done => {
    const frame = document.createElement('iframe')
    frame.src = '${own}'
    document.body.append(frame)
    setTimeout(() => done(frame.contentDocument?.body.innerText ?? 'loaded'), 500)
  })`
  assert.equal(await page.executeJavaScript(frameText), '')
  assert.equal(
    await page.executeJavaScript(
      `fetch('${own}', { mode: 'no-cors' }).then(() => 'got it', () => 'refused')`,
    ),
    'refused',
  )
  assert.equal(
    await page.executeJavaScript('Object.keys(globalThis).filter(name => /corvella/i.test(name)).join()'),
    '',
  )

  const isRefused = next(page, 'did-fail-load')
  await page.executeJavaScript(`location.href = '${own}'`)
  assert.equal((await isRefused)[0], -3)
  assert.equal(page.url, `${site}/hostile`)

  const asked: string[] = []
  pages.answer('newWindow', (_, request) => {
    asked.push(request.url)
    request.adopt()
  })
  await page.executeJavaScript(
    `open('${own}', 'own', 'width=200,height=200'); open('${site}/allowed'); 1`,
    true,
  )
  await keepTrying('the harmless window is asked for', () => asked.includes(`${site}/allowed`))
  assert.deepEqual(asked, [`${site}/allowed`])
  assert.deepEqual([...askedBy], [])

  page.load('zuli://app/pages/own/index.html')
  await next(page, 'did-finish-load')
  assert.equal(page.url, 'zuli://app/pages/own/index.html')
  await keepTrying('the own page may ask', () => askedBy.has('zuli://app/pages/own/index.html'))
  for (const each of pages.all()) each.close()
})

test('a local page shows with its pictures, and nobody reads the files of this computer', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-local-'))
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  writeFileSync(join(folder, 'dot.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>')
  writeFileSync(join(folder, 'a #1.html'), '<title>local</title><img src="dot.svg">')
  const { site, open } = layer
  const { href } = pathToFileURL(join(folder, 'a #1.html'))
  const local = await open(href)
  assert.equal(local.url, href)
  assert.equal(await local.executeJavaScript('document.images[0].width'), 7)

  const read = (url: string) =>
    `fetch('${url}').then(answer => answer.text(), () => 'refused').then(text => text.includes('secret'))`
  assert.equal(await local.executeJavaScript(read('secret.txt')), false)
  const web = await open(`${site}/hostile`)
  assert.equal(await web.executeJavaScript(read(`https://file.zuli.invalid${folder}/secret.txt`)), false)
  const shown = `new Promise(done => {
    const picture = new Image()
    picture.onload = picture.onerror = () => done(picture.naturalWidth)
    picture.src = 'https://file.zuli.invalid${folder}/dot.svg'
  })`
  assert.equal(await web.executeJavaScript(shown), 0)
  local.close()
  web.close()
  rmSync(folder, { recursive: true })
})

test('a window that a page opens keeps its opener, and a form is sent once', async () => {
  const { site, open, pages, served } = layer
  const page = await open(`${site}/opener`)
  let adopted: PageView | undefined
  let isLoaded: Promise<unknown> | undefined
  pages.answer('newWindow', (_, request) => {
    adopted = request.adopt()
    isLoaded = next(adopted, 'did-finish-load')
  })
  served.length = 0
  await page.executeJavaScript(
    `{ const form = document.createElement('form')
      Object.assign(form, { method: 'post', action: '/form', target: '_blank', rel: 'opener' })
      document.body.append(form)
      form.submit() } 1`,
    true,
  )
  await keepTrying('the window is there', () => adopted)
  await isLoaded
  assert.equal(await adopted!.executeJavaScript('opener !== null && location.pathname'), '/form')
  assert.deepEqual(
    served.filter(request => request.endsWith('/form')),
    ['POST /form'],
  )
  const isClosed = next(adopted!, 'close-requested')
  await adopted!.executeJavaScript('close()')
  await isClosed
  adopted!.close()
  page.close()
})

test("no key pressed in a page runs one of the engine's own commands", async () => {
  const { site, otherSite, open, pages, window, press, click, evaluateIn } = layer
  pages.setBoundKeys([{ key: 'a', control: true }])
  const page = await open(`${site}/framed`)
  await page.executeJavaScript(
    `seen = []; addEventListener('keydown', event => { if (event.key.length === 1) seen.push(event.key) }); 1`,
  )
  await window.evaluate('alive = true')
  const windows = async () => {
    const { targetInfos } = await layer.engine.browser.send('Target.getTargets', {
      filter: [{ type: 'tab' }],
    })
    return targetInfos.length
  }
  const before = await windows()
  const places = {
    page: { x: 500, y: 300 },
    field: { x: 50, y: 30 },
    'frame of another site': { x: 200, y: 250, frame: `${otherSite}/inner` },
  }
  for (const [place, { frame = page.url, ...point }] of Object.entries<Point & { frame?: string }>(places)) {
    const pressed: string[] = []
    const listen = ({ type, key }: { type: string; key: string }) => type === 'keyDown' && pressed.push(key)
    page.on('before-input-event', listen)
    await click(page, point, { frame })
    await keepTrying(
      `the ${place} has the keyboard`,
      async () => page.isFocused() && (await evaluateIn(page, frame, 'document.hasFocus()')),
    )
    press(
      'y',
      'ctrl+a',
      'ctrl+r',
      'F5',
      'ctrl+w',
      'ctrl+t',
      'ctrl+n',
      'ctrl+j',
      'ctrl+shift+w',
      'ctrl+plus',
      'x',
    )
    await keepTrying(`the keys in the ${place} are reported`, () => pressed.includes('x'))
    page.off('before-input-event', listen)
    assert.deepEqual(
      pressed.filter(key => 'rwtnj'.includes(key)),
      ['r', 'w', 't', 'n', 'j'],
      place,
    )
  }
  assert.deepEqual([await window.evaluate('alive && devicePixelRatio'), await windows()], [1, before])
  // The browser's own Ctrl+A has selected nothing, and the page has seen everything.
  assert.equal(await typed(page), 'yx')
  assert.equal(await page.executeJavaScript('seen.join("")'), 'yarwtnjW+x'.repeat(2))
  page.close()
})

test("text is found across tags and frames, and a right-click in a frame is told in the page's own pixels", async () => {
  const { site, otherSite, open, click } = layer
  const page = await open(`${site}/framed`)
  await keepTrying('the frame is there', async () => {
    const found = next(page, 'found-in-page')
    await page.findInPage('find me')
    return (await found)[0].matches === 2
  })
  const ordinals: number[] = []
  page.on('found-in-page', ({ activeMatchOrdinal }) => ordinals.push(activeMatchOrdinal))
  for (const forward of [true, true, false]) await page.findInPage('find me', { forward })
  assert.deepEqual(ordinals, [2, 1, 2])
  await page.stopFindInPage('clearSelection')

  const menu = next(page, 'context-menu')
  const frame = `${otherSite}/inner`
  await click(page, { x: 150, y: 220 }, { frame, button: 3 })
  const [{ x, y, frameURL }] = await menu
  assert.deepEqual([x, y, frameURL], [150, 220, frame])
  page.close()
})

test('a dialog that nobody answers is refused', async () => {
  const { site, open } = layer
  const page = await open(`${site}/asks`)
  assert.deepEqual(await page.executeJavaScript(`[confirm('Sure?'), prompt('Name?')]`), [false, null])
  page.close()
})

test('scripts of a page can be stopped, those of the program go on', async () => {
  const { site, pages, window } = layer
  const page = pages.create({ partition: 'persist:test', window, runsScripts: false })
  page.load(`${site}/still`)
  // The title is told by the program's own script.
  assert.deepEqual(await next(page, 'page-title-updated'), ['Page /still', true])
  const text = `document.body.setAttribute('onclick', 'ran = 1'); document.body.click(); typeof ran`
  assert.equal(await page.executeJavaScript(text), 'undefined')
  page.close()
})

test('pages come back after the engine was started anew', async () => {
  const { site, open, engine, window } = layer
  const page = await open(`${site}/survivor`)
  const { processInfo } = await engine.browser.send('SystemInfo.getProcessInfo')
  const isRestarted = nextEvent(engine, 'restarted')
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL')
  await isRestarted
  assert.equal(page.window, undefined)
  const isBack = next(page, 'did-finish-load')
  page.attach(window)
  await isBack
  assert.equal(await page.executeJavaScript('document.title'), 'Page /survivor')
})
