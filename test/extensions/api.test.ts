import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { type Browser, freePort, startBrowser } from '../support/browser.ts'
import { openTab, showsTabs, typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { type Context, profileWith, refusalOf, summaryOf, workerOf, writeExtension } from './support.ts'
import { openWeb, type Web } from './web.ts'

const LISTEN = `globalThis.heard = []
  chrome.history?.onVisited.addListener(() => {})
  const hear = (space, names, describe) => names.forEach(name =>
    chrome[space][name].addListener((...args) => heard.push(name + ' ' + describe(...args))))
  hear('tabs', ['onCreated', 'onActivated', 'onRemoved'], first => first.tabId ?? first.id ?? first)
  hear('tabs', ['onUpdated'], (id, change, tab) => [id, JSON.stringify(change), tab.url, tab.title].join(' '))
  hear('webNavigation', ['onBeforeNavigate', 'onCommitted', 'onDOMContentLoaded', 'onCompleted'], d => d.tabId + ' ' + d.url)
  hear('cookies', ['onChanged'], ({ cookie, removed }) => cookie.name + ' ' + removed)
  chrome.webRequest.onBeforeRequest.addListener(d => void heard.push('request ' + d.url), { urls: ['<all_urls>'] })
  chrome.runtime.onMessage.addListener((message, { tab, frameId, url }, reply) => {
    heard.push('message ' + url)
    reply({ message, frameId, hasTab: tab.id > 0 })
  })
  chrome.runtime.onConnect.addListener(port => {
    port.onMessage.addListener(message => port.postMessage(port.name + ' ' + message))
    port.onDisconnect.addListener(() => heard.push('port ended'))
  })`

const CONTENT = `const shared = 'declared'
  document.documentElement.dataset.early = 'yes'
  const show = (name, value) => { document.documentElement.dataset[name] = JSON.stringify(value) }
  chrome.runtime.sendMessage('hello', answer => show('answer', answer))
  const port = chrome.runtime.connect({ name: 'line' })
  port.onMessage.addListener(message => show('port', message))
  port.postMessage('ping')
  chrome.storage.onChanged.addListener((changes, area) => show('stored', [area, changes.color.newValue]))
  chrome.runtime.onMessage.addListener((message, _, reply) => reply(location.pathname + ' got ' + message))`

const PERMISSIONS = [
  ...['tabs', 'webNavigation', 'scripting', 'cookies', 'storage', 'activeTab', 'offscreen'],
  ...['webRequest', 'webRequestBlocking', 'webRequestAuthProvider', 'clipboardRead'],
]

const mighty = writeExtension(
  'Mighty',
  {
    permissions: [...PERMISSIONS, 'debugger', 'management', 'history'],
    host_permissions: ['<all_urls>', 'file:///*'],
    content_scripts: [
      {
        matches: ['<all_urls>'],
        exclude_matches: ['*://*/excluded'],
        js: ['content.js'],
        run_at: 'document_start',
        all_frames: true,
        match_about_blank: true,
      },
      { matches: ['<all_urls>'], js: ['main.js'], world: 'MAIN', run_at: 'document_start' },
    ],
    web_accessible_resources: [{ resources: ['open/*'], matches: ['<all_urls>'] }],
  },
  {
    'worker.js': LISTEN,
    'content.js': CONTENT,
    'main.js': 'window.fromMain = true',
    'open/a.txt': 'open',
    'open/page.html': '<!doctype html><title>framed</title><script src="../page.js"></script>',
    'page.js': `chrome.runtime.sendMessage('from frame', answer => { document.title = JSON.stringify(answer) })
      addEventListener('message', ({ data, ports }) => ports[0].postMessage('heard ' + data))`,
    'unseen.html': '<!doctype html>',
    'secret.txt': 'secret',
    'later.js': 'document.title = "registered"',
  },
)
const meek = writeExtension(
  'Meek',
  { permissions: ['scripting', 'cookies', 'webNavigation', 'webRequest'] },
  { 'worker.js': LISTEN, 'unseen.html': '<!doctype html>' },
)

let web: Web
let browser: Browser
let worker: Context

const SHOWN = '(await chrome.tabs.query({ active: true, currentWindow: true }))[0]'
const run = <Value>(code: string, context = worker) => context.evaluate<Value>(`(async () => ${code})()`)
const refusal = (code: string, context = worker) => refusalOf(context, `(async () => ${code})()`)
const inject = (func: string, more = '', target = '') =>
  `(await chrome.scripting.executeScript({ target: { tabId: ${SHOWN}.id, ${target} }, func: ${func}, ${more} })).map(each => each.result)`
const heardBy = (context: Context) => context.evaluate<string[]>('heard')

before(async () => {
  web = await openWeb({
    framing:
      '<style>body { color: red !important }</style><script>window.own = document.documentElement.dataset.early ? 1 : 0</script><iframe src="OTHER/inner"></iframe>',
  })
  browser = await startBrowser({ userDataPath: profileWith([mighty, meek], { extensionNetworking: true }) })
  worker = await workerOf(browser, mighty)
  await workerOf(browser, meek)
})

after(async () => {
  await browser.close()
  web.close()
})

test('content scripts run before the page, in every frame, and talk with the worker', async () => {
  const page = await visit(browser, web.at('framing'))
  const data = () => page.evaluate('({ ...document.documentElement.dataset })')
  const answer = '{"message":"hello","frameId":0,"hasTab":true}'
  await becomes(data, { early: 'yes', answer, port: '"line ping"' })
  await (await browser.findFrame('/inner')).until(
    'JSON.parse(document.documentElement.dataset.answer).frameId > 0',
  )
  assert.equal(await run(`chrome.tabs.sendMessage(${SHOWN}.id, 'news', { frameId: 0 })`), '/framing got news')
  await run(`chrome.storage.sync.set({ color: 'red' })`)
  await page.until(`document.documentElement.dataset.stored === '["sync","red"]'`)
  assert.deepEqual(await run('chrome.storage.local.get(null)'), {})
  assert.deepEqual(await page.evaluate('[window.own, window.fromMain]'), [1, true])
})

test('injection reaches the chosen frames and worlds', async () => {
  assert.deepEqual(await run(inject('() => location.pathname', '', 'allFrames: true')), [
    '/framing',
    '/inner',
  ])
  assert.deepEqual(await run(inject('() => [shared, window.own ?? 0]')), [['declared', 0]])
  assert.deepEqual(await run(inject('more => window.own + more', `world: 'MAIN', args: [2]`)), [3])
  await run(
    `chrome.scripting.insertCSS({ target: { tabId: ${SHOWN}.id }, css: 'body { color: rgb(1, 2, 3) !important }', origin: 'USER' })`,
  )
  assert.deepEqual(await run(inject('() => getComputedStyle(document.body).color')), ['rgb(1, 2, 3)'])

  await run(
    `chrome.scripting.registerContentScripts([{ id: 'a', matches: ['*://*/excluded'], js: ['later.js'] }])`,
  )
  const page = await visit(browser, web.at('excluded'))
  await page.until(`document.title === 'registered'`)
  assert.equal(await page.evaluate('document.documentElement.dataset.early'), undefined)
  await worker.until(`heard.includes('port ended')`)
})

test('a page finds no way to the host, and no file that is not listed', async () => {
  const page = await visit(browser, web.at('first'))
  const read = (path: string) =>
    page.evaluate(
      `fetch('chrome-extension://${mighty.id}/${path}').then(answer => answer.text(), () => 'refused')`,
    )
  assert.deepEqual(
    await Promise.all(['open/a.txt', 'secret.txt', 'open/..%2Fsecret.txt', 'manifest.json'].map(read)),
    ['open', 'refused', 'refused', 'refused'],
  )
  assert.deepEqual(
    await page.evaluate('Object.getOwnPropertyNames(window).filter(name => /corvella/i.test(name))'),
    [],
  )
})

test('a page of the extension inside a site has its API, and answers the script that has put it there', async () => {
  const page = await browser.findPage('/first')
  const show = `path => new Promise(resolve => {
    const frame = document.createElement('iframe')
    frame.src = chrome.runtime.getURL(path)
    frame.onload = () => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = ({ data }) => resolve(data)
      frame.contentWindow.postMessage('script', frame.src, [port2])
    }
    document.body.append(frame)
  })`
  assert.deepEqual(await run(inject(show, `args: ['open/page.html']`)), ['heard script'])
  const framed = await browser.findFrame('/open/page.html')
  await framed.until(`JSON.parse(document.title).message === 'from frame'`)
  assert.ok((await heardBy(worker)).includes(`message chrome-extension://${mighty.id}/open/page.html`))
  await framed.evaluate('void setTimeout(alert)')
  await browser.until(`document.querySelector('.page-dialog')?.innerText.startsWith('Mighty says')`)
  browser.press('Return')
  await browser.until(`!document.querySelector('.page-dialog')`)
  const address = `https://${mighty.id}.invalid/secret.txt`
  assert.equal(
    await page.evaluate(`fetch('${address}', { mode: 'no-cors' }).then(() => 'read', () => 'refused')`),
    'refused',
  )
})

test("an extension reads a form that is sent, and signs in in the user's place", async () => {
  await run(`{
    const urls = ['<all_urls>']
    chrome.webRequest.onBeforeRequest.addListener(
      ({ requestBody }) => requestBody && void heard.push('form ' + requestBody.formData.name), { urls }, ['requestBody'])
    chrome.webRequest.onAuthRequired.addListener(
      ({ realm }, answer) => answer({ authCredentials: { username: 'me', password: realm } }), { urls }, ['asyncBlocking'])
  }`)
  const page = await visit(browser, web.at('locked'))
  assert.equal(web.asked.get('locked')?.authorization, `Basic ${btoa('me:vault')}`)
  await page.evaluate(`fetch('sent', { method: 'POST', body: new URLSearchParams({ name: 'Zoë & Co' }) })`)
  await worker.until(`heard.includes('form Zoë & Co')`)
  await visit(browser, web.at('first'))
})

test('a PDF, whose requests extensions may judge, opens in the viewer of the engine', async () => {
  await visit(browser, web.at('paper.pdf'))
  const viewer = await browser.findInExtension('mhjfbmdgcfjbbpaeojofohoefgiehjai')
  await viewer.until(`customElements.get('pdf-viewer') !== undefined`)
  await visit(browser, web.at('first'))
})

test("a site's own worker runs, and a window that a page opens gets the content scripts", async () => {
  const page = await browser.findPage('/first')
  await page.until(
    `navigator.serviceWorker.register('own.js').then(() => navigator.serviceWorker.ready).then(own => own.unregister())`,
  )
  await page.evaluate(`document.body.innerHTML = '<a href="opened" target="_blank" rel="opener">Open</a>'`)
  await page.click('a')
  const opened = await browser.findPage('/opened')
  await opened.until(`document.documentElement.dataset.port === '"line ping"'`)
  assert.ok((await heardBy(worker)).includes(`request ${web.at('opened')}`))
  await run(`chrome.tabs.remove(${SHOWN}.id)`)
  await showsTabs(browser, '[first]')
})

test('an extension reads the clipboard in its popup and its tab only with the permission for it', async () => {
  await browser.evaluate(`navigator.clipboard.writeText('word')`)
  for (const [extension, expected] of [
    [mighty, ['word', true]],
    [meek, ['NotAllowedError', false]],
  ] as const) {
    const own = await workerOf(browser, extension)
    const reads = async (place: string) => {
      const page = await browser.findInExtension(`${extension.id}/unseen.html?${place}`)
      await page.until('document.hasFocus()')
      return run(
        `{
          document.designMode = 'on'
          const text = await navigator.clipboard.readText().catch(error => error.name)
          return [text, document.execCommand('paste')]
        }`,
        page,
      )
    }
    await run(`chrome.action.setPopup({ popup: 'unseen.html?popup' })`, own)
    await run('chrome.action.openPopup()', own)
    assert.deepEqual(await reads('popup'), expected)
    browser.press('Escape')
    await run(`chrome.action.setPopup({ popup: '' })`, own)
    const { id } = await run<{ id: number }>(`chrome.tabs.create({ url: 'unseen.html?tab' })`, own)
    assert.deepEqual(await reads('tab'), expected)
    await run(`chrome.tabs.remove(${id})`, own)
    await showsTabs(browser, '[first]')
  }
})

test('an extension opens, lists, updates and closes tabs, and hears of it in order', async () => {
  await run('heard.length = 0')
  const { id } = await run<{ id: number }>(`chrome.tabs.create({ url: '${web.at('second')}' })`)
  await showsTabs(browser, 'first', '[second]')
  await worker.until(`heard.some(line => line.startsWith('onCompleted ${id}'))`)
  const names = (await heardBy(worker))
    .filter(line => line.split(' ')[1] === String(id))
    .map(line => line.split(' ')[0])
  assert.equal(names[0], 'onCreated')
  assert.deepEqual(
    names.filter(name => !/Updated|Activated/.test(name!)),
    ['onCreated', 'onBeforeNavigate', 'onCommitted', 'onDOMContentLoaded', 'onCompleted'],
  )
  assert.deepEqual(
    await run(`(await chrome.tabs.query({})).map(tab => [tab.index, tab.title, tab.active])`),
    [
      [0, 'first', false],
      [1, 'second', true],
    ],
  )
  assert.match(await run('chrome.tabs.captureVisibleTab()'), /^data:image\/jpeg;base64,/)

  await run(`chrome.tabs.update(${id}, { url: '${web.at('third')}' })`)
  await run('chrome.tabs.highlight({ tabs: 0 })')
  await showsTabs(browser, '[first]', 'third')
  const loaded = async () =>
    (await heardBy(worker)).filter(line => line.includes('complete')).map(line => line.split(' ').at(-1))
  await becomes(loaded, ['second', 'third'])
  await run('heard.length = 0')
  const dead = `http://127.0.0.1:${await freePort()}/dead`
  await run(`chrome.tabs.update(${id}, { url: '${dead}' })`)
  await becomes(
    async () => (await heardBy(worker)).filter(line => line.includes('complete')),
    [`onUpdated ${id} {"status":"complete"} ${dead} An error occurred`],
  )
  await run(`chrome.tabs.remove(${id})`)
  await showsTabs(browser, '[first]')
  await worker.until(`heard.includes('onRemoved ${id}')`)
})

test('each refusal has its text, as a rejection and as lastError', async () => {
  const cases = [
    ['chrome.tabs.get(999)', 'No tab with id: 999.'],
    ['chrome.windows.get(999)', 'No window with id: 999.'],
    [
      `chrome.tabs.create({ url: 'file:///etc/passwd' })`,
      'Extensions cannot open "file:" addresses in Corvella.',
    ],
    [
      `chrome.action.setPopup({ popup: 'https://example.com/' })`,
      '"https://example.com/" is not a page of the extension.',
    ],
    ['chrome.action.openPopup()', 'The extension has no popup.'],
    ['chrome.runtime.openOptionsPage()', 'Could not create an options page.'],
    ['chrome.history.search({})', 'history.search is not supported in Corvella.'],
  ]
  for (const [call, text] of cases) assert.equal(await refusal(call!), text)
  const lastError = 'new Promise(done => chrome.tabs.get(999, () => done(chrome.runtime.lastError.message)))'
  assert.deepEqual(await run(`[await ${lastError}, chrome.runtime.lastError ?? null]`), [
    'No tab with id: 999.',
    null,
  ])
})

test("cookies are the tabs' own, and go with the extension's requests", async () => {
  const page = await browser.findPage('/first')
  await page.evaluate(`document.cookie = 'ofPage=1'`)
  await run(`chrome.cookies.set({ url: '${web.at('')}', name: 'ofExtension', value: '2' })`)
  assert.equal(await page.evaluate('document.cookie'), 'ofPage=1; ofExtension=2')
  await worker.until(`heard.includes('onChanged ofPage false')`)
  await run(`void await fetch('${web.at('own')}')`)
  assert.deepEqual(web.asked.get('own')?.cookie?.split('; ').sort(), ['ofExtension=2', 'ofPage=1'])
  await run(`chrome.cookies.remove({ url: '${web.at('')}', name: 'ofExtension' })`)
  assert.deepEqual(await run('(await chrome.cookies.getAll({})).map(cookie => cookie.name)'), ['ofPage'])
})

test('one without host permissions gets no address, script or cookie', async () => {
  const other = await workerOf(browser, meek)
  assert.equal(await run(`'url' in ${SHOWN}`, other), false)
  assert.match(await refusal(inject('() => 1'), other), /^Cannot access contents of the page/)
  assert.deepEqual(await run('chrome.cookies.getAll({})', other), [])
  await run(`void await fetch('${web.at('meek')}', { mode: 'no-cors', credentials: 'include' })`, other)
  assert.equal(web.asked.get('meek')?.cookie, undefined)
  assert.doesNotMatch((await heardBy(other)).join('\n'), /127\.0\.0\.1|ofPage|first/)
})

test('one with every permission reaches neither Settings, a local file nor a private tab', async () => {
  const file = join(browser.userDataPath, 'hush.html')
  writeFileSync(file, '<title>hush</title><iframe srcdoc="inner"></iframe>')
  await run('heard.length = 0')
  for (const [typed, end] of [
    ['zuli://settings', 'settings/index.html'],
    [pathToFileURL(file).href, 'hush.html'],
  ] as const) {
    await typeAddress(browser, typed)
    const page = await browser.findPage(end)
    await page.until(
      `location.href.endsWith('${end}') && document.readyState === 'complete' && document.hasFocus()`,
    )
    assert.deepEqual(
      await page.evaluate('[document.documentElement.dataset.early ?? 0, window.fromMain ?? 0]'),
      [0, 0],
    )
    assert.match(
      await refusal(inject('() => 1', '', 'allFrames: true')),
      /^Cannot access contents of the page/,
    )
    assert.match(await refusal('chrome.tabs.captureVisibleTab()'), /permission is required/)
    assert.deepEqual(
      await run(`[${SHOWN}.url ?? 0, await chrome.webNavigation.getAllFrames({ tabId: ${SHOWN}.id })]`),
      [0, []],
    )
  }
  await openTab(browser, web.at('hush-private'), 'ctrl+shift+p')
  const page = await browser.findPage('/hush-private')
  await page.until(`document.title === 'hush-private' && document.readyState === 'complete'`)
  assert.equal(await page.evaluate('document.documentElement.dataset.early'), undefined)
  assert.equal(await run('(await chrome.tabs.query({})).length'), 1)
  assert.equal(await refusal('chrome.tabs.captureVisibleTab()'), 'No active tab to capture.')
  assert.doesNotMatch((await heardBy(worker)).join('\n'), /hush|zuli|srcdoc|Settings|Preferences/)

  // The engine's own API is still there in a page that gets no script of ours.
  const bare = await browser.findInExtension(`${mighty.id}/corvella-host.html`)
  assert.deepEqual(
    await run('[chrome.debugger ?? 0, chrome.management.getAll ?? 0, chrome.history ?? 0]', bare),
    [0, 0, 0],
  )
  assert.doesNotMatch(await run('JSON.stringify(await chrome.tabs.query({}))', bare), /hush|isolated-app/)
  assert.doesNotMatch(await refusal('chrome.tabs.captureVisibleTab()', bare), /^not refused/)
  for (const url of [pathToFileURL(file).href, `https://file.zuli.invalid${file}`]) {
    assert.equal(await refusal(`fetch('${url}')`), 'Failed to fetch')
  }
  assert.ok(
    (await summaryOf(browser, mighty)).warnings.includes(
      "Permission 'debugger' is not available in Corvella.",
    ),
  )
})

test("an extension's unseen page hears messages, and no frame in it finds the engine's windows", async () => {
  await run(
    `chrome.offscreen.createDocument({ url: 'unseen.html', reasons: ['BLOBS'], justification: 'test' })`,
  )
  assert.match(
    await refusal(`chrome.offscreen.createDocument({ url: 'unseen.html' })`),
    /^Only a single offscreen document/,
  )
  const unseen = await browser.findInExtension('unseen.html')
  const own = await run<number[]>('(await chrome.windows.getAll()).map(({ id }) => id)')
  // A frame whose window was used before its page came keeps that window.
  const windowsIn = (source: string) => `{
    const frame = document.createElement('iframe')
    frame.src = ${source}
    document.body.append(frame)
    const before = frame.contentWindow.chrome
    await new Promise(loaded => { frame.onload = loaded })
    const all = await Promise.all([before, frame.contentWindow.chrome].map(each => each.windows.getAll()))
    return all.flat().map(({ id }) => id)
  }`
  for (const source of [`'unseen.html'`, `URL.createObjectURL(new Blob([''], { type: 'text/html' }))`]) {
    assert.deepEqual(await run(windowsIn(source), unseen), [...own, ...own])
  }
  await run('chrome.offscreen.closeDocument()')
  assert.deepEqual(await run(`chrome.runtime.getContexts({ contextTypes: ['OFFSCREEN_DOCUMENT'] })`), [])
})

test('a tab of a task that is not shown can be closed', async () => {
  const id = await run('(await chrome.tabs.query({}))[0].id')
  browser.press('ctrl+n')
  await worker.until('chrome.tabs.query({ active: true }).then(tabs => tabs.length === 1)')
  await run(`chrome.tabs.remove(${id})`)
  await worker.until(`heard.includes('onRemoved ${id}')`)
})

test('an extension opens and closes a window', async () => {
  const { id, tabs } = await run<{ id: number; tabs: unknown[] }>(
    `chrome.windows.create({ url: '${web.at('apart')}', left: 40, width: 700, height: 500 })`,
  )
  assert.equal(tabs.length, 1)
  await becomes(() => run(`(await chrome.tabs.query({ windowId: ${id} })).map(tab => tab.title)`), ['apart'])
  await becomes(() => run(`(await chrome.windows.get(${id})).width`), 700)
  await run(`chrome.windows.remove(${id})`)
  await becomes(() => run('(await chrome.windows.getAll()).length'), 1)
})
