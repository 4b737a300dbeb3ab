import assert from 'node:assert/strict'
import { readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { SnapshotAnswer } from '../../messages/taskManager.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { showsTabs, visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import {
  askHost,
  profileWith,
  refusalOf,
  summaryOf,
  whenLoaded,
  workerOf,
  writeExtension,
} from './support.ts'
import { openWeb, type Web } from './web.ts'

const rule = (id: number, urlFilter: string, action: object = { type: 'block' }) => ({
  id,
  action,
  condition: { urlFilter, resourceTypes: ['main_frame', 'script', 'xmlhttprequest'] },
})
const header = (name: string) => [{ header: name, operation: 'set', value: 'yes' }]

/** Notes in its storage why it was started. */
const DIARY = `let writing = Promise.resolve()
  const note = line => writing = writing.then(async () => {
    const { diary = [] } = await chrome.storage.local.get('diary')
    await chrome.storage.local.set({ diary: [...diary, line] })
  })
  chrome.runtime.onInstalled.addListener(({ reason }) => note(reason))
  chrome.runtime.onStartup.addListener(() => note('startup'))`

const blocker = writeExtension(
  'Blocker',
  {
    permissions: ['declarativeNetRequest', 'storage', 'alarms', 'contextMenus'],
    host_permissions: ['<all_urls>'],
    content_scripts: [{ matches: ['<all_urls>'], js: ['content.js'], run_at: 'document_start' }],
    declarative_net_request: { rule_resources: [{ id: 'list', enabled: true, path: 'list.json' }] },
    web_accessible_resources: [{ resources: ['tame.js'], matches: ['<all_urls>'] }],
  },
  {
    'list.json': JSON.stringify([
      rule(1, 'static.js'),
      rule(2, 'wild.js', { type: 'redirect', redirect: { extensionPath: '/tame.js' } }),
      rule(3, 'plain.js', {
        type: 'modifyHeaders',
        requestHeaders: header('x-asked'),
        responseHeaders: header('x-told'),
      }),
      rule(4, 'strict', {
        type: 'modifyHeaders',
        responseHeaders: [{ header: 'content-security-policy', operation: 'remove' }],
      }),
    ]),
    'tame.js': `ran.push('tame')`,
    'content.js': `chrome.runtime.sendMessage(0, answer => { document.documentElement.dataset.answer = answer })`,
    'worker.js': `${DIARY}
      chrome.runtime.onMessage.addListener((_, __, reply) => reply('awake'))
      chrome.runtime.onInstalled.addListener(({ reason }) => {
        if (reason !== 'install') return
        chrome.declarativeNetRequest.updateDynamicRules({ addRules: [${JSON.stringify(rule(1, 'dynamic.js'))}] })
        chrome.alarms.create('later', { delayInMinutes: 60 })
        chrome.contextMenus.create({ id: 'kept', title: 'Kept' })
      })`,
  },
)
const edited = writeExtension('Edited', { permissions: ['storage'] }, { 'worker.js': DIARY })
const hanging = writeExtension(
  'Hanging',
  {
    manifest_version: 2,
    permissions: ['webRequest', 'webRequestBlocking', '<all_urls>'],
    background: { scripts: ['hang.js'] },
    options_ui: { page: 'hang.js', chrome_style: true },
  },
  {
    'hang.js': `chrome.webRequest.onBeforeRequest.addListener(() => { for (;;); }, { urls: ['*://*/hang*'] }, ['blocking'])`,
  },
)
/** Its background page listens only once it has read one file after the other. */
const SLOW_FILES = 100
const slow = writeExtension(
  'Slow',
  { manifest_version: 2, background: { page: 'background.html' } },
  {
    ...Object.fromEntries(
      Array.from({ length: SLOW_FILES }, (_, index) => [
        `${index}.js`,
        index > 0 ? `import './${index - 1}.js'` : '',
      ]),
    ),
    'background.html': '<!doctype html><script type="module" src="background.js"></script>',
    'background.js': `import './${SLOW_FILES - 1}.js'
      chrome.runtime.onConnect.addListener(port => port.postMessage('heard'))`,
    'page.html': '<!doctype html><script src="page.js"></script>',
    'page.js': `chrome.runtime.connect().onMessage.addListener(text => { document.title = text })`,
  },
)
const throwing = writeExtension('Throwing', {}, { 'worker.js': `throw new Error('Broken on purpose')` })
const refused = writeExtension(
  'Refused',
  { manifest_version: 2, background: { page: 'background.html' } },
  { 'background.html': '<!doctype html><script>inline</script>' },
)
const complaining = writeExtension(
  'Complaining',
  {},
  { 'worker.js': `console.error('early'); setTimeout(() => console.error('late'), 1000)` },
)
const invalid = writeExtension('Invalid', { version: 'one' })
const missing = { id: 'a'.repeat(32), path: join(invalid.path, 'gone') }

const userDataPath = profileWith(
  [
    missing,
    invalid,
    throwing,
    refused,
    complaining,
    blocker,
    { ...edited, devAutoReload: true },
    hanging,
    slow,
  ],
  { extensionNetworking: true },
)
const NAMES = ['static', 'dynamic', 'wild', 'plain']

let web: Web
let browser: Browser
let visits = 0

const diaryOf = async (extension = blocker, through = browser) =>
  (await workerOf(through, extension)).evaluate('chrome.storage.local.get().then(all => all.diary)')

async function visitPage() {
  const page = await visit(browser, web.at(`page?${++visits}`))
  return { page, ran: await page.evaluate('ran') }
}

async function findsAllKept(): Promise<void> {
  const worker = await workerOf(browser, blocker)
  await becomes(
    () => worker.evaluate('chrome.alarms.getAll().then(all => all.map(alarm => alarm.name))'),
    ['later'],
  )
  assert.equal(await refusalOf(worker, `chrome.contextMenus.update('kept', {})`), 'not refused: undefined')
  await worker.until('chrome.declarativeNetRequest.getDynamicRules().then(rules => rules.length === 1)')
}

before(async () => {
  const scripts = Object.fromEntries(NAMES.map(name => [`${name}.js`, `ran.push('${name}')`]))
  web = await openWeb({
    ...scripts,
    page: `<script>ran = []</script>${NAMES.map(name => `<script src="${name}.js"></script>`).join('')}`,
  })
  browser = await startBrowser({ userDataPath })
  await whenLoaded(browser, blocker, edited, hanging)
})

after(async () => {
  await browser.close()
  web.close()
})

test('those that cannot run are listed with their reasons', async () => {
  const cases = [
    [missing, `Could not load: manifest.json was not found in ${missing.path}`],
    [invalid, "Could not load: Required value 'version'"],
    [throwing, 'Broken on purpose'],
    [refused, 'Executing inline script violates'],
    [complaining, 'late'],
  ] as const
  for (const [extension, reason] of cases) {
    await keepTrying(reason, async () =>
      (await summaryOf(browser, extension)).errors.some(({ message }) => message.includes(reason)),
    )
  }
  const { errors } = await summaryOf(browser, complaining)
  assert.deepEqual(
    errors.map(({ message, count = 1 }) => [message, count]),
    [
      ['early', 1],
      ['late', 1],
    ],
  )
})

test('static and dynamic rules block, redirect and change headers', async () => {
  await findsAllKept()
  const { page, ran } = await visitPage()
  assert.deepEqual(ran, ['tame', 'plain'])
  assert.equal(web.asked.get('plain.js')?.['x-asked'], 'yes')
  assert.equal(await page.evaluate(`fetch('plain.js').then(answer => answer.headers.get('x-told'))`), 'yes')
  assert.deepEqual(await diaryOf(), ['install'])
})

test("a local page without its policy still calls this computer's other servers", async () => {
  const page = await visit(browser, web.at('strict'))
  const other = web.at('plain.js', 'other.localhost')
  assert.equal(
    await page.evaluate(`fetch('${other}', { mode: 'no-cors' }).then(({ type }) => type)`),
    'opaque',
  )
})

test('a stopped worker wakes for a message', async () => {
  const worker = await workerOf(browser, blocker)
  await worker.evaluate('globalThis.isOld = true')
  const host = await browser.findInExtension(`${blocker.id}/corvella-host.html`)
  const { targetInfo } = (await worker.command('Target.getTargetInfo', {})) as {
    targetInfo: { targetId: string }
  }
  await host.command('Target.closeTarget', { targetId: targetInfo.targetId })
  const { page } = await visitPage()
  await page.until(`document.documentElement.dataset.answer === 'awake'`)
  await workerOf(browser, blocker, '!globalThis.isOld')
})

test('every save reloads an unpacked extension once, and its folder is not written to', async () => {
  const file = join(edited.path, 'worker.js')
  for (const saves of [1, 2]) {
    writeFileSync(`${file}.tmp`, `${DIARY}; globalThis.saves = ${saves}`)
    renameSync(`${file}.tmp`, file)
    await workerOf(browser, edited, `globalThis.saves === ${saves}`)
    await becomes(() => diaryOf(edited), ['install', ...Array(saves).fill('update')])
  }
  assert.deepEqual(readdirSync(edited.path).sort(), ['manifest.json', 'worker.js'])
})

test('ended in the task manager it comes back, also twice in a row', async () => {
  for (const mark of ['first', 'second']) {
    await (await workerOf(browser, edited)).evaluate(`globalThis.${mark} = true`)
    const { key, pid } = await keepTrying('the process of its worker', async () =>
      (await invoke<SnapshotAnswer>(browser, 'taskman:snapshot')).rows.find(({ items }) =>
        items.some(item => item.kind === 'extension' && item.extensionId === edited.id),
      ),
    )
    assert.deepEqual(await invoke(browser, 'taskman:end', key), { ok: true, pid, tabs: [] })
    await workerOf(browser, edited, `!globalThis.${mark}`)
  }
})

test('turned off it does nothing in the next page, and turned on it finds its data', async () => {
  await askHost(browser, 'setEnabled', { id: blocker.id, on: false })
  const off = await visitPage()
  assert.deepEqual(off.ran, NAMES)
  assert.equal(await off.page.evaluate('document.documentElement.dataset.answer'), undefined)
  assert.deepEqual(await askHost(browser, 'setEnabled', { id: blocker.id, on: true }), { ok: true })
  const on = await visitPage()
  assert.deepEqual(on.ran, ['tame', 'plain'])
  await on.page.until(`document.documentElement.dataset.answer === 'awake'`)
  assert.deepEqual(await diaryOf(), ['install'])
})

test('a listener that hangs delays a page only up to a limit', async () => {
  await visit(browser, web.at('hang'))
  await askHost(browser, 'setEnabled', { id: hanging.id, on: false })
})

test('rules, alarms and menu items survive a restart, and the restored tab waits for them', async () => {
  await visitPage()
  await browser.close()
  browser = await startBrowser({ userDataPath, settings: { startupTabOption: 1 }, isReady: 'true' })
  await (await browser.findPage(`page?${visits}`)).until(
    `document.documentElement.dataset.answer === 'awake'`,
  )
  await findsAllKept()
  await becomes(diaryOf, ['install', 'startup'])
  assert.deepEqual((await visitPage()).ran, ['tame', 'plain'])
})

test('all goes on after the engine is killed', async () => {
  await browser.kill('engine')
  const window = await browser.findWindow('globalThis.corvellaWindow !== undefined')
  browser = { ...browser, ...window, close: browser.close }
  await becomes(async () => ((await diaryOf()) as string[]).at(-1), 'startup')
  await findsAllKept()
  const page = await browser.findPage(`page?${visits}`)
  await page.until(`document.documentElement.dataset.answer === 'awake'`)
  await page.until(`fetch('dynamic.js').then(() => false, () => true)`)
})

test("an extension's page that comes back with its tab is heard by a background page that is slow to load", async () => {
  await whenLoaded(browser, slow)
  const background = await browser.findInExtension(`${slow.id}/background.html`)
  await background.evaluate(`chrome.tabs.create({ url: 'page.html' })`)
  await showsTabs(browser, 'page', '[heard]')
  await browser.close()
  browser = await startBrowser({ userDataPath, settings: { startupTabOption: 1 }, isReady: 'true' })
  await (await browser.findInExtension(`${slow.id}/page.html`)).until(`document.title === 'heard'`)
})
