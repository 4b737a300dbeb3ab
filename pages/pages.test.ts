import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { build } from 'esbuild'
import { findChromium } from '../platform/engine/executable.ts'
import { type Connection, connect } from '../platform/protocol/connection.ts'
import type { Session } from '../platform/protocol/session.ts'
import { listen } from '../test/support/listen.ts'
import { keepTrying, nextEvent } from '../test/support/wait.ts'

/** Stands in for the program behind the content script: it keeps settings and notes everything else. */
const program = `
  import { bridgeInternalPages } from './content/internalPages.ts'

  const listeners = {}
  const tell = (name, data) => setTimeout(() => listeners[name](data))
  const program = {
    asked: [],
    settings: JSON.parse(new URLSearchParams(location.search).get('settings') ?? '{}'),
    change(key, value) {
      program.settings[key] = value
      tell('receiveSettingsData', structuredClone(program.settings))
    },
  }
  const answers = {
    getSettingsData: () => tell('receiveSettingsData', structuredClone(program.settings)),
    setSetting({ key, value }) {
      program.change(key, value)
      tell('settingSaved', key)
    },
  }
  globalThis.program = program
  globalThis.corvellaPage = {
    isInternal: true,
    isTopFrame: true,
    on: (name, listener) => { listeners[name] = listener },
    send: (name, data) => answers[name] ? answers[name](data) : program.asked.push([name, data]),
  }
  bridgeInternalPages()

  /** The control of the row that begins with this text. */
  globalThis.control = text => [...document.querySelectorAll('label')].find(label => label.textContent.startsWith(text)).control
`

const folder = mkdtempSync(join(tmpdir(), 'corvella-pages-'))
const root = join(import.meta.dirname, '..')
const files = new Map<string, string>()
const server = createServer(({ url }, response) => {
  const { pathname } = new URL(url!, 'http://localhost')
  const text = pathname.endsWith('.html')
    ? readFileSync(join(root, pathname), 'utf8').replace(
        '<head>',
        '<head><script type="module" src="/program.js"></script>',
      )
    : files.get(pathname)
  const type = { html: 'text/html', js: 'text/javascript', css: 'text/css' }[pathname.split('.').at(-1)!]
  response.writeHead(text === undefined ? 404 : 200, { 'Content-Type': type ?? 'text/plain' }).end(text)
})
const { port, close } = await listen(server)

let chromium: ChildProcess
let connection: Connection

before(async () => {
  const bundle = { bundle: true, write: false, format: 'esm', outdir: root, absWorkingDir: root } as const
  const entryPoints = ['settings', 'error'].flatMap(name => [
    `pages/${name}/index.ts`,
    `pages/${name}/index.css`,
  ])
  const bundles = await Promise.all([
    build({ ...bundle, entryPoints, outbase: '.' }),
    build({ ...bundle, stdin: { contents: program, resolveDir: root, sourcefile: 'program.js' } }),
  ])
  for (const { path, text } of bundles.flatMap(({ outputFiles }) => outputFiles)) {
    files.set(path.slice(root.length).replace('stdin', 'program'), text)
  }

  const executable = findChromium()
  assert(executable, 'This test needs Chromium.')
  const options = [
    '--headless',
    '--no-sandbox',
    '--disable-gpu',
    '--remote-debugging-pipe',
    '--window-size=1000,1000',
  ]
  chromium = spawn(executable, [...options, `--user-data-dir=${join(folder, 'profile')}`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  const [, , , toEngine, fromEngine] = chromium.stdio
  connection = connect(toEngine as never, fromEngine as never)
})

after(async () => {
  close()
  const ended = nextEvent(chromium, 'exit')
  connection.browser.tell('Browser.close')
  await ended
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function run(page: Session, script: string): Promise<unknown> {
  const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
    expression: script,
    returnByValue: true,
    awaitPromise: true,
  })
  assert(!exceptionDetails, exceptionDetails?.exception?.description)
  return result.value
}

/** What the program has received, once everything that the page has posted is there. */
async function received(page: Session, what: 'settings' | 'asked'): Promise<unknown> {
  await run(page, `new Promise(resolve => { onmessage = resolve; postMessage('') }).then(() => {})`)
  return run(page, `program.${what}`)
}

const until = (page: Session, condition: string) => keepTrying(condition, () => run(page, condition))

async function open(path: string, query: Record<string, string>, isReady: string): Promise<Session> {
  const url = `http://127.0.0.1:${port}/pages/${path}/index.html?${new URLSearchParams(query)}`
  const { targetId } = await connection.browser.send('Target.createTarget', { url })
  const { sessionId } = await connection.browser.send('Target.attachToTarget', { targetId, flatten: true })
  const page = connection.session(sessionId)
  await until(page, `document.readyState === 'complete' && ${isReady}`)
  return page
}

const openSettings = (settings: object) =>
  open('settings', { settings: JSON.stringify(settings) }, `document.querySelector('section')`)

/** Types into the field that has the focus. */
const type = (page: Session, text: string) => page.send('Input.insertText', { text })

async function click(page: Session, element: string): Promise<void> {
  const box = (await run(page, `${element}.getBoundingClientRect().toJSON()`)) as DOMRect
  const point = {
    x: box.x + box.width / 2,
    y: box.y + box.height / 2,
    button: 'left',
    clickCount: 1,
  } as const
  await page.send('Input.dispatchMouseEvent', { ...point, type: 'mousePressed' })
  await page.send('Input.dispatchMouseEvent', { ...point, type: 'mouseReleased' })
}

async function choose(page: Session, row: string, choice: string): Promise<void> {
  await run(page, `control('${row}').scrollIntoView({ block: 'center', behavior: 'instant' })`)
  await click(page, `control('${row}')`)
  const option = `[...control('${row}').options].find(option => option.text === '${choice}')`
  await until(page, `${option}.checkVisibility()`)
  await click(page, option)
}

test('each control of the Settings page saves what is set', async () => {
  const page = await openSettings({ proxy: { type: 1, proxyRules: 'old:1' }, sleepTabsMinutes: 9000 })
  assert.equal(await run(page, `control('Sleep after').value`), '720')

  await run(page, `control('At night').click(); control('Enable site theme').click()`)
  await choose(page, 'When Corvella starts', 'Open a new blank task')
  await choose(page, 'Choose a default search engine', 'custom')
  await until(page, `document.activeElement.placeholder === 'Replace the search term with %s'`)
  await type(page, 'https://example.com/?q=%s')
  await run(page, `control('Proxy rules').select()`)
  await type(page, 'new:2')
  await run(page, `control('Sleep after').select()`)
  await type(page, '3')
  await run(page, `control('Add Tab').select()`)
  await type(page, 'ctrl+y')
  await run(page, `control('Close Tab').select()`)
  await type(page, 'f8, ctrl+f4')

  const { restartNow, ...saved } = (await received(page, 'settings')) as Record<string, unknown>
  assert.deepEqual(saved, {
    darkMode: 0,
    siteTheme: true,
    startupTabOption: 3,
    searchEngine: { url: 'https://example.com/?q=%s' },
    proxy: { type: 1, proxyRules: 'new:2' },
    sleepTabsMinutes: 5,
    keyMap: { addTab: 'mod+y', closeTab: ['f8', 'mod+f4'] },
  })
  assert.equal(restartNow, true)
})

test('the restart notice comes with the changes that need it', async () => {
  const page = await openSettings({})
  const isShown = `document.getElementById('restart-required-banner').checkVisibility()`
  await run(page, `control('Open new tabs in the foreground').click()`)
  assert.equal(await run(page, isShown), false)
  await run(page, `control('Use separate title bar').click()`)
  assert.equal(await run(page, isShown), true)
  assert.equal(await run(await openSettings({ restartNow: true }), isShown), true)
})

test('a change from elsewhere shows, and a text being typed stays', async () => {
  const page = await openSettings({ customUserAgent: 'Mine' })
  await run(page, `document.querySelector('[aria-label="Use a custom user agent"]').select()`)
  await run(page, `document.execCommand('delete')`)
  await run(page, `program.change('openTabsInForeground', true)`)
  await until(page, `control('Open new tabs in the foreground').checked`)
  await type(page, 'Other')
  assert.deepEqual(await received(page, 'settings'), {
    customUserAgent: 'Other',
    openTabsInForeground: true,
    restartNow: true,
  })
})

test('custom commands are saved as they are typed in, and deleted', async () => {
  const page = await openSettings({
    customBangs: [{ phrase: 'old', snippet: '', redirect: 'https://a.test' }],
  })
  const button = (caption: string) =>
    `[...document.querySelectorAll('button')].find(each => (each.title || each.textContent) === '${caption}').click()`
  await run(page, button('Add new command'))
  await type(page, '!gh')
  await run(page, `document.querySelector('.command:last-child [placeholder^="Redirect"]').focus()`)
  await type(page, 'github.test/%s')
  await run(page, button('Delete'))
  await run(page, 'document.activeElement.blur()')
  assert.deepEqual(await received(page, 'settings'), {
    customBangs: [{ phrase: 'gh', snippet: '', redirect: 'https://github.test/%s' }],
    restartNow: true,
  })
})

test('the error page tries an address again, and never runs one', async () => {
  const cases = {
    'https://example.com/a?b#c': true,
    'file:///tmp/a.html': true,
    ' JavaScript:program.asked.push("ran")': false,
    'data:text/html,<script>1</script>': false,
    '': false,
  }
  const triggers = [`dispatchEvent(new Event('online'))`, `document.getElementById('primary-button').click()`]
  for (const [url, isTried] of Object.entries(cases)) {
    for (const trigger of triggers) {
      const page = await open('error', { ec: '-105', url }, `document.title === 'Server not found'`)
      await run(page, trigger)
      assert.deepEqual(await received(page, 'asked'), isTried ? [['loadAddress', url]] : [], url)
    }
  }
})
