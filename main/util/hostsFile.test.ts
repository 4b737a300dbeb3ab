import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseHosts } from './hostsFile.ts'

test('names are read once each, without comments and broadcast entries', () => {
  const text = [
    '# this machine',
    '127.0.0.1\tlocalhost   MyApp  # my own names',
    '255.255.255.255 broadcasthost\r',
    '::1 localhost ip6-localhost\r',
    '',
  ].join('\n')
  assert.deepEqual(parseHosts(text), ['127.0.0.1', 'localhost', 'myapp', '::1', 'ip6-localhost'])
})

test('a huge file is cut at a whole line', () => {
  const text = '0.0.0.0 advertisements.example\n'.repeat(10_000)
  assert.deepEqual(parseHosts(text), ['0.0.0.0', 'advertisements.example'])
})
