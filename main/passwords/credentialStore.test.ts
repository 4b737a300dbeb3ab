import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openSecrets } from '../../platform/services/secrets.ts'
import { openCredentialStore } from './credentialStore.ts'

function newStore() {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-store-'))
  const file = join(folder, 'passwordStore')
  const secrets = openSecrets(folder, () => Promise.reject(new Error('no keyring')))
  return { file, secrets, store: openCredentialStore(file, secrets) }
}

const login = (username: string, password = 'old') => ({ domain: 'example.com', username, password })

test('an empty file is a list without logins', async () => {
  const { file, store } = newStore()
  writeFileSync(file, '')
  await store.add([login('ada')])
  assert.deepEqual(await store.list(), [login('ada')])
})

test('changes that come together are all kept, and a login takes the place of its older self', async () => {
  const { store } = newStore()
  await Promise.all([
    store.add([login('ada'), login('Ada'), login('bo')]),
    store.add([login('cy')]),
    store.add([login('ada', 'new'), login('ada', 'twice in an import')]),
    store.remove(login('bo')),
  ])
  assert.deepEqual(await store.list(), [
    login('Ada'),
    login('cy'),
    login('ada', 'new'),
    login('ada', 'twice in an import'),
  ])
})

test('of the logins that an import has brought for one name, only the chosen one is deleted', async () => {
  const { store } = newStore()
  await store.add([login('ada', 'new'), login('ada'), login('bo')])
  await store.remove(login('ada'))
  assert.deepEqual(await store.list(), [login('ada', 'new'), login('bo')])
  await store.remove(login('ada'))
  assert.deepEqual(await store.list(), [login('ada', 'new'), login('bo')])
})

test('a file that cannot be read is neither written over nor quoted', async t => {
  const warn = t.mock.method(console, 'warn', () => {})
  const { file, secrets, store } = newStore()
  for (const content of [
    'damaged',
    await secrets.encrypt('{"password": secret}'),
    await secrets.encrypt('{}'),
  ]) {
    writeFileSync(file, content)
    await assert.rejects(store.add([login('ada')]), /cannot be opened/)
    assert.equal(readFileSync(file, 'utf8'), content)
  }
  assert.doesNotMatch(warn.mock.calls.map(call => call.arguments).join(), /: secret/)
})
