import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import sharp from 'sharp'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { AppAnswer, InstallPreview } from '../../messages/apps.ts'
import { openWeb, PRIVATE_TAB, readStored } from '../sites/support.ts'
import { startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { IS_APP_WINDOW, shown } from './support.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-app-sites-'))
process.on('exit', () => removeFolder(folder))

const draw = (color: string, side = 64) =>
  sharp({ create: { width: side, height: side, channels: 3, background: color } })
    .png()
    .toBuffer()

/** As servers have it; made by another program. */
async function drawIco(color: string): Promise<Buffer> {
  const [png, ico] = [join(folder, 'icon.png'), join(folder, 'icon.ico')]
  writeFileSync(png, await draw(color, 32))
  execFileSync('icotool', ['-c', '-o', ico, png])
  return readFileSync(ico)
}

const FILES: Record<string, Buffer> = {
  '/red.png': await draw('#ff0000'),
  '/blue.png': await draw('#0000ff'),
  '/favicon.ico': await drawIco('#ff00ff'),
  '/drawing.svg': Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg"><rect width="999" height="999" fill="#00ff00"/></svg>',
  ),
}
const TYPES: Record<string, string> = { png: 'image/png', ico: 'image/x-icon', svg: 'image/svg+xml' }

interface Site {
  manifest?: string | object
  policy?: string
  head?: string
  hasFavicon?: boolean
  expected: { name?: string; scope?: string; error?: string; color?: string }
}
const icon = (src: string, more: object = {}) => ({ icons: [{ src, sizes: '64x64', ...more }] })
const LOCKED = "connect-src 'none'; img-src 'none'"

const SITES: Record<string, Site> = {
  plain: { expected: { scope: '/app/' } },
  full: {
    manifest: { name: '<b>Full</b>', start_url: '/app/start', scope: '/', ...icon('/red.png') },
    expected: { name: '<b>Full</b>', scope: '', color: '#ff0000' },
  },
  locked: {
    manifest: { name: 'Locked', ...icon('/red.png') },
    policy: LOCKED,
    expected: { name: 'Locked', color: '#ff0000' },
  },
  large: { manifest: `{"name":"${'x'.repeat(300_000)}"}`, expected: { error: 'too big' } },
  broken: { manifest: '{"name": "Broken"', expected: { error: 'The manifest could not be read.' } },
  drawing: { manifest: icon('/drawing.svg'), expected: { color: '#00ff00' } },
  masked: {
    manifest: icon('/red.png', { purpose: 'maskable' }),
    head: '<link rel=icon href=/blue.png>',
    expected: { color: '#0000ff' },
  },
  classic: { hasFavicon: true, expected: { color: '#ff00ff' } },
  lockedclassic: { hasFavicon: true, policy: LOCKED, expected: { color: '#ff00ff' } },
  foreign: { head: '<link rel=icon href=//plain.localhost:PORT/red.png>', expected: { color: '#ff0000' } },
  silent: {
    manifest: icon('/never.png'),
    head: '<link rel=icon href=/blue.png>',
    expected: { color: '#0000ff' },
  },
}

const web = await openWeb(({ url = '', headers }, response) => {
  const { host = '' } = headers
  const { manifest, policy, head = '', hasFavicon } = SITES[host.split('.')[0]!] ?? {}
  if (url === '/never.png') return undefined
  const file = url === '/favicon.ico' && !hasFavicon ? undefined : FILES[url]
  const isText = url === '/manifest.json'
  if (file || isText || url === '/favicon.ico') {
    const type = isText ? 'application/json' : TYPES[url.slice(url.lastIndexOf('.') + 1)]!
    response.writeHead(file || isText ? 200 : 404, { 'Content-Type': type })
    response.end(file ?? (typeof manifest === 'string' ? manifest : JSON.stringify(manifest)))
    return undefined
  }
  if (policy) response.setHeader('Content-Security-Policy', policy)
  return (
    (manifest ? '<link rel=manifest href=/manifest.json>' : '') + head.replace('PORT', host.split(':')[1]!)
  )
})
const browser = await startBrowser()
after(async () => {
  await browser.close()
  web.close()
})

const selectedTab = () => browser.evaluate<string>(`document.querySelector('.tab-item.active').dataset.tab`)
const prepare = async () => invoke<AppAnswer<InstallPreview>>(browser, 'apps:prepare', await selectedTab())

/** Of the picture's middle. */
async function colorOf(address: string | null): Promise<string | undefined> {
  if (!address) return undefined
  const png = Buffer.from(address.replace('data:image/png;base64,', ''), 'base64')
  const { data, info } = await sharp(png).removeAlpha().raw().toBuffer({ resolveWithObject: true })
  const middle = (Math.floor(info.height / 2) * info.width + Math.floor(info.width / 2)) * info.channels
  return `#${data.subarray(middle, middle + 3).toString('hex')}`
}

test('every site makes an app, with the best name, scope and icon that it has', async () => {
  for (const [name, { expected }] of Object.entries(SITES)) {
    await visit(browser, `${web.origin(name)}/app/`)
    const app = await prepare()
    assert.ok(app.ok, name)
    const host = new URL(web.origin(name)).host
    assert.deepEqual(
      { name: app.name, scope: app.scopeLabel, error: app.manifestError, color: await colorOf(app.icon) },
      {
        name: expected.name ?? `${name}/app/`,
        scope: host + (expected.scope ?? '/app/'),
        error: expected.error ?? null,
        color: expected.color,
      },
    )
  }
})

test('a private tab and a page of the browser make no app', async () => {
  await openTab(browser, `${web.origin('full')}/app/private`, PRIVATE_TAB)
  await browser.findPage('/app/private')
  assert.deepEqual(await prepare(), { ok: false, error: 'Apps cannot be installed from a private tab.' })
  assert.equal(await shown(browser, '#corv-app-btn'), undefined)
  await openTab(browser, 'zuli://settings')
  await browser.findPage('/pages/settings/index.html')
  await becomes(prepare, {
    ok: false,
    error: 'Only web pages (http or https) can be installed as apps.',
  })
})

test('the address pill installs a site, which opens signed in, and then opens it', async () => {
  const page = await visit(browser, `${web.origin('full')}/app/`)
  await page.evaluate(`document.cookie = 'session=ada; path=/'`)
  await browser.until(
    `document.querySelector('#corv-app-btn').title === 'Install ${new URL(web.origin('full')).host} as an app'`,
  )
  await browser.click('#corv-app-btn')
  await browser.until(`document.activeElement?.id === 'corv-app-name'`)
  assert.equal(await browser.evaluate(`document.activeElement.value`), '<b>Full</b>')
  browser.press('Return')

  const window = await browser.findWindow(IS_APP_WINDOW)
  await becomes(() => shown(window, '.as-name'), '<b>Full</b>')
  assert.match(await window.evaluate(`document.querySelector('img.as-icon').src`), /^data:image\/png/)
  const [app] = readStored(browser, 'installedApps.json').apps
  assert.deepEqual(readdirSync(join(browser.userDataPath, 'appIcons')), [`${app.id}.png`])
  const appPage = await window.findPage('/app/start')
  await appPage.until(`document.cookie === 'session=ada'`)

  await browser.until(`document.querySelector('#corv-app-btn').title === 'Open in <b>Full</b>'`)
})

test('an installed app opens from the command line and the new tab page, until it is uninstalled', async () => {
  const [{ id }] = readStored(browser, 'installedApps.json').apps
  await browser.launchAgain('--app-id=ffffffffffffffff')
  await browser.launchAgain(`--app-id=${id}`)
  await becomes(browser.countWindows, 3)

  await browser.evaluate(`document.getElementById('add-tab-button').click()`)
  const tiles = `[...document.querySelectorAll('#ntp-apps .ntp-tile')].filter(tile => tile.checkVisibility()).map(tile => tile.title)`
  await becomes(
    () => browser.evaluate(tiles),
    [`<b>Full</b> - ${new URL(web.origin('full')).host}`, 'Manage apps'],
  )
  await browser.launchAgain()
  await browser.until('document.hasFocus()')
  await browser.click('#ntp-apps .ntp-tile:last-child')
  await browser.click('#corv-apps [title="Uninstall"]')
  await browser.until(`document.activeElement?.dataset.key === 'confirm'`)
  // The list is drawn anew when a window of the app closes.
  await browser.evaluate(`document.activeElement.title = 'drawn before'`)
  const window = await browser.findWindow(IS_APP_WINDOW)
  await window.evaluate(`corvellaWindow.endpoint.send('close')`)
  await browser.until(`!document.querySelector('#corv-apps [title="drawn before"]')`)
  browser.press('Return')

  await becomes(browser.countWindows, 1)
  await browser.until(`document.querySelector('#corv-apps').textContent.includes('No apps yet.')`)
  assert.deepEqual(readStored(browser, 'installedApps.json').apps, [])
  assert.deepEqual(readdirSync(join(browser.userDataPath, 'appIcons')), [])
  browser.press('Escape')
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
  const page = await visit(browser, `${web.origin('full')}/app/`)
  assert.equal(await page.evaluate('document.cookie'), 'session=ada')
})
