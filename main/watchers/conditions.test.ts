import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Watcher } from '../../messages/watchers.ts'
import { judge, parsePrice } from './conditions.ts'

test('a price is the first amount with a currency, or else the first number of a text', () => {
  const cases: [string, number | undefined, limit?: number][] = [
    ['$1,299.99', 1299.99],
    ['1 299', 1299],
    ['1\u00a0299\u202f000 kr', 1_299_000],
    ['12.50', 12.5],
    ['1.299', 1.299, 1.2],
    ['DAX 18.532', 18_532, 18_000],
    ['152.532 JPY', 152.532, 150],
    ['1.299 €', 1299],
    ['1.299,– €', 1299],
    ['ab 1.299 – 1.499 Euro', 1299],
    ['0,299 €/kWh', 0.299],
    ['0.125 €', 0.125],
    ['now EUR 1.049', 1049],
    ['€1.299', 1299],
    ['1.299 kr.', 1299],
    ['1.299 zł', 1299],
    ['12.999 Kč', 12_999],
    ['NOK 12.990', 12_990],
    ['1.299 CHF', 1299],
    ['3.499 USD/gal', 3.499, 3],
    ['1.299 km', 1.299, 2],
    ['1,204 before you', 1204, 20],
    ['R$ 12.990', 12_990],
    ['$1.299', 1.299, 1],
    ['1.299 €/l', 1.299, 1.2],
    ['1,789 € / l', 1.789, 1.7],
    ['1.250 €/Monat', 1250],
    ['1.299.000', 1_299_000],
    ['99,50 €', 99.5],
    ['1 299,50 kr', 1299.5],
    ["CHF 1'299.50", 1299.5],
    ['₹1,29,999', 129_999],
    ['1.299,00 €', 1299],
    ['1.234.567,89', 1_234_567.89],
    ['1234,567', 1234.567],
    ['1,0832', 1.0832],
    ['Save 20% now 1,499', 20],
    ['Qty 2\n100 items', 2],
    ['no digits at all', undefined],
    ['Cart (0) $0.00\nTeapot 3000\n4.5 stars\n$49.99\nor 12 x $4.50', 49.99],
    ['4.5\n€49.99 €59.99', 49.99],
    ['12.4k', 12_400],
    ['€1.2M', 1_200_000],
    ['4 Mbit/s', 4],
    ['0,00 €', 0],
    ['-100%\n0,00€', 0],
    ['Rated 4.5 €1.299', 1299],
    ['Save 20% now 1 499,50 kr', 1499.5],
    ['FAQ 24\nUSB 3\n1.299.99 €', 1299.99],
    ['12 reviews\n49,- €\n3 left', 49],
    ['2 for 1\n49.– CHF', 49],
    ['Wine 2019\n149€99', 149.99],
    ['49€ 59€', 49],
    ['2 for\n80 €incl. VAT', 80],
    ['3点 12,800円(税込)', 12_800],
    ['Balance -€20', -20],
    ['-€20€80', 80],
    ['−7.5 °C', -7.5],
    ['–7 °C', -7],
    ['−7 °C', -7, 6],
    ['–20 € 80 €', 80],
    ['Level 10-20', 10],
    ['-20 €\n80 €', 80],
    ['iPhone 15\nfrom 899 – 999 €', 899],
  ]
  for (const [text, number, limit] of cases) assert.equal(parsePrice(text, limit), number, text)
})

/** What a new watcher says at each of a row of readings. */
function messages(settings: Partial<Watcher>, readings: string[]): (string | undefined)[] {
  const watcher = { text: '', selectorText: '', number: null, ...settings } as Watcher
  return readings.map(text => {
    const result = judge(watcher, text)
    Object.assign(watcher, result)
    return result.lastMessage
  })
}

test('a condition fires as it comes true, and again only after it was false', () => {
  const _ = undefined
  const cases: [Partial<Watcher>, string[], (string | undefined)[]][] = [
    [
      { mode: 'appears', text: 'In Stock' },
      ['IN STOCK', 'in stock now', 'sold out', 'in stock'],
      ['"In Stock" is now on the page.', _, _, '"In Stock" is now on the page.'],
    ],
    [
      { mode: 'appears', text: "we're  back in stock" },
      ['sold out', 'We\u2019re back\u00a0in\nst\u00adock'],
      [_, `"we're  back in stock" is now on the page.`],
    ],
    [
      { mode: 'appears', text: 'available' },
      ['Currently unavailable', 'Unavailable: size S\nNow available', 'Indisponible'],
      [_, '"available" is now on the page.', _],
    ],
    [
      { mode: 'appears', text: 'Book', selectorText: 'Fully booked' },
      ['Fully booked', 'Book now'],
      [_, '"Book" is now on the page.'],
    ],
    [
      { mode: 'gone', text: 'Sold' },
      ['sold out', 'buy', 'buy now'],
      [_, '"Sold" is no longer on the page.', _],
    ],
    [
      { mode: 'below', number: 1000 },
      ['1.299,00', '1,000', '999.50', '800', 'ask us', '800'],
      [_, _, 'Now 999.5 (below 1000).', _, _, 'Now 800 (below 1000).'],
    ],
    [
      { mode: 'below', number: 90, selectorText: '€100' },
      ['€100', '4.5 stars', '€80', 'Free delivery', '-100% Free'],
      [_, _, 'Now 80 (below 90).', _, 'Now 0 (below 90).'],
    ],
    // The page opens with another size than the one that was picked.
    [{ mode: 'below', number: 750, selectorText: '€799' }, ['€699', '€699'], [_, _]],
    [{ mode: 'below', number: 750, selectorText: '€799' }, ['€799', '€699'], [_, 'Now 699 (below 750).']],
    [{ mode: 'above', number: 5 }, ['5', '6', '7'], [_, 'Now 6 (above 5).', _]],
    [
      { mode: 'changes' },
      ['a b 2 hours ago', ' a\n b 3 hours ago', 'c', 'd'.repeat(200), `${'d'.repeat(200)}e`],
      [_, _, 'The page changed: c', ...Array(2).fill(`The page changed: ${'d'.repeat(120)}`)],
    ],
  ]
  for (const [settings, readings, expected] of cases) assert.deepEqual(messages(settings, readings), expected)
})

test('a part without a number is a problem, and no low price', () => {
  assert.deepEqual(judge({ mode: 'below', number: 10, selectorText: '' } as Watcher, 'Sold out', 1), {
    lastCheck: 1,
    lastError: 'No number found in the watched part.',
    lastValue: null,
    lastHit: false,
  })
})
