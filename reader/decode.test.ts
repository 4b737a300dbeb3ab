import assert from 'node:assert/strict'
import { test } from 'node:test'
import { decodePage } from './decode.ts'

const IN_1251 = '\xcc\xe0\xff\xea'
const IN_UTF8 = Buffer.from('Маяк').toString('latin1')

test('the byte order mark counts first, then the header, then the page, then UTF-8', () => {
  const cases: [contentType: string, bytes: string][] = [
    ['text/html', IN_UTF8],
    ['text/html; charset=windows-1251', `\xef\xbb\xbf${IN_UTF8}`],
    ['text/html', Buffer.from('\uFEFFМаяк', 'utf16le').toString('latin1')],
    ['text/html; Charset="windows-1251"', `<meta charset="utf-8">${IN_1251}`],
    ['text/html', `<!-- <meta charset="koi8-r"> --><META CHARSET=windows-1251>${IN_1251}`],
    ['', `<meta content="text/html; charset=windows-1251" http-equiv="Content-Type">${IN_1251}`],
    ['text/html', `<meta name="description" content="How charset=koi8-r works">${IN_UTF8}`],
    ['text/html', `<meta charset="utf-16">${IN_UTF8}`],
  ]
  for (const [contentType, bytes] of cases) {
    assert.match(decodePage(Buffer.from(bytes, 'latin1'), contentType), /Маяк$/, `${contentType} ${bytes}`)
  }
  assert.throws(() => decodePage(Buffer.from('a'), 'text/html; charset=unheard-of'))
})
