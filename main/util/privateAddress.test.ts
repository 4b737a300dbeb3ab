import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isPrivateAddress } from './privateAddress.ts'

test('addresses of this computer and of private networks are private, all others are not', () => {
  const own = [
    '127.3.2.1',
    '::1',
    '::ffff:10.0.0.1',
    '192.168.1.2',
    '169.254.0.1',
    '172.16.0.1',
    '172.31.9.9',
    '100.64.0.1',
    '100.127.0.1',
    'FD00::1',
    'fe80::1',
  ]
  const others = [
    '',
    '8.8.8.8',
    '::ffff:8.8.8.8',
    '::10',
    'fc::1',
    '10.example.com',
    '172.15.0.1',
    '172.32.0.1',
    '100.63.0.1',
    '100.128.0.1',
    '192.169.0.1',
    '101.0.0.1',
    '2001:db8::1',
  ]
  assert.deepEqual([...own, ...others].filter(isPrivateAddress), own)
})
