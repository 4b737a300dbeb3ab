import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { test } from 'node:test'
import { type Level, pickVersion, upTo } from './codewords.ts'
import { penalty } from './matrix.ts'
import { encode, type QrSymbol } from './qrcode.ts'

const textOf = (length: number) =>
  upTo(length)
    .map(at => String.fromCharCode(97 + ((at * at) % 26)))
    .join('')
const drawn = ({ modules }: QrSymbol) =>
  modules.map(row => `${row.map(isDark => (isDark ? '##' : '  ')).join('')}\n`).join('')

function readBack({ size, modules }: QrSymbol): string {
  const side = (size + 8) * 3
  const place = (pixel: number) => Math.floor(pixel / 3) - 4
  const pixels = upTo(side * side).map(at => (modules[place(at / side)]?.[place(at % side)] ? 0 : 255))
  const input = Buffer.concat([Buffer.from(`P5 ${side} ${side} 255\n`), Buffer.from(pixels)])
  return execFileSync('zbarimg', ['-q', '--nodbus', '--raw', '--oneshot', '-Sbinary', 'pgm:-'], {
    input,
  }).toString()
}

// One wrong number in a table spoils one version only, and a reader would correct some of it.
for (const ecl of ['L', 'M'] satisfies Level[]) {
  test(`every version at level ${ecl} is what another encoder makes, and a reader reads it`, () => {
    const versions = upTo(2954).map(length => pickVersion(length, ecl))
    for (let version = 1; version <= 40; version++) {
      const text = textOf(versions.lastIndexOf(version))
      const theirs = execFileSync('qrencode', ['-8', '-l', ecl, '-m', '0', '-t', 'ASCII', text]).toString()
      assert.ok(
        upTo(8).some(mask => drawn(encode(text, { ecl, mask })) === theirs),
        `version ${version}`,
      )
      assert.equal(readBack(encode(text, { ecl })), text, `version ${version}`)
    }
  })
}

test('level M is kept while any version holds the text, counted in bytes', () => {
  const cases: [text: string, symbol: string][] = [
    ['', '1M'],
    [textOf(15), '2M'],
    ['é'.repeat(14), '3M'],
    [textOf(214), '11M'],
    [textOf(2331), '40M'],
    [textOf(2332), '36L'],
  ]
  for (const [text, expected] of cases) {
    const symbol = encode(text)
    assert.equal(`${symbol.version}${symbol.ecl}`, expected)
    if (text) assert.equal(readBack(symbol), text)
  }
  assert.throws(() => encode(textOf(2954)), { message: 'Text too long for a QR code' })
})

test('runs, blocks, finder-like patterns and imbalance each cost their points', () => {
  const square = (row: string) => [...row].map(() => [...row].map(module => module === '1'))
  // 10 runs of five, 16 blocks, nine steps from one half.
  assert.equal(penalty(square('00000')), 10 * 3 + 16 * 3 + 90)
  // 7 patterns that are light on both sides, 7 runs of seven, 12 blocks, four steps.
  assert.equal(penalty(square('1011101')), 7 * 40 + 7 * 5 + 12 * 3 + 40)
})
