import assert from 'node:assert/strict'
import { test } from 'node:test'
import { matches } from './matches.ts'
import type { RequestContext } from './options.ts'
import { parse } from './parse.ts'

type Asked = string | [url: string, context: RequestContext]
const from = (domain: string | undefined): Asked => ['ads.com/a', { domain }]
const as = (elementType: RequestContext['elementType']): Asked => ['ads.com/a', { elementType }]

const CASES: [list: string, blocked: Asked[], passing: Asked[]][] = [
  [
    '||ads.com^',
    ['ads.com', 'x.y.ADS.com:81/a', 'ads.com./a'],
    ['bads.com/', 'ads.com.org/', 'a.org/ads.com/', as('popup'), as(undefined)],
  ],
  ['||ads.com', ['ads.com/a'], ['ads.company.org/']],
  ['||t.co^\r', ['x.t.co/'], ['at.co/']],
  ['||ads.', ['ads.a.org/'], ['bads.a.org/']],
  ['||ad*.a.org/*.gif', ['ad7.a.org/x/y.gif?z'], ['bad7.a.org/y.gif', 'ad7.a.org/y.png']],
  ['||a.org/*.js|', ['www.a.org/x.js/y.js'], ['a.org/x.json', 'b.org/a.org/x.js']],
  ['|https://*/ad^', ['a.org/ad?x', 'a.org/ad'], ['a.org/add']],
  ['|https://a.org/|', ['a.org/'], ['a.org/b', 'b.org/https://a.org/']],
  ['banner^', ['a.org/banners/topbanner/', 'a.org/banner'], ['a.org/banners', 'a.org/banner.gif']],
  ['^ad=*x', ['a.org/?ad=1x'], ['a.org/?bad=1x', 'a.org/x?ad=']],
  ['||ads.com^\n@@||ads.com/*/fine^', ['ads.com/fine'], ['ads.com/a/fine?1']],
  ['||ads.com^$script,~image', [as('script')], [as('other'), as('image')]],
  ['||ads.com^$~image,script', [as('script'), as('other')], [as('image'), as('popup')]],
  ['||ads.com^$popup,whatever', [as('popup')], [as('script')]],
  ['||ads.com^$third-party', [from('a.org'), from(undefined)], [from('ads.com'), from('x.ads.com')]],
  ['||ads.com^$~third-party', [from('ads.com')], [from('a.org')]],
  [
    '$domain=a.org|b.org|~x.a.org',
    [from('y.a.org'), from('b.org')],
    [from('x.a.org'), from('aa.org'), from(undefined)],
  ],
  ['/a$whatever', ['a.org/a$whatever'], ['a.org/a']],
  ['||[::1]:81^', ['[::1]:81/'], ['[::1]:82/']],
  ["$csp=script-src 'self',domain=news.org\n/a$rewrite=b,script\n$media,third-party", [], ['ads.com/a']],
  ['||ads.com^$font,script', [as('script')], [as('image')]],
  ['||ads.com^\n@@\n@@||\n@@|\n@@*\n@@|https://', ['ads.com/a'], []],
  ['||\n|\n||^\n||*^\n/\n.\nhttp', [], ['ads.com/a']],
  ['! ads\n[ads]\nads.com##a\n##a\n/ads/\n^\nä', [], ['ads.com/ads/[ads]##a']],
  [`${'a*'.repeat(100)}b`, [`a.org/${'a'.repeat(5000)}b`], [`a.org/${'a'.repeat(2_000_000)}`]],
]

for (const [list, blocked, passing] of CASES) {
  test(`the list ${JSON.stringify(list.slice(0, 50))}`, () => {
    const store = parse(list)
    const isBlocked = (asked: Asked) => {
      const [url, context] = typeof asked === 'string' ? [asked] : asked
      return matches(store, `https://${url}`, { domain: 'news.org', elementType: 'script', ...context })
    }
    assert.deepEqual([...blocked, ...passing].filter(isBlocked), blocked)
  })
}
