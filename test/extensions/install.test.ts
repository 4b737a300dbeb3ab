import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { parseCrx } from '../../main/extensions/install/crx.ts'
import { STORE_URL } from '../../messages/extensions.ts'
import { idFromKey } from '../../platform/extensions/ids.ts'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { typeAddress, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { crx2, crx3, newPublisher, packWithChromium, type ZipEntry, zip } from './packages.ts'
import { AUTOCONSENT } from './realExtensions.ts'
import { type Fault, openStore, type Store } from './store.ts'
import { askHost, summaryOf, workerOf } from './support.ts'
import { openWeb, type Web } from './web.ts'

const userDataPath = mkdtempSync(join(tmpdir(), 'corvella-browser-'))
const publisher = newPublisher()
const other = newPublisher('ec')
const id = idFromKey(publisher.publicKey)
const own = { id, path: '' }

const DIARY = `chrome.runtime.onInstalled.addListener(async ({ reason, previousVersion }) => {
  const { diary = [] } = await chrome.storage.local.get('diary')
  await chrome.storage.local.set({ diary: [...diary, [reason, previousVersion].filter(Boolean).join(' ')] })
})`

const manifestOf = (more: object = {}) => ({
  manifest_version: 3,
  name: '<b>Diary</b>',
  version: '1.0',
  background: { service_worker: 'worker.js' },
  permissions: ['storage', 'tabs'],
  ...more,
})

function archive(more: object = {}, ...entries: ZipEntry[]): Buffer {
  const manifest = { name: 'manifest.json', content: JSON.stringify(manifestOf(more)) }
  return zip([manifest, { name: 'worker.js', content: DIARY }, ...entries])
}
const packed = (more: object = {}, ...entries: ZipEntry[]) => crx3(archive(more, ...entries), [publisher])

let web: Web
let store: Store
let browser: Browser

const QUESTION = `document.querySelector('#ext-confirm')`
const installedFolders = () =>
  existsSync(join(userDataPath, 'Extensions')) ? readdirSync(join(userDataPath, 'Extensions')) : []

interface Outcome {
  ok: boolean
  error?: string
  canceled?: boolean
  busy?: boolean
}

/** Starts an install as the manager does. */
const install = (input: string) => askHost<Outcome>(browser, 'install', input)

/** Answers the question that is shown, or the next one. */
async function answer(button: 'Cancel' | 'Add extension'): Promise<void> {
  await browser.until(`${QUESTION}?.contains(document.activeElement) && document.hasFocus()`)
  // A click that comes too soon after the last one does not count.
  await sleep(600)
  await browser.click(`#ext-confirm ${button === 'Cancel' ? '.button:not(.primary)' : '.primary'}`)
}

/** The text of our button in a store page, which lies in a closed tree. */
async function labelOf(page: TabPage): Promise<string | undefined> {
  interface Node {
    nodeValue: string
    attributes?: string[]
    children?: Node[]
    shadowRoots?: Node[]
  }
  const { root } = (await page.command('DOM.getDocument', { depth: -1, pierce: true })) as { root: Node }
  const find = (node: Node, isOurs: boolean): string | undefined => {
    if (isOurs && node.nodeValue && !node.nodeValue.includes('{')) return node.nodeValue
    const inside = isOurs || node.attributes?.includes('corvella-ext-add') === true
    for (const child of [...(node.shadowRoots ?? []), ...(node.children ?? [])]) {
      const found = find(child, inside)
      if (found) return found
    }
    return undefined
  }
  return find(root, false)
}

before(async () => {
  web = await openWeb({ consent: '' })
  store = await openStore()
  browser = await startBrowser({ userDataPath, environment: store.environment })
})

after(async () => {
  await browser.close()
  store.close()
  web.close()
})

test('the button in a store page installs the extension of that page, after a clear question', async () => {
  const crx = packWithChromium(AUTOCONSENT)
  const { id } = parseCrx(crx)
  let send = () => {}
  store.packages.set(id, response => {
    send = () => void response.end(crx)
  })
  await typeAddress(browser, `${STORE_URL}/detail/autoconsent/${id}`)
  const page = await browser.findPage(id)
  await becomes(() => labelOf(page), 'Add to Corvella')
  await becomes(() => page.evaluate('[window.found, location.origin]'), [[], STORE_URL])

  const inNewFrame = `document.body.appendChild(document.createElement('iframe')).contentWindow.chrome`
  assert.equal(await page.evaluate(`typeof ${inNewFrame}?.webstorePrivate`), 'undefined')

  // A click that the page has made up, on the button or on all that can be reached of it.
  await page.evaluate(`document.querySelector('#corvella-ext-add').click()`)
  await page.click('#corvella-ext-add')
  await becomes(() => labelOf(page), 'Downloading...')
  await becomes(() => store.asked, [id])
  send()
  await browser.until(`${QUESTION}?.contains(document.activeElement)`)
  assert.equal(await labelOf(page), 'Waiting for you to confirm...')
  assert.equal(await browser.evaluate('document.activeElement.textContent'), 'Cancel')
  const question = await browser.evaluate<string>(`${QUESTION}.innerText`)
  for (const part of ['Add "', 'Version ', 'From the Chrome Web Store', 'all your data on all websites'])
    assert.ok(question.includes(part), part)
  await answer('Add extension')
  await becomes(() => labelOf(page), 'Added to Corvella')
  await becomes(() => labelOf(page), 'Reinstall in Corvella')
  await page.evaluate(`history.pushState(0, '', '/search/any')`)
  await becomes(() => labelOf(page), undefined)
  await page.evaluate(`history.pushState(0, '', '/detail/other/${own.id}')`)
  await becomes(() => labelOf(page), 'Add to Corvella')
  await askHost(browser, 'remove', id)
  assert.deepEqual(installedFolders(), [])
})

test('a no, Escape and a press beside the question leave nothing behind', async () => {
  const unknown = Array.from({ length: 300 }, (_, number) => `unknown${number}`)
  store.packages.set(id, crx2(archive({ permissions: ['tabs', ...unknown] }), publisher))
  const isWarningInSight = `(() => {
    const { top, bottom } = ${QUESTION}.querySelector('li').getBoundingClientRect()
    return top > 0 && bottom < innerHeight
  })()`
  const ways = [
    () => answer('Cancel'),
    () => browser.press('Escape'),
    () => browser.click('#extensions-button'),
  ]
  for (const refuse of ways) {
    const asked = install(id)
    await browser.until(`${QUESTION}?.contains(document.activeElement) && document.hasFocus()`)
    assert.equal(await browser.evaluate(isWarningInSight), true)
    await refuse()
    assert.deepEqual(await asked, { ok: false, canceled: true, error: 'Installation canceled.' })
  }
  assert.deepEqual(installedFolders(), [])
})

test('questions come one after the other, and only one for the same extension', async () => {
  const otherId = idFromKey(other.publicKey)
  store.packages.set(id, packed()).set(otherId, crx3(archive({ name: 'Second' }), [publisher, other], other))
  const first = install(id)
  await browser.until(`${QUESTION} !== null`)
  const second = install(otherId)
  assert.equal((await install(`${STORE_URL}/detail/${id}`)).busy, true)
  await answer('Add extension')
  assert.equal((await first).ok, true)
  await browser.until(`${QUESTION}.textContent.includes('Second')`)
  await answer('Cancel')
  assert.equal((await second).canceled, true)
})

test('an update that runs replaces the old version, and one that does not leaves it as it was', async () => {
  const before = await summaryOf(browser, own)
  const diary = async () =>
    (await workerOf(browser, own)).evaluate('chrome.storage.local.get().then(all => all.diary)')
  await becomes(diary, ['install'])
  async function update(version: string): Promise<Outcome> {
    store.packages.set(id, packed({ version }))
    const updating = install(id)
    await answer('Add extension')
    return updating
  }
  assert.match((await update('one')).error!, /version/)
  assert.equal((await summaryOf(browser, own)).version, '1.0')
  // The old one is loaded anew, and hears of it as at every reload.
  await becomes(diary, ['install', 'update 1.0'])
  assert.equal((await update('2.0')).ok, true)
  await becomes(diary, ['install', 'update 1.0', 'update 1.0'])
  const { version, installedAt, name } = await summaryOf(browser, own)
  assert.deepEqual([version, installedAt, name], ['2.0', before.installedAt, '<b>Diary</b>'])
  assert.deepEqual(installedFolders(), [id])
})

test('each package and each answer that is not as it should be has its sentence', async () => {
  const sound = packed()
  const unsafe = (name: string) => packed({}, { name, content: 'escaped' })
  const status = (code: number) => (response: ServerResponse) => void response.writeHead(code).end()
  const cases: [what: Buffer | Fault, message: string | RegExp][] = [
    [Buffer.concat([sound.subarray(0, -1), Buffer.from('x')]), /signature/],
    [crx3(archive(), [other]), 'The downloaded package does not match the requested extension.'],
    [sound.subarray(0, 200), 'Truncated CRX file'],
    [archive(), 'Not a CRX file'],
    [unsafe('../../../escaped'), /unsafe file path: \.\.\/\.\.\/\.\.\/escaped/],
    [unsafe('/tmp/escaped'), /unsafe file path: \/tmp\/escaped/],
    [
      packed({}, { name: 'a', content: 'a', declaredSize: 2 ** 30 }),
      'The extension is too large to install.',
    ],
    [packed({}, { name: 'a', content: 'a'.repeat(1000), declaredSize: 10 }), /too many bytes/],
    [packed({ theme: {}, background: undefined }), /^Chrome apps and themes are not supported/],
    [status(404), /no longer offers a download/],
    [status(204), /no longer offers a download/],
    [status(500), 'The Chrome Web Store download failed (HTTP 500).'],
    [status(200), /sent an empty file/],
    [
      response => void response.writeHead(302, { Location: web.at('foreign', 'other.localhost') }).end(),
      'The download was redirected to an unexpected site (other.localhost).',
    ],
    [response => void response.writeHead(200, { 'Content-Length': 2 ** 30 }).write('a'), /too large/],
    [
      response =>
        void response.writeHead(200, { 'Content-Length': 1e6 }).write('a', () => response.destroy()),
      'The download from the Chrome Web Store was interrupted. Try again.',
    ],
    [response => response.destroy(), /^Could not reach the Chrome Web Store/],
  ]
  for (const [what, message] of cases) {
    store.packages.set(id, what)
    const installing = install(id)
    if (String(message).includes('unsafe')) await answer('Add extension')
    const { ok, error = '' } = await installing
    assert.equal(ok, false)
    if (typeof message === 'string') assert.equal(error, message)
    else assert.match(error, message)
  }
  const { loaded, version } = await summaryOf(browser, own)
  assert.deepEqual([loaded, version, installedFolders()], [true, '2.0', [id]])
  assert.equal(existsSync('/tmp/escaped') || existsSync(join(userDataPath, '../escaped')), false)
  assert.equal(web.asked.has('foreign'), false)
})

test('a failure in a store page is told in the manager, and a page elsewhere gets no button', async () => {
  store.packages.delete(id)
  await typeAddress(browser, `${STORE_URL}/detail/${id}`)
  const page = await browser.findPage(`/detail/${id}`)
  await becomes(() => labelOf(page), 'Reinstall in Corvella')
  await page.click('#corvella-ext-add')
  await browser.until(
    `document.querySelector('#ext-manager .is-error')?.textContent.includes('no longer offers')`,
  )
  browser.press('Escape')
  const lookalike = await visit(browser, web.at(`detail/${id}`, 'chromewebstore.google.com.localhost'))
  assert.equal(await labelOf(lookalike), undefined)
})

test('removed and added again after a restart, it finds its settings', async () => {
  await askHost(browser, 'remove', id)
  assert.deepEqual(installedFolders(), [])
  await browser.close()
  browser = await startBrowser({ userDataPath, environment: store.environment })
  store.packages.set(id, packed())
  const installing = install(id)
  await answer('Add extension')
  assert.equal((await installing).ok, true)
  const worker = await workerOf(browser, own)
  await becomes(
    () => worker.evaluate('chrome.storage.local.get().then(all => all.diary)'),
    ['install', 'update 1.0', 'update 1.0', 'install'],
  )
  assert.equal(
    JSON.parse(readFileSync(join(userDataPath, 'Extensions', id, 'manifest.json'), 'utf8')).key,
    publisher.publicKey.toString('base64'),
  )
})
