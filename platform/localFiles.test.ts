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

async function serve(name: string, Range?: string) {
  const url = toLocalAddress(pathToFileURL(join(folder, name)).href)
  const verdict = await serveLocalFile({ url, headers: Range ? { Range } : {} } as PageRequest)
  return verdict.action === 'answer' ? verdict : undefined
}

test('a local file has its type, and one that can run scripts an origin of its own', async () => {
  const kinds = {
    'a.HTM': ['text/html', true],
    'a.xml': ['text/xml; charset=utf-8', true],
    'a.svg': ['image/svg+xml', true],
    'a.txt': ['text/plain; charset=utf-8', false],
    'a.mjs': ['text/javascript; charset=utf-8', false],
    'a.mp4': ['video/mp4', false],
  }
  for (const [name, expected] of Object.entries(kinds)) {
    writeFileSync(join(folder, name), '')
    const { headers = {} } = (await serve(name)) ?? {}
    assert.deepEqual([headers['Content-Type'], 'Content-Security-Policy' in headers], expected, name)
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
  for (const [range, expected] of Object.entries(pieces)) {
    const answer = await serve('film.mp4', range)
    assert.deepEqual([answer?.status, answer?.headers['Content-Range'], String(answer?.body)], expected)
  }
})
