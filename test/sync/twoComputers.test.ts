import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Place } from '../../messages/places/places.ts'
import type { Browser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { choose } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { MAILBOX_PASSWORD, startSyncServer } from '../support/syncServer.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import {
  closePanel,
  createPassphrase,
  EMAIL,
  fill,
  isSynced,
  newProfile,
  openPanel,
  PASSPHRASE,
  panelSays,
  press,
  removeProfile,
  signIn,
  startComputer,
  syncNow,
  unlock,
} from './computers.ts'

const SECOND_PASSPHRASE = 'another four words entirely'
const THIRD_PASSPHRASE = 'and yet four more'

const folders = [newProfile(), newProfile()] as const
const output: string[] = []
let server: Awaited<ReturnType<typeof startSyncServer>>
let site: Site
let left: Browser
let right: Browser

before(async () => {
  // The browsers print through this process.
  const write = process.stderr.write.bind(process.stderr) as (...args: unknown[]) => boolean
  process.stderr.write = (text: unknown, ...rest: unknown[]) => {
    output.push(String(text))
    return write(text, ...rest)
  }
  server = await startSyncServer()
  site = await openSite({ greentea: 'Green tea.', blacktea: 'Black tea.', hushhush: 'Private.' })
  left = await startComputer('left', folders[0], server.address)
})

after(async () => {
  await left?.close()
  await right?.close()
  site?.close()
  server?.close()
  folders.forEach(removeProfile)
})

const bookmarksOf = async (browser: Browser) => {
  const places = await invoke<Place[]>(browser, 'placesRequest', { action: 'getAllPlaces' })
  return places
    .filter(place => place.isBookmarked)
    .map(({ url, title, tags }) => ({ url, title, tags }))
    .sort((a, b) => a.url.localeCompare(b.url))
}

const setSetting = (browser: Browser, key: string, value: unknown) =>
  invoke(browser, 'settingChanged', { key, value })

const setBookmark = (browser: Browser, url: string, bookmark: { title: string; tags: string[] }) =>
  invoke(browser, 'placesRequest', {
    action: 'updatePlace',
    pageData: { url, isBookmarked: true, ...bookmark },
  })

const COLOUR = `document.documentElement.style.getPropertyValue('--corv-profile')`
const TILES = `[...document.querySelectorAll('.ntp-tile-label')].map(label => label.textContent).join()`
const CHIPS = `[...document.querySelectorAll('#corv-bookmarks-bar .bookmark')].map(chip => chip.textContent.slice(1)).join()`

test('with its passphrase a second computer gets what the first one has, and shows it at once', async () => {
  await visit(left, `${site.address}/greentea`)
  left.press('ctrl+d')
  await left.until(`document.activeElement?.className === 'tag-input'`)
  left.type('hot,bar')
  left.press('Return')
  await left.until(`document.querySelectorAll('.tag.selected').length === 2`)
  left.press('Escape')
  await setSetting(left, 'darkMode', 1)
  await setSetting(left, 'ntpShortcuts', [{ name: 'Tea house', url: 'https://tea.example/', icon: null }])
  await invoke(left, 'profiles:update', { id: 'default', name: 'Ada', color: '#c2410c' })

  await signIn(left)
  await createPassphrase(left)
  await isSynced(left)

  right = await startComputer('right', folders[1], server.address)
  await right.click('#menu-button')
  await choose(right, 'View')
  await choose(right, 'Show bookmarks bar')
  await signIn(right)
  await unlock(right, 'not the passphrase')
  await panelSays(right, 'That passphrase is not right.')
  await unlock(right)
  await isSynced(right)
  await right.until(`document.body.classList.contains('dark-mode') && ${COLOUR} === '#c2410c'`)
  await right.until(`${TILES}.includes('Tea house') && ${CHIPS} === 'greentea'`)
  await becomes(() => bookmarksOf(right), await bookmarksOf(left))
})

test('changes and deletions cross by themselves, and then nothing more is sent', async () => {
  const changed = Date.now()
  await invoke(left, 'placesRequest', {
    action: 'deleteHistory',
    pageData: { url: `${site.address}/greentea` },
  })
  await setSetting(left, 'darkMode', -1)
  await isSynced(left, changed)
  // Any change of its own has a computer look what is new.
  await setSetting(right, 'ntpShortcuts', [{ name: 'Coffee', url: 'https://coffee.example/', icon: null }])
  await right.until(`!document.body.classList.contains('dark-mode') && ${CHIPS} === ''`)

  for (const browser of [left, right, left, right]) assert.deepEqual((await syncNow(browser)).ok, true)
  await left.until(`${TILES}.includes('Coffee')`)
  const before = server.requests.length
  for (const browser of [left, right]) await syncNow(browser)
  assert.deepEqual(
    server.requests.slice(before).filter(({ method }) => method !== 'GET'),
    [],
  )
})

test('the tabs of the other computer open with a click, and a private one is not among them', async () => {
  await closePanel(left)
  await visit(left, `${site.address}/blacktea`)
  await openTab(left, `${site.address}/hushhush`, 'ctrl+shift+p')
  await left.findPage('/hushhush')
  await syncNow(left)
  await syncNow(right)
  await openPanel(right)
  await panelSays(right, 'blacktea')
  assert.doesNotMatch(await right.evaluate(`document.getElementById('sync-panel').innerText`), /hushhush/)
  await right.click(`.sync-tab[title$="/blacktea"]`)
  await right.findPage('/blacktea')
})

/** What the reader without a browser makes of the account's bookmarks, and of new ones. */
function readBookmarks(seal: object[] = []): { opened: { k: string; v: unknown }[]; sealed: object[] } {
  const { keys, collections } = server.accounts.get(EMAIL)!
  const rows = [...collections.bookmarks!.rows.values()]
  const asked = { email: EMAIL, passphrase: PASSPHRASE, keys, collection: 'bookmarks', rows, seal }
  const options = { input: JSON.stringify(asked), encoding: 'utf8' } as const
  return JSON.parse(execFileSync('python3', ['test/support/readSync.py'], options))
}

test('another program needs only the passphrase to read the bookmarks, and to add one', async () => {
  await setBookmark(left, `${site.address}/blacktea`, { title: 'Čaj', tags: ['bar'] })
  await syncNow(left)
  const url = `${site.address}/blacktea`
  const { opened, sealed } = readBookmarks([
    { k: 'https://reader.example/', v: { title: 'From afar', tags: ['bar'] }, d: false, m: Date.now() },
  ])
  assert.deepEqual(opened.find(({ k }) => k === url)?.v, { title: 'Čaj', tags: ['bar'] })

  const { devices } = server.accounts.get(EMAIL)!
  const answer = await fetch(`${server.address}/api/v1/collections/bookmarks/items`, {
    method: 'POST',
    headers: {
      accept: 'application/json',
      'content-type': 'application/json',
      authorization: `Bearer ${[...devices.keys()][0]}`,
    },
    body: JSON.stringify({ items: sealed.map(item => ({ ...item, deleted: false, client_modified: 0 })) }),
  })
  assert.equal(answer.status, 200)
  await syncNow(right)
  await right.until(`${CHIPS}.includes('From afar') && ${CHIPS}.includes('Čaj')`)
})

async function changePassphrase(from: string, to: string, isLeaked: boolean): Promise<void> {
  await openPanel(left)
  if (!(await left.evaluate(`document.getElementById('sync-change-form').checkVisibility()`))) {
    await press(left, '#sync-sec-change-pass summary')
  }
  await fill(left, 'sync-change-current', from)
  await fill(left, 'sync-change-new', to)
  await fill(left, 'sync-change-repeat', to)
  if (isLeaked) await press(left, '#sync-change-rotate')
  await press(left, '#sync-change-submit')
}

test('the other computer asks for a new passphrase only after a new encryption, and loses nothing', async () => {
  // It has not heard of the reader's bookmark yet.
  await syncNow(left)
  const bookmarks = await bookmarksOf(left)
  await changePassphrase(PASSPHRASE, SECOND_PASSPHRASE, false)
  await panelSays(left, 'Your other PCs keep syncing.')
  assert.equal((await syncNow(right)).ok, true)

  await changePassphrase(SECOND_PASSPHRASE, THIRD_PASSPHRASE, true)
  await panelSays(left, 'Your other PCs will ask for the new passphrase once.')
  assert.equal((await syncNow(right)).ok, false)
  await right.until(`document.getElementById('corv-profile-button').dataset.syncAlert === '1'`)
  await openPanel(right)
  await unlock(right, THIRD_PASSPHRASE)
  await isSynced(right, Date.now())
  for (const browser of [left, right]) {
    assert.equal((await syncNow(browser)).ok, true)
    assert.deepEqual(await bookmarksOf(browser), bookmarks)
  }
})

test('a computer whose history is damaged gets it back, and takes it from no other', async () => {
  const bookmarks = await bookmarksOf(left)
  await right.close()
  const [database, ...leftovers] = ['', '-wal', '-shm'].map(end =>
    join(folders[1], `browsingData2.sqlite${end}`),
  )
  writeFileSync(database!, 'This is no database.')
  for (const file of leftovers) rmSync(file, { force: true })
  right = await startComputer('right', folders[1], server.address)
  for (const browser of [right, left]) {
    assert.equal((await syncNow(browser)).ok, true)
    assert.deepEqual(await bookmarksOf(browser), bookmarks)
  }
})

test('neither the server, nor a file of sync, nor the log holds anything in the clear', () => {
  const received = server.requests.map(({ url, body }) => `${url}${body}`)
  const files = folders.flatMap(folder =>
    readdirSync(join(folder, 'sync')).map(name => readFileSync(join(folder, 'sync', name), 'latin1')),
  )
  const secrets = [
    'greentea',
    'blacktea',
    'Tea house',
    'tea.example',
    PASSPHRASE,
    SECOND_PASSPHRASE,
    THIRD_PASSPHRASE,
  ]
  const tokens = [...server.accounts.get(EMAIL)!.devices.keys()]
  assert.ok(files.length > 8 && tokens.length === 2)
  for (const secret of secrets) assert.ok(!received.some(text => text.includes(secret)), secret)
  for (const secret of [...secrets, ...tokens, MAILBOX_PASSWORD]) {
    assert.ok(![...files, ...output].some(text => text.includes(secret)), secret)
  }
})
