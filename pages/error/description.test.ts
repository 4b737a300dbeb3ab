import assert from 'node:assert/strict'
import { test } from 'node:test'
import { describeError } from './description.ts'

test('each kind of failure has its texts', () => {
  const cases: [code: string, title: string, subtitle: string][] = [
    ['crash', 'Something went wrong.', 'A problem has occurred while displaying this page.'],
    ['-105', 'Server not found', "Corvella couldn't find this website."],
    ['-106', 'You are offline', 'Reconnect to the internet and try again.'],
    ['-104', '', "Corvella couldn't connect to the website."],
    ['-110', 'This website is not available', "Corvella couldn't connect securely to this website."],
    ['-300', 'This address is invalid.', ''],
    ['-803', 'Website not found', 'A DNS error occurred.'],
    ['-102', 'An error occurred', 'CONNECTION_REFUSED (-102)'],
    ['-28', 'An error occurred', ' (-28)'],
    ['', 'An error occurred', ''],
  ]
  for (const [code, title, subtitle] of cases) {
    const texts = describeError(code)
    assert.deepEqual([texts.title, texts.subtitle], [title, subtitle], code)
  }
})

test('only a lost connection is tried again by itself', () => {
  const codes = ['-21', '-105', '-106', '-109', '-102', '-118', '-200', '-803', 'crash']
  assert.deepEqual(
    codes.filter(code => describeError(code).retryOnReconnect),
    ['-21', '-105', '-106', '-109'],
  )
})
