import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parse } from '../../ext/blocklistEngine/parse.ts'
import { readFiltering } from '../../ext/settings/filtering.ts'
import { type FilteredRequest, type Judgement, judge } from './judge.ts'
import { removeTrackingParams } from './trackingParameters.ts'

const store = parse('/ad.js')
const own = { url: 'https://cdn.news.org/ad.js' }
const free = { exceptionDomains: ['News.org'] }
const link = { url: 'https://a.com/ad.js?gclid=1', elementType: 'document' } as const

const CASES: [what: string, setting: unknown, request: Partial<FilteredRequest>, expected: Judgement][] = [
  ["another site's ad", undefined, {}, 'listed'],
  ["the site's own ad", undefined, own, undefined],
  ["a sibling's ad", undefined, { ...own, pageHost: 'blog.news.org' }, 'listed'],
  ['an ad without a page', undefined, { ...own, pageHost: undefined }, 'listed'],
  ["the site's own ad at level 2", { blockingLevel: 2 }, own, 'listed'],
  ['an ad at level 0', { blockingLevel: 0 }, { url: link.url }, undefined],
  ['a font', undefined, { elementType: undefined }, undefined],
  ['an ad on a freed site', free, {}, undefined],
  ['an ad on a sub-domain of it', free, { pageHost: 'blog.news.org' }, 'listed'],
  ['a script where they are off', { ...free, blockingLevel: 0, contentTypes: ['script'] }, {}, 'switchedOff'],
  ['a listed link', { blockingLevel: 2 }, link, { strippedUrl: 'https://a.com/ad.js' }],
  ['a link from a freed site', free, link, undefined],
  ['the older form, on', { trackers: true, blockingLevel: 0 }, own, 'listed'],
  ['the older form, off', { trackers: false }, {}, undefined],
  [
    'a setting of the wrong kind',
    { blockingLevel: '0', contentTypes: 'script', exceptionDomains: [3] },
    {},
    'listed',
  ],
]
for (const [what, setting, request, expected] of CASES) {
  test(`what becomes of ${what}`, () => {
    const ad = { url: 'https://ads.com/ad.js', elementType: 'script', pageHost: 'www.news.org' } as const
    assert.deepEqual(judge(store, readFiltering(setting), { ...ad, ...request }), expected)
  })
}

test('tracking parameters are cut out, and nothing else changes', () => {
  const addresses = [
    ['a.com/?gclid=1&fbclid=2#top', 'a.com/#top'],
    ['a.com/?q=caf%E9+a/b&gclid=1&flag&gclid', 'a.com/?q=caf%E9+a/b&flag'],
    ['a.com/?GCLID=1&xgclid=2&ref_=3', 'a.com/?GCLID=1&xgclid=2&ref_=3'],
    ['a.com/#?gclid=1', 'a.com/#?gclid=1'],
    ['www.amazon.com/?ref_=1&k=2', 'www.amazon.com/?k=2'],
    ['amazon.com/?ref_=1', 'amazon.com/?ref_=1'],
  ]
  for (const [asked, sent] of addresses)
    assert.equal(removeTrackingParams(`https://${asked}`), `https://${sent}`)
})
