import assert from 'node:assert/strict'
import { describe, test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow({ knownHosts: ['127.0.0.1', 'localhost', 'intranet'] })
const { urlParser } = await import('./urlParser.ts')
const { settings } = await import('./settings/settings.ts')

const searchFor = (words: string) => `https://duckduckgo.com/?q=${encodeURIComponent(words)}&t=zuli`

const addresses: Record<string, string> = {
  ' \t ': 'about:blank',
  'about:blank': 'about:blank',
  'view-source:': 'view-source:about:blank',
  'view-source:example.com': 'view-source:https://example.com',

  'example.com': 'https://example.com',
  ' example.com/a b ': 'https://example.com/a b',
  'example.com?q=1': 'https://example.com?q=1',
  'example.com:8080/x': 'https://example.com:8080/x',
  'http://example.com/a': 'https://example.com/a',
  'https://example.com': 'https://example.com',
  'file:///home/a.html': 'file:///home/a.html',
  'blob:https://example.com/1': 'blob:https://example.com/1',

  'foo.co.za': 'https://foo.co.za',
  'пример.рф/путь': 'https://пример.рф/путь',
  '例え。jp': 'https://例え。jp',

  localhost: 'http://localhost',
  'LOCALHOST:3000/x': 'http://LOCALHOST:3000/x',
  'myapp.test': 'http://myapp.test',
  'app.local:3000?a=1.5': 'http://app.local:3000?a=1.5',
  'http://localhost:3000': 'http://localhost:3000',
  'http://localhost?scale=1.5': 'http://localhost?scale=1.5',
  'http://foo.internal': 'http://foo.internal',
  'Intranet/wiki': 'http://Intranet/wiki',
  '192.168.1.1:8000/x': 'http://192.168.1.1:8000/x',
  '[::1]:3000/x': 'http://[::1]:3000/x',
  'http://[2001:db8::1]/': 'http://[2001:db8::1]/',

  'ada:geheim@wiki.example.com/start': 'https://ada:geheim@wiki.example.com/start',
  'ada:a@b@staging.localhost:3000/x': 'http://ada:a@b@staging.localhost:3000/x',
  'ada:geheim@build-server/x': 'http://ada:geheim@build-server/x',

  'zuli://settings': 'zuli://app/pages/settings/index.html',
  'zuli:settings': 'zuli://app/pages/settings/index.html',
  'zuli://settings#x': 'zuli://app/pages/settings/index.html#x',
  'zuli://pdfViewer/index.html?url=x': 'zuli://app/pages/pdfViewer/index.html?url=x',
  'zuli://app/pages/settings/index.html': 'zuli://app/pages/settings/index.html',
}

const searches = [
  'foo bar',
  'what is example.com',
  'example.com foo',
  'localhost foo',
  'example.com\nfoo.com',
  'foo',
  'foo.internal',
  'node.js',
  '.net',
  '1.5',
  '1.2.3.400',
  '１２３',
  '[1]',
  'example.com:great',
  'café.fr',
  'ann@example.com',
  'mailto:a',
  'mailto:ann@example.com',
  'npm:@types/node',
  'note: ann@example.com',
  'javascript:alert(1)',
  'HTTP://example.com',
  'C:\\Users\\notes.txt',
  '/home/notes.txt',
  '100% & more?',
]

describe('a typed text', () => {
  for (const [text, address] of Object.entries(addresses)) {
    test(`${JSON.stringify(text)} opens ${address}`, () => {
      assert.equal(urlParser.parse(text), address)
      assert.equal(urlParser.isPossibleURL(text), text.trim() !== '')
    })
  }

  for (const text of searches) {
    test(`${JSON.stringify(text)} is searched`, () => {
      assert.equal(urlParser.parse(text), searchFor(text))
      assert.equal(urlParser.isPossibleURL(text), false)
    })
  }

  test('half an emoji is searched too', () => {
    assert.equal(urlParser.parse('pizza \ud83c'), searchFor('pizza \ufffd'))
  })

  test('the chosen engine searches, and "none" opens the words', () => {
    settings.set('searchEngine', { url: 'https://www.example.com/?q=%s&again=%s' })
    assert.equal(urlParser.parse('a b'), 'https://www.example.com/?q=a%20b&again=%s')
    settings.set('searchEngine', { name: 'none' })
    assert.equal(urlParser.parse('foo bar'), 'http://foo%20bar')
    settings.set('searchEngine', undefined)
  })
})

describe('the switch to HTTPS', () => {
  const { autoUpgraded, httpOnlyHosts } = urlParser

  test('is remembered where the site may not serve it', () => {
    autoUpgraded.clear()
    for (const text of ['example.com', 'http://example.com/a', 'https://example.org', 'www.wikipedia.org']) {
      urlParser.parse(text)
    }
    assert.deepEqual([...autoUpgraded], ['https://example.com/', 'https://example.com/a'])
  })

  test('ends for a host that failed', () => {
    httpOnlyHosts.add('old.example.com')
    assert.equal(urlParser.parse('old.example.com'), 'http://old.example.com')
    assert.equal(urlParser.parse('http://old.example.com:81/a'), 'http://old.example.com:81/a')
  })

  test('forgets the oldest of more than 200 addresses', () => {
    autoUpgraded.clear()
    for (let i = 0; i < 200; i++) urlParser.markUpgraded(`https://${i}.example.com`)
    urlParser.markUpgraded('https://0.example.com')
    assert.equal(autoUpgraded.size, 200)
    urlParser.markUpgraded('https://200.example.com')
    assert.equal(autoUpgraded.size, 200)
    assert.equal(autoUpgraded.has('https://0.example.com/'), false)
  })
})

describe('an address', () => {
  const { getSourceURL, basicURL, prettyURL, getDomain, removeTextFragment, normalize, joinLines } = urlParser
  const forms: [operation: (url: string) => string, url: string, expected: string][] = [
    [joinLines, 'https://a.com/very/\n  long/\r\npath\n', 'https://a.com/very/long/path'],
    [joinLines, 'localhost:8080/very/\nlong', 'localhost:8080/very/long'],
    [joinLines, 'https://a.com/b\nhttps://a.com/c', 'https://a.com/b\nhttps://a.com/c'],
    [joinLines, 'a.com/b\nb.com/c', 'a.com/b\nb.com/c'],
    [joinLines, 'a.com/b\nis a site', 'a.com/b\nis a site'],
    [joinLines, 'either/or\nneither', 'either/or\nneither'],
    [getSourceURL, 'zuli://app/reader/index.html?url=https%3A%2F%2Fa.com%2F%3Fb%3D1', 'https://a.com/?b=1'],
    [getSourceURL, 'zuli://app/pages/newtab/index.html', 'zuli://newtab'],
    [getSourceURL, 'zuli://app/pages/settings/index.html?tab=1#top', 'zuli://settings?tab=1'],
    [getSourceURL, 'https://example.com/?url=x', 'https://example.com/?url=x'],
    [basicURL, 'https://www.example.com/', 'example.com'],
    [basicURL, 'https://example.com/a/?q=1', 'example.com/a/?q=1'],
    [prettyURL, 'https://www.example.com:81/a/?q=1#f', 'example.com/a'],
    [prettyURL, 'not an address', 'not an address'],
    [getDomain, 'https://Example.com:81/a', 'example.com'],
    [getDomain, 'http://[::1]:3000/', '[::1]'],
    [removeTextFragment, 'https://example.com/a#:~:text=b', 'https://example.com/a'],
    [removeTextFragment, 'https://example.com#b', 'https://example.com#b'],
    [normalize, 'https://EXAMPLE.com', 'https://example.com/'],
  ]
  for (const [operation, url, expected] of forms) {
    test(`${operation.name} of ${url}`, () => assert.equal(operation(url), expected))
  }
})
