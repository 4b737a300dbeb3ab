import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { DEFAULT_SYNC_SERVER } from '../../messages/sync.ts'
import {
  type Computer,
  change,
  computer,
  EMAIL,
  NEW_PASSPHRASE,
  PASSPHRASE,
  server,
  settle,
  signIn,
} from '../../test/support/syncComputer.ts'
import { defaultServerUrl } from './serverUrl.ts'

const OWN_SERVER = 'https://own.example'

test('the same address on two servers has two sync keys, and both stay good', async () => {
  const [one, other] = [computer('one'), computer('other')]
  await signIn(one)
  const accounts = { '': server.accounts, [OWN_SERVER]: new Map() }
  server.accounts = accounts[OWN_SERVER]
  await signIn(other)
  assert.equal((await change(other, true)).ok, true)
  for (const [url, passphrase] of [
    [OWN_SERVER, NEW_PASSPHRASE],
    ['', PASSPHRASE],
  ] as const) {
    await one.engine.request('sync:signOut', undefined)
    server.accounts = accounts[url]
    await one.engine.request('sync:setServerUrl', { url })
    assert.equal((await signIn(one, passphrase)).ok, true)
  }
})

test('a profile whose sign-in has expired can go on at another server', async () => {
  const [one, other] = [computer('one'), computer('other')]
  one.bookmarks.set('a', 1)
  await signIn(one)
  await settle(one)
  server.accounts.get(EMAIL)!.devices.clear()
  await one.engine.request('sync:devices', undefined)

  server.accounts = new Map()
  for (const key of ['b', 'c']) other.bookmarks.set(key, 1)
  await signIn(other)
  await settle(other)
  // Not every server tells when an account was made.
  server.accounts.get(EMAIL)!.createdAt = ''
  await one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
  await signIn(one)
  await settle(one, other)
  for (const { bookmarks } of [one, other]) assert.deepEqual([...bookmarks.keys()].sort(), ['a', 'b', 'c'])
})

/** Both ways leave the profile where it is signed out, and can sign in at the other server. */
const moves: Record<string, (one: Computer) => Promise<unknown>> = {
  async 'in the panel'(one) {
    server.accounts.get(EMAIL)!.devices.clear()
    await one.engine.request('sync:devices', undefined)
    return one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
  },
  'by the environment': async one => one.restart({ defaultServerUrl: OWN_SERVER }),
}

for (const [way, move] of Object.entries(moves)) {
  test(`nothing is lost when the account moves, ${way}, to a server that began with an older copy`, async () => {
    const [one, other] = [computer('one'), computer('other')]
    const keys = Array.from({ length: 20 }, (_, index) => `a${index}`)
    for (const key of keys) one.bookmarks.set(key, 1)
    await signIn(one)
    await settle(one)
    const copy = server.backUp()
    one.bookmarks.set('since the copy', 1)
    await settle(one)

    await move(one)
    server.accounts = copy
    await signIn(other)
    for (const version of [2, 3]) {
      for (const key of keys) other.bookmarks.set(key, version)
      await settle(other)
    }
    await signIn(one)
    await settle(one, other)
    for (const { bookmarks } of [one, other]) {
      assert.deepEqual([...bookmarks.keys()].sort(), [...keys, 'since the copy'].sort())
    }
  })
}

test('a sign-in waits for its own server while the environment names another one', async () => {
  const one = computer('one')
  await signIn(one)
  await settle(one)
  const [token] = server.accounts.get(EMAIL)!.devices.keys()
  // Earlier versions did not write down whose it is.
  const file = join(one.folder, 'state.json')
  const { accountServer: _, ...earlier } = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify(earlier))
  one.restart()
  await settle(one)

  const elsewhere = { defaultServerUrl: OWN_SERVER }
  const phase = async () => {
    const { state, reason } = await one.engine.status()
    return [state, reason]
  }
  one.restart(elsewhere)
  assert.deepEqual(await phase(), ['signed-out', null])
  one.restart()
  await settle(one)

  // The program ends before it has written the new sign-in.
  async function writeFile(path: string, content: string | Buffer): Promise<void> {
    if (path.endsWith('secret.bin')) throw new Error('No space left')
    writeFileSync(path, content)
  }
  one.restart({ ...elsewhere, writeFile })
  assert.equal((await signIn(one)).ok, false)
  one.restart(elsewhere)
  assert.deepEqual(await phase(), ['signed-out', null])
  await signIn(one)
  await settle(one)
  const isMisled = server.requests.some(
    ({ url, headers }) => url.origin === OWN_SERVER && headers.get('authorization')?.endsWith(token!),
  )
  assert.ok(!isMisled)
})

test('a sign-in, or the end of it, is told only where it was made, and there at once', async () => {
  const one = computer('one')
  await signIn(one)
  one.restart({ defaultServerUrl: OWN_SERVER })
  const goTo = async (url: string) => (await one.engine.request('sync:setServerUrl', { url })).status
  assert.notEqual((await goTo('https://sync.example')).state, 'signed-out')
  await settle(one)

  server.accounts.get(EMAIL)!.devices.clear()
  await one.engine.request('sync:devices', undefined)
  assert.equal((await goTo(OWN_SERVER)).reason, null)
  assert.equal((await goTo('https://sync.example')).reason, 'expired')
})

test('a late answer about an earlier sign-in leaves the next one alone', async () => {
  const one = computer('one')
  await signIn(one)
  await settle(one)
  let release = () => {}
  const released = new Promise<void>(resolve => {
    release = resolve
  })
  server.intervene = async (_, answer) => {
    server.intervene = undefined
    await released
    return answer()
  }
  const listed = one.engine.request('sync:devices', undefined)
  await one.engine.request('sync:signOut', undefined)
  await signIn(one)
  release()
  assert.equal((await listed).ok, true)
  await settle(one)
})

test('a token goes to no other server than the one that has given it', async () => {
  const one = computer('one')
  await one.engine.request('sync:setServerUrl', { url: `${OWN_SERVER}:443/` })
  await signIn(one)
  await settle(one)
  for (const state of ['', '{"serverUrl":"http://own.example"}']) {
    writeFileSync(join(one.folder, 'state.json'), state)
    one.restart()
    const before = server.requests.length
    assert.equal((await one.engine.status()).state, 'signed-out')
    assert.equal(server.requests.length, before)
    await one.engine.request('sync:setServerUrl', { url: OWN_SERVER })
    await signIn(one)
    await settle(one)
  }
  for (const url of [
    'http://own.example',
    `${OWN_SERVER}/path`,
    `${OWN_SERVER}?a`,
    'https://ada@own.example',
    'own',
    'http://[::1]',
  ]) {
    assert.equal(
      (await computer(url.replaceAll('/', '')).engine.request('sync:setServerUrl', { url })).ok,
      false,
      url,
    )
    process.env.CORVELLA_SYNC_URL = url
    assert.equal(defaultServerUrl(), DEFAULT_SYNC_SERVER, url)
  }
})
