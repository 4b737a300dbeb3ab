import assert from 'node:assert/strict'
import type { NetworkInterfaceInfo } from 'node:os'
import { test } from 'node:test'
import { isLocalRequest, lanAddresses } from './addresses.ts'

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
