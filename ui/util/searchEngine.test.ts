import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeWindow } from '../../test/support/fakeWindow.ts'

fakeWindow({ settings: { searchEngine: { name: 'Bing' } } })
const { searchEngine } = await import('./searchEngine.ts')
const { settings } = await import('./settings/settings.ts')

test('the current engine follows the setting', () => {
  assert.equal(searchEngine.getCurrent().name, 'Bing')

  const choices: [setting: { name?: string; url?: string } | undefined, name: string][] = [
    [{ name: 'Qwant' }, 'Qwant'],
    [{ url: 'https://www.find.example/?q=%s' }, 'find.example'],
    [{ url: 'find %s' }, 'custom'],
    [{ url: '' }, 'DuckDuckGo'],
    [{ name: 'An engine of a newer version' }, 'DuckDuckGo'],
    [undefined, 'DuckDuckGo'],
  ]
  for (const [setting, name] of choices) {
    settings.set('searchEngine', setting)
    assert.equal(searchEngine.getCurrent().name, name)
  }
})

test('results pages of known engines are recognised by host, path and words', () => {
  const pages: [url: string, found: ReturnType<typeof searchEngine.getSearch>][] = [
    ['https://duckduckgo.com/?t=x&q=a+b%26c&ia=web', { engine: 'DuckDuckGo', search: 'a b&c' }],
    ['https://yandex.com/search/?text=a', { engine: 'Yandex', search: 'a' }],
    ['https://duckduckgo.com/?q=', null],
    ['https://duckduckgo.com/settings?q=a', null],
    ['https://www.duckduckgo.com/?q=a', null],
    ['http://foo%20bar', null],
    ['about', null],
  ]
  for (const [url, found] of pages) assert.deepEqual(searchEngine.getSearch(url), found, url)
})
