import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { openSecrets } from './secrets.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-secrets-'))
after(() => rmSync(folder, { recursive: true }))

const noKeyring = async () => {
  throw new Error('No keyring')
}

function createKeyring() {
  let stored: string | null = null
  return async () => ({
    getPassword: async () => stored,
    setPassword: async (password: string) => {
      stored = password
    },
  })
}

test('texts stay readable after a restart, and when a keyring appears later', async () => {
  const before = openSecrets(folder, noKeyring)
  assert.equal(await before.backend(), 'basic_text')
  const old = await before.encrypt('Grüße')
  assert.equal(await openSecrets(folder, noKeyring).decrypt(old), 'Grüße')
  if (process.platform !== 'win32') assert.equal(statSync(join(folder, 'secrets.key')).mode & 0o777, 0o600)

  const keyring = createKeyring()
  const later = openSecrets(folder, keyring)
  assert.equal(await later.backend(), 'keyring')
  assert.equal(await later.decrypt(old), 'Grüße')

  const recent = await later.encrypt('')
  assert.equal(await openSecrets(folder, keyring).decrypt(recent), '')
  await assert.rejects(before.decrypt(recent), 'the key file alone must not open texts of the keyring')
})

test('a damaged text fails instead of giving another one', async () => {
  const secrets = openSecrets(folder, noKeyring)
  const bytes = Buffer.from(await secrets.encrypt('secret'), 'base64')
  bytes[bytes.length - 1]! ^= 1
  for (const damaged of [
    '',
    'nonsense',
    bytes.toString('base64'),
    bytes.subarray(0, 20).toString('base64'),
  ]) {
    await assert.rejects(secrets.decrypt(damaged), /cannot be read/)
  }
})
