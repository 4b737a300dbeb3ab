import assert from 'node:assert/strict'
import { test } from 'node:test'
import { domainOfAddress, hostOfDocument, placeOfLogins } from './hosts.ts'

test('a stored address gives a domain only when it is one of the web', () => {
  const cases: [unknown, string | undefined][] = [
    ['example.com', 'example.com'],
    ['example.com:8443/login', 'example.com'],
    ['HTTPS://WWW.Example.com/a', 'example.com'],
    ['http://www.www.example.com', 'www.example.com'],
    ['https://example.com@evil.example', 'evil.example'],
    ['android://hash@com.example.app/', undefined],
    ['chrome://FirefoxAccounts', undefined],
    ['mailto:ada@example.com', undefined],
    ['not an address', undefined],
    ['', undefined],
    [null, undefined],
  ]
  for (const [address, domain] of cases) assert.equal(domainOfAddress(address), domain, String(address))
})

test('a document has a host only when it is the site that its address names', () => {
  const site = 'https://www.example.com'
  const cases: [address: string, origin: string, host: string | undefined][] = [
    [`${site}/login#a`, site, 'www.example.com'],
    [`${site}/sandboxed-or-error-page`, 'null', undefined],
    [`${site}:8443/`, site, undefined],
    [`${site}/`, 'https://evil.example', undefined],
    [`blob:${site}/1234`, site, undefined],
    ['about:srcdoc', site, undefined],
    ['data:text/html,', 'null', undefined],
    ['file:///login.html', 'null', undefined],
  ]
  for (const [address, origin, host] of cases) assert.equal(hostOfDocument(address, origin), host, address)
})

test('each port of this computer has logins of its own, and all those of another host belong together', () => {
  const cases = {
    'http://localhost:3000/login': 'localhost:3000',
    'http://127.0.0.1:5173': '127.0.0.1:5173',
    'http://[::1]:8080/': '[::1]:8080',
    'http://localhost/': 'localhost',
    'https://www.example.com:8443/login': 'example.com',
  }
  for (const [address, place] of Object.entries(cases)) assert.equal(placeOfLogins(address), place)
})
