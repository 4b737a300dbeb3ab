import assert from 'node:assert/strict'
import type { NetworkInterfaceInfo } from 'node:os'
import { test } from 'node:test'
import { isLocalRequest, isPrivateAddress, lanAddresses } from './addresses.ts'

test('only addresses of this computer and of private networks are served', () => {
  const served = [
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
  const refused = [
    '',
    '8.8.8.8',
    '::ffff:8.8.8.8',
    '::10',
    '172.15.0.1',
    '172.32.0.1',
    '100.63.0.1',
    '100.128.0.1',
    '192.169.0.1',
    '101.0.0.1',
    '2001:db8::1',
  ]
  assert.deepEqual([...served, ...refused].filter(isPrivateAddress), served)
})

test('a request is local by its address and by its host', () => {
  const cases: [remote: string, host: string | undefined, isLocal: boolean][] = [
    ['::ffff:127.0.0.1', 'localhost:1', true],
    ['::1', '127.0.0.1:47821', true],
    ['192.168.1.2', '127.0.0.1:47821', false],
    ['127.0.0.1', '[::1]:47821', false],
    ['127.0.0.1', 'localhost:1.evil.test', false],
    ['127.0.0.1', undefined, false],
  ]
  for (const [remote, host, isLocal] of cases)
    assert.equal(isLocalRequest(remote, host), isLocal, `${remote} ${host}`)
})

test('real adapters come before virtual ones, and home networks first', () => {
  const v4 = (address: string, internal = false) => [
    { address, internal, family: 'IPv4' } as NetworkInterfaceInfo,
  ]
  const adapters = {
    lo: v4('127.0.0.1', true),
    docker0: v4('172.17.0.1'),
    'vEthernet (WSL)': v4('192.168.80.1'),
    tailscale0: v4('100.64.0.7'),
    unplugged: v4('169.254.3.3'),
    public: v4('203.0.113.5'),
    wlan0: [...v4('192.168.1.20'), { address: 'fe80::1', family: 'IPv6' } as NetworkInterfaceInfo],
  }
  assert.deepEqual(
    lanAddresses(adapters).map(({ name }) => name),
    ['wlan0', 'tailscale0', 'vEthernet (WSL)', 'docker0', 'unplugged'],
  )
})
