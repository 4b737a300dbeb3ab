import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { serveLocalFile, toLocalAddress } from './localFiles.ts'
import type { PageRequest } from './requests.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-files-'))
after(() => rmSync(folder, { recursive: true }))

const addressOf = (name: string) => toLocalAddress(pathToFileURL(join(folder, name)).href)

async function ask(url: string, type: PageRequest['type'], headers: PageRequest['headers'] = {}) {
  const verdict = await serveLocalFile({ url, type, headers } as PageRequest)
  return verdict.action === 'answer' ? verdict : undefined
}

test('a local file has its type, and one that can run scripts may call the servers of this computer', async () => {
  const kinds = {
    'a.HTM': ['text/html', true],
    'a.xml': ['text/xml; charset=utf-8', true],
    'a.svg': ['image/svg+xml', true],
    'a.txt': ['text/plain; charset=utf-8', false],
    'a.mjs': ['text/javascript; charset=utf-8', false],
    'a.mp4': ['video/mp4', false],
    'a.ts': ['text/plain; charset=utf-8', false],
    Makefile: ['text/plain; charset=utf-8', false],
  }
  for (const [name, expected] of Object.entries(kinds)) {
    writeFileSync(join(folder, name), '')
    const { headers, isLocal } = (await ask(addressOf(name), 'Document'))!
    assert.deepEqual([headers['Content-Type'], isLocal], expected, name)
  }
})

test('a page is alone on its host, and all else comes from another one', async () => {
  for (const name of ['page #1.html', 'other.html']) writeFileSync(join(folder, name), name)
  const page = addressOf('page #1.html')
  const beside = new URL('other.html', page).href
  assert.equal(String((await ask(page, 'Document'))?.body), 'page #1.html')
  assert.equal((await ask(beside, 'Document'))?.headers.Location, addressOf('other.html'))

  const places = new Set([page, addressOf('other.html')].map(address => new URL(address).origin))
  for (const [url, type] of [
    [page, 'Fetch'],
    [beside, 'Script'],
  ] as const) {
    const { status, headers } = (await ask(url, type))!
    const { origin } = new URL(headers.Location!)
    assert.deepEqual([status, places.has(origin)], [307, false])
    assert.equal((await ask(headers.Location!, type))?.status, 200)
  }
})

test('a film comes in the pieces that are asked for', async () => {
  writeFileSync(join(folder, 'film.mp4'), '0123456789')
  const pieces = {
    'bytes=2-4': [206, 'bytes 2-4/10', '234'],
    'bytes=7-': [206, 'bytes 7-9/10', '789'],
    'bytes=8-99': [206, 'bytes 8-9/10', '89'],
    'bytes=10-': [200, undefined, '0123456789'],
  }
  for (const [Range, expected] of Object.entries(pieces)) {
    const answer = await ask(addressOf('film.mp4'), 'Document', { Range })
    assert.deepEqual([answer?.status, answer?.headers['Content-Range'], String(answer?.body)], expected)
  }
})
