import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Extension } from '../extension.ts'
import { canAccessPage, canSeeUrl, grantActiveTab, openableUrl } from './access.ts'

const ID = 'a'.repeat(32)
const made = (manifest: object) => new Extension(ID, '/nowhere', { manifest_version: 3, ...manifest })

test('who may see a page, and who may act in it', () => {
  const all = { permissions: ['tabs', 'activeTab'], host_permissions: ['<all_urls>'] }
  const cases: [manifest: object, url: string, sees: boolean, acts: boolean][] = [
    [{ permissions: ['tabs'] }, 'https://a.com/', true, false],
    [{ permissions: ['activeTab'] }, 'https://a.com/', true, true],
    [{ host_permissions: ['https://a.com/*'] }, 'https://b.com/', false, false],
    [{ permissions: ['<all_urls>'] }, 'https://a.com/', false, false],
    [{ permissions: ['<all_urls>'], manifest_version: 2 }, 'https://a.com/', true, true],
    [all, 'view-source:https://a.com/', true, false],
    [all, `chrome-extension://${'b'.repeat(32)}/`, true, false],
    ...[
      'file:///a',
      'view-source:file:///a',
      'zuli://app/',
      'https://app.zuli.invalid/',
      'blob:https://app.zuli.invalid/1',
    ].map((url): (typeof cases)[number] => [all, url, false, false]),
  ]
  for (const [manifest, url, sees, acts] of cases) {
    const ext = made(manifest)
    grantActiveTab(ext, 1)
    assert.deepEqual(
      [canSeeUrl(ext, 1, url), canAccessPage(ext, 1, url)],
      [sees, acts],
      `${JSON.stringify(manifest)} ${url}`,
    )
  }
})

test('what an extension may open', () => {
  const ext = made({})
  assert.deepEqual(
    ['http://a.com', 'about:blank', 'a.html'].map(url => openableUrl(ext, url)),
    ['http://a.com/', 'about:blank', `${ext.url}a.html`],
  )
  for (const url of ['data:,x', 'about:blank#x', ' javascript:1', `//${'b'.repeat(32)}/`]) {
    assert.throws(() => openableUrl(ext, url), /Extensions cannot open "[\w-]+:" addresses/)
  }
})
