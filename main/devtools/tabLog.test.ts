import assert from 'node:assert/strict'
import { test } from 'node:test'
import { READER, viewerAddress } from '../../ext/viewers/addresses.ts'
import { logText } from './logText.ts'
import { TabLog } from './tabLog.ts'

function start(log: TabLog, id: string, more = {}): void {
  const url = `http://a.example/${id}`
  log.hear({ kind: 'started', id, url, method: 'GET', type: 'fetch', isPage: false, date: 0, ...more })
}

test("a form's answer stays known as one, whatever its page loads and though a download follows", () => {
  const log = new TabLog(() => {})
  log.hear({ kind: 'load', url: 'http://a.example/pay' })
  start(log, 'pay', { method: 'POST', type: 'document', isPage: true })
  log.hear({ kind: 'committed', id: 'pay' })
  for (let frame = 0; frame < 500; frame++) start(log, `frame${frame}`, { type: 'document' })
  log.hear({ kind: 'load', url: 'http://a.example/receipt' })
  start(log, 'receipt', { type: 'document', isPage: true })
  assert.equal(log.currentDocument?.method, 'POST')
  assert.deepEqual([log.entries.length, log.entries[0]!.id], [500, 3])
})

test('what a page has left open ends when the next page is there', () => {
  const log = new TabLog(() => {})
  start(log, 'poll')
  log.hear({ kind: 'load', url: 'https://a.example/next' })
  start(log, 'next', { isPage: true })
  log.hear({ kind: 'committed', id: 'next' })
  start(log, 'inline', { url: 'data:,' })
  assert.deepEqual(
    log.entries.map(({ durationMs }) => durationMs === null),
    [false, true],
  )
  assert.equal(log.skipped, 1)
})

test('the load that failed stays in sight, without the files of its error page', () => {
  const log = new TabLog(() => {})
  const page = 'zuli://app/pages/error/index.html'
  log.hear({ kind: 'load', url: 'http://a.example/old' })
  start(log, 'old', { isPage: true, documentUrl: 'http://a.example/old' })
  start(log, 'old', { isPage: true, documentUrl: 'http://a.example/new', url: 'http://a.example/new' })
  log.hear({ kind: 'committed', id: 'old' })
  log.hear({ kind: 'load', url: `${page}?ec=-102&url=http%3A%2F%2Fa.example%2Fnew` })
  log.hear({ kind: 'committed', id: 'error' })
  start(log, 'style', { url: 'zuli://app/pages/error/index.css' })
  assert.deepEqual(
    log.currentEntries.map(({ url }) => url),
    ['http://a.example/old', 'http://a.example/new'],
  )
  log.hear({ kind: 'load', url: 'http://a.example/new' })
  log.hear({ kind: 'committed', id: 'new' })
  assert.deepEqual(log.currentEntries, [])
})

test('a page keeps its requests until the next one is there, which a download never is', () => {
  const log = new TabLog(() => {})
  const names = () => log.currentEntries.map(({ url }) => url.replace('http://a.example/', ''))
  log.hear({ kind: 'load', url: 'http://a.example/page' })
  start(log, 'page', { isPage: true })
  log.hear({ kind: 'committed', id: 'page' })
  start(log, 'data')
  log.hear({ kind: 'load', url: 'http://a.example/file' })
  start(log, 'file', { isPage: true })
  log.hear({ kind: 'ended', id: 'file' })
  start(log, 'more')
  const all = ['page', 'data', 'file', 'more']
  assert.deepEqual(names(), all)
  // Nor is reader view of the same page.
  log.hear({ kind: 'load', url: viewerAddress(READER, 'http://a.example/page') })
  log.hear({ kind: 'committed', id: 'reader' })
  assert.deepEqual(names(), all)
  log.hear({ kind: 'load', url: 'http://a.example/next' })
  start(log, 'next', { isPage: true })
  log.hear({ kind: 'committed', id: 'next' })
  assert.deepEqual(names(), ['next'])
})

test('only what an https page asks for without encryption is mixed content', () => {
  const log = new TabLog(() => {})
  log.hear({ kind: 'load', url: 'https://a.example/' })
  log.hear({ kind: 'committed', id: 'page' })
  start(log, 'plain')
  start(log, 'socket', { url: 'ws://a.example/' })
  start(log, 'secure', { url: 'https://a.example/' })
  start(log, 'next', { documentUrl: 'http://a.example/next', isPage: true })
  assert.deepEqual(
    log.entries.map(({ mixed }) => mixed),
    [true, true, false, false],
  )
})

test('an answer that is too long loses its oldest lines, and counts what is left', () => {
  const log = new TabLog(() => {})
  for (let request = 1; request <= 100; request++) start(log, `${'x.'.repeat(500)}${request}`)
  const state = {
    enabled: true,
    capturing: true,
    isPrivate: false,
    since: 0,
    late: false,
    docId: 0,
    entries: log.entries,
  }
  const text = logText(state, { total: 100, limit: 500, hasPage: true })
  assert.match(text, new RegExp(`100 match, ${text.match(/^#\d+ /gm)!.length} shown`))
  assert.match(text, /\n#100 [^\n]+x\.100\n<\/untrusted_data>$/)
  assert.doesNotMatch(text, /^#1 /m)
})
