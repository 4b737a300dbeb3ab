import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { listen } from '../../test/support/listen.ts'
import { fromPublisher, updateEasylist } from './updateEasylist.ts'

const file = join(mkdtempSync(join(tmpdir(), 'lists-')), 'list.txt')
let answerSecond: (response: ServerResponse) => void

const server = createServer((request, response) => {
  if (request.url === '/easylist/easyprivacy.txt') answerSecond(response)
  else response.end('[Adblock Plus 2.0]\n ! comment\n/ad!\na.org##.ad\na.org#@#.ad')
})
const { port, close } = await listen(server)
const publisher = fromPublisher(`http://127.0.0.1:${port}`)

beforeEach(() => writeFileSync(file, 'old'))
after(close)

test('both lists are written without comments and hiding rules, from the first source that has them', async () => {
  answerSecond = response => response.end('[Adblock Plus 1.1]\n/track')
  await updateEasylist(file, [() => Promise.reject(new Error('offline')), publisher])
  assert.equal(readFileSync(file, 'utf8'), '[Adblock Plus 2.0]\n/ad!\n[Adblock Plus 1.1]\n/track')
})

const FAILURES: [string, typeof answerSecond, RegExp][] = [
  ['a 404', response => response.writeHead(404).end('[Adblock Plus]'), /easyprivacy.txt answered with 404/],
  ['a web page', response => response.end('<!doctype html>Sign in'), /no filter list/],
  [
    'a broken connection',
    response => response.write('[Adblock Plus]\n/a', () => response.destroy()),
    /closed/,
  ],
]
for (const [what, answer, reason] of FAILURES) {
  test(`the old list stays after ${what}`, async () => {
    answerSecond = answer
    await assert.rejects(updateEasylist(file, [publisher]), reason)
    assert.equal(readFileSync(file, 'utf8'), 'old')
  })
}
