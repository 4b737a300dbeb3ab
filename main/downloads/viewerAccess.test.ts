import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isAccessAllowedFromContentPage, noteRedirect } from './viewerAccess.ts'

test('a viewer reads what it shows and where that has just redirected, and no other page reads anything', ({
  mock,
}) => {
  mock.timers.enable({ apis: ['Date'] })
  const query = `index.html?url=${encodeURIComponent('https://a/?x=1')}`
  const viewer = `zuli://app/pages/pdfViewer/${query}`
  noteRedirect('https://a/?x=1', 'https://b/')
  noteRedirect('https://b/', 'https://c/')
  noteRedirect('https://y/', 'https://z/')
  noteRedirect('https://z/', 'https://y/')
  const cases: [request: string, page: string, isAllowed: boolean][] = [
    ['https://a/?x=1', `zuli://app/reader/${query}`, true],
    ['https://c/', viewer, true],
    ['https://a/', viewer, false],
    ['https://z/', viewer, false],
    ['https://b/', `zuli://app/pages/settings/${query}`, false],
    ['https://b/', `zuli://app.example/reader/${query}`, false],
    ['https://b/', `zuli://app/reader/../pages/about/${query}`, false],
    ['https://b/', `https://app/reader/${query}`, false],
  ]
  for (const [request, page, isAllowed] of cases) {
    assert.equal(isAccessAllowedFromContentPage(request, page), isAllowed, `${request} from ${page}`)
  }
  mock.timers.tick(15_000)
  assert.equal(isAccessAllowedFromContentPage('https://c/', viewer), false)
})
