import assert from 'node:assert/strict'
import { test } from 'node:test'
import { urlMatchesPattern } from './patterns.ts'

test("a pattern's scheme and host must be the address's own; the rest may stand anywhere", () => {
  const cases: [pattern: string, url: string, matches: boolean][] = [
    ['https://bank.example/*', 'https://bank.example/a', true],
    ['https://bank.example/*', 'https://ada:secret@bank.example:8443/', true],
    ['https://bank.example/*', 'http://bank.example/?https://bank.example/', false],
    ['https://bank.example/*', 'https://evil.example/?https://bank.example/', false],
    ['*://bank.example', 'http://bank.example/any', true],
    ['*://bank.example', 'https://bank.example.evil.example/', false],
    ['*://bank.example', 'https://bank.example@evil.example/', false],
    ['*://bank.example', 'https://www.bank.example/', false],
    ['http*://*.bank.example/*', 'https://a.b.bank.example/', true],
    ['https://*.bank.example/*', 'https://bank.example/', false],
    ['https://*.bank.example/*', 'https://evil.example/.bank.example/', false],
    ['https://*.bank.example/*', 'https://a.bank.example.bank.example/', true],
    ['http://localhost:3000/*', 'http://localhost:3000/', true],
    ['http://localhost:3000', 'http://localhost:30001/', false],
    ['https://a.example:443/*', 'https://a.example/', true],
    ['http://[::1]/*', 'http://[::1]:8080/', true],
    ['https://a.example/docs', 'https://a.example/docs/more', true],
    ['https://a.example/docs', 'https://a.example/old/docs', false],
    ['file:///*.html', 'file:///tmp/a.html', true],
    ['*', 'about:blank', true],
    ['example*docs', 'https://a.example/docs', true],
    ['docs*example', 'https://a.example/docs', false],
    ['/^https?:.*$/', 'https://a.example/', false],
  ]
  for (const [pattern, url, matches] of cases)
    assert.equal(urlMatchesPattern(url, pattern), matches, `${pattern} ${url}`)
})
