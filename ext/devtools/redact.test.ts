import assert from 'node:assert/strict'
import { test } from 'node:test'
import { redactText, redactUrl } from './redact.ts'

const HEX = 'a1'.repeat(16)

test('the values of secret-looking names go, and all others stay', () => {
  for (const name of 'code access_token sessionId X-Amz-Signature api+key api%5Fkey XSRF-TOKEN country_code'.split(
    ' ',
  ))
    assert.equal(redactUrl(`/?a=1&${name}=s`), `/?a=1&${name}=REDACTED`)
  for (const name of 'keyword signin id X-Amz-Date X-Amz-SignedHeaders %zz'.split(' '))
    assert.equal(redactUrl(`/?${name}=s`), `/?${name}=s`)
})

test('secrets go from every part of an address, and its shape stays', () => {
  const cases: [address: string, redacted?: string][] = [
    ['https://me:pw@a.example:8443/x?', 'https://a.example:8443/x?'],
    ['//me:pw@a.example/x', '//a.example/x'],
    ['https://me:p@w@a.example/@me', 'https://a.example/@me'],
    [`https://${HEX}.example/${HEX}/${HEX.slice(1)}/`, `https://${HEX}.example/REDACTED/${HEX.slice(1)}/`],
    ['/aB3aB3aB3aB3aB3aB3aB3aB3/eyJhbGciOiJ9.e30.', '/REDACTED/REDACTED'],
    ['/a-long-slug-of-lower-case-words-2024/app.aB3aB3aB3aB3aB3aB3aB3aB3.js'],
    ['/cart;jsessionid=1;size=2', '/cart;jsessionid=REDACTED;size=2'],
    ['/#/callback?code=1&state=2', '/#/callback?code=REDACTED&state=2'],
    ['/#access_token=1&state=2', '/#access_token=REDACTED&state=2'],
    [`/#/reset/${HEX}`, '/#/reset/REDACTED'],
    ['about:blank?token&=token#'],
  ]
  for (const [address, redacted = address] of cases) assert.equal(redactUrl(address), redacted)
})

test('an address in a text ends at a quote, or at a bracket that it did not open', () => {
  assert.equal(
    redactText(`"http://[::1]:3000/cb?token=s" (wss://a/?a[0]=1&key=s) [http://a/?pin=s] pin=1`),
    `"http://[::1]:3000/cb?token=REDACTED" (wss://a/?a[0]=1&key=REDACTED) [http://a/?pin=REDACTED] pin=1`,
  )
})
