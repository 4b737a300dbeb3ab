import assert from 'node:assert/strict'
import { test } from 'node:test'
import { toSinglePage } from './snapshot.ts'

const PART = '------Part----'
const snapshot = [
  'MIME-Version: 1.0\r\nContent-Type: multipart/related;\r\n\ttype="text/html";\r\n\tboundary="----Part----"\r\n\r\n',
  [
    'Content-Type: text/html',
    'Content-ID: <frame-1@mhtml.blink>',
    'Content-Transfer-Encoding: quoted-printable',
    'Content-Location: http://site/dir/page',
    '',
    '<link rel=3D"stylesheet" href=3D"cid:css-1@mhtml.blink"><p>gr=C3=BC=C3=9Fe "http://site/a.png?x=3D1&amp;y"</p><i=',
    'mg src=3D"http://site/a.png?x=3D1&amp;y"><a href=3D"http://site/a.png?x=3D1&amp;y">a</a><iframe src=3D"cid:frame-2@mhtml.blink"></iframe>',
    '<b style=3D"background: url(&quot;../a.png?x=3D1&amp;y&quot;)">b</b><img src=3D"http://elsewhere/gone.png">',
  ].join('\r\n'),
  [
    'Content-Type: image/png',
    'Content-Transfer-Encoding: base64',
    'Content-Location: http://site/a.png?x=1&y',
    '',
    'AAEC',
  ].join('\r\n'),
  [
    'Content-Type: text/css',
    'Content-Transfer-Encoding: quoted-printable',
    'Content-Location: cid:css-1@mhtml.blink',
    '',
    '@import url("sheet.css"); p { color: red }',
  ].join('\r\n'),
  [
    'Content-Type: text/css',
    'Content-Transfer-Encoding: quoted-printable',
    'Content-Location: http://site/dir/sheet.css',
    '',
    '@import url("sheet.css"); p { background: url("/a.png?x=3D1&y") }',
  ].join('\r\n'),
  [
    'Content-Type: text/html',
    'Content-ID: <frame-2@mhtml.blink>',
    'Content-Transfer-Encoding: quoted-printable',
    'Content-Location: http://site/frame',
    '',
    'inner',
  ].join('\r\n'),
].join(`\r\n${PART}\r\n`)

const fromData = (address = '') => Buffer.from(address.slice(address.indexOf(',') + 1), 'base64').toString()

test('a saved page holds all that it needs, and nothing else is touched', () => {
  const page = toSinglePage(`${snapshot}\r\n${PART}--\r\n`)
  const picture = 'data:image/png;base64,AAEC'
  assert.match(page, /grüße "http:\/\/site\/a\.png\?x=1&amp;y"/)
  assert.ok(page.includes(`<img src="${picture}"><a href="http://site/a.png?x=1&amp;y">`))
  assert.ok(page.includes(`url(&quot;${picture}&quot;)`))
  assert.ok(page.includes('<img src="http://elsewhere/gone.png">'))
  assert.equal(fromData(/<iframe src="([^"]+)"/.exec(page)?.[1]), 'inner')
  const styles = fromData(/<link[^>]* href="([^"]+)"/.exec(page)?.[1])
  assert.match(styles, /color: red/)
  assert.match(fromData(/url\("([^"]+)"\)/.exec(styles)?.[1]), new RegExp(`url\\("data:,"\\).*${picture}`))
})
