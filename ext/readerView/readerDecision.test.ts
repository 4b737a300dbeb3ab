import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSettingsList } from '../settings/settingsList.ts'
import { createReaderDecision } from './readerDecision.ts'

const WEEK = 7 * 24 * 60 * 60 * 1000

function start(data?: object) {
  const { get, store, listen } = createSettingsList<string>(
    data ? { readerData: JSON.stringify({ data }) } : {},
  )
  const copy = () => createReaderDecision({ set: store, listen })
  return { copy, store, stored: () => JSON.parse(get('readerData')!) }
}

test("a page's own record counts before its site's, whose home page never opens by itself", () => {
  const { copy } = start()
  const [writer, reader] = [copy(), copy()]
  writer.setDomainStatus('https://yes.example/a', true)
  writer.setDomainStatus('https://no.example/a', false)
  writer.setURLStatus('https://yes.example/left#top', false)
  writer.setURLStatus('https://no.example/read', true)
  const cases = {
    'https://yes.example/new': 0,
    'https://yes.example/?page=2': -1,
    'https://www.yes.example/new': -1,
    'https://yes.example/left': -1,
    'https://no.example/read#note': 1,
    'https://no.example/new': -1,
  }
  for (const [url, expected] of Object.entries(cases)) assert.equal(reader.shouldRedirect(url), expected, url)
  assert.equal(reader.getDomainStatus('http://constructor/'), undefined)
  assert.deepEqual(
    reader.getSameDomainStatuses('https://no.example/new').map(({ isReaderable }) => isReaderable),
    [true],
  )
})

test('records go after six weeks, decisions for sites stay, and a damaged value changes nothing', () => {
  const record = (weeks: number) => ({ lastVisit: Date.now() - weeks * WEEK, isReaderable: true })
  const kept = record(5.9)
  const domainStatus = { 'a.example': true }
  const { copy, store, stored } = start({
    domainStatus,
    URLStatus: {
      'https://a.example/old': record(6.1),
      'https://a.example/new': kept,
      'https://a.example/odd': null,
    },
  })
  const decision = copy()
  assert.deepEqual(stored(), {
    version: 1,
    data: { domainStatus, URLStatus: { 'https://a.example/new': kept } },
  })
  store('readerData', '{')
  assert.equal(decision.shouldRedirect('https://a.example/new'), 1)
})

test('the pages read since a time, and single ones, are forgotten, for good and in every window', () => {
  const record = (weeks: number) => ({ lastVisit: Date.now() - weeks * WEEK, isReaderable: true })
  const URLStatus = {
    'https://a.example/early': record(3),
    'https://a.example/late': record(1),
    'https://a.example/old': record(4),
  }
  const { copy, stored } = start({ domainStatus: { 'a.example': false }, URLStatus })
  const [one, other] = [copy(), copy()]
  one.forgetPages(Date.now() - 2 * WEEK)
  one.forgetPage('https://a.example/old#part')
  assert.deepEqual(Object.keys(other.info.URLStatus), ['https://a.example/early'])
  one.forgetPages(0)
  assert.deepEqual(stored().data, { domainStatus: { 'a.example': false }, URLStatus: {} })
})
