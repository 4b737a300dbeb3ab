import assert from 'node:assert/strict'
import { test } from 'node:test'
import { documentOfViewer, PDF_VIEWER, READER, viewerAddress } from './addresses.ts'

test('only a viewer names a document, and only one of the web or of this computer', () => {
  const whole = 'https://a.example/b?c=1&url=d#e'
  const query = `?url=${encodeURIComponent(whole)}`
  const cases: [page: string, shown?: string][] = [
    [viewerAddress(PDF_VIEWER, whole), whole],
    [viewerAddress(READER, 'file:///a%20b.html'), 'file:///a%20b.html'],
    [READER],
    [viewerAddress(READER, 'javascript:1')],
    [viewerAddress(READER, 'zuli://app/pages/settings/index.html')],
    [viewerAddress(READER, 'https://File.zuli.invalid./etc/passwd')],
    [`zuli://app/pages/error/index.html${query}`],
    [`${READER}/../../pages/about/index.html${query}`],
    [`https://app/reader/index.html${query}`],
  ]
  for (const [page, shown] of cases) assert.equal(documentOfViewer(page)?.href, shown, page)
})
