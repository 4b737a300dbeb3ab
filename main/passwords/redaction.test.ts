import assert from 'node:assert/strict'
import { test } from 'node:test'
import { redactPasswords, rememberPassword } from './redaction.ts'

test('a password that a page has got is struck from text, HTML, JSON and addresses', () => {
  const password = 'a "ü+/(&<1'
  const address = `http://shop.test/in?${new URLSearchParams({ user: 'ada', code: password })}`
  assert.equal(redactPasswords(address), address)
  rememberPassword(password)
  const cases: [text: string, redacted: string][] = [
    [`Now on: ${address}`, 'Now on: http://shop.test/in?user=ada&code=REDACTED'],
    [`/in/${encodeURIComponent(password)}/2`, '/in/REDACTED/2'],
    [`You wrote ${password}.`, 'You wrote REDACTED.'],
    [JSON.stringify({ password }), '{"password":"REDACTED"}'],
    [JSON.stringify(JSON.stringify(JSON.stringify(password))), String.raw`"\"\\\"REDACTED\\\"\""`],
    ['<p title="a &quot;ü+/(&amp;&lt;1">', '<p title="REDACTED">'],
  ]
  for (const [text, redacted] of cases) assert.equal(redactPasswords(text), redacted)
})

test('one like a word spoils no other text', () => {
  rememberPassword('postgres')
  rememberPassword('12')
  const text = 'See http://postgres.test/12?db=postgres&page=12'
  assert.equal(redactPasswords(text), text)
})

test("after a restart a parameter's name, or its place, tells of the password", () => {
  const cases: [text: string, redacted?: string][] = [
    ['ada (http://a.test/?user=ada&password=s3cret)', 'ada (http://a.test/?user=ada&password=REDACTED)'],
    ['/in?login%5BPassword%5D=a.b&next=/', '/in?login%5BPassword%5D=REDACTED&next=/'],
    ['/in?pass=s3cret', '/in?pass=REDACTED'],
    ['Wiki (https://ada:s3cr@et@a.test/x)', 'Wiki (https://ada:REDACTED@a.test/x)'],
    ['http://a.test:80/@ada'],
    ['/meeting?pwd=abc&key=1#password'],
    ['/reset?password_reset_token=abc'],
    ['/reset?show_password=false&reset-password=1'],
  ]
  for (const [text, redacted = text] of cases) assert.equal(redactPasswords(text), redacted)
})
