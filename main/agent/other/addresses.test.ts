import assert from 'node:assert/strict'
import { test } from 'node:test'
import { privateRefusal } from './addresses.ts'

test('Private mode allows this computer and private networks only', () => {
  const allowed =
    'localhost a.localhost Box.LOCAL 127.1 10.0.0.1 192.168.1.10 172.31.0.1 169.254.1.1 100.100.1.1 [::1] [fd00::1] [fe80::1]'
  const refused =
    '172.32.0.1 0.0.0.0 8.8.8.8 100.128.0.1 fd.example.com notlocalhost 10.0.0.1.example.com localhost@example.com [2001:db8::1] [fc::1] [::10]'
  for (const host of allowed.split(' ')) assert.equal(privateRefusal(`http://${host}:1`), undefined, host)
  for (const host of refused.split(' ')) assert.ok(privateRefusal(`http://${host}:1`), host)
  assert.match(privateRefusal('no address')!, / This address is on the internet\./)
})
