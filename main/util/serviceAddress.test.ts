import assert from 'node:assert/strict'
import { test } from 'node:test'
import { serviceAddress } from './serviceAddress.ts'

test('a service is reached in the clear only on this computer', () => {
  const accepted = [
    'https://mail.example/',
    'http://localhost:8080/',
    'http://127.0.0.1/base',
    'http://[::1]:1/',
    'http://mail.localhost/',
  ]
  const refused = [
    'http://mail.example/',
    'http://localhost.example/',
    'http://notlocalhost/',
    'http://127.0.0.1.example/',
    'http://localhost@mail.example/',
    'ftp://localhost/',
    'mail.example',
    '',
    undefined,
    7,
  ]
  for (const address of accepted) assert.equal(serviceAddress(address)?.href, address)
  for (const address of refused) assert.equal(serviceAddress(address), undefined, String(address))
})
