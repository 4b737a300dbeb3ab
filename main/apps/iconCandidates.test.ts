import assert from 'node:assert/strict'
import { test } from 'node:test'
import { iconCandidates } from './iconCandidates.ts'

const PAGE = 'https://site.example/app/'

const names = (addresses: string[]) => addresses.map(address => address.slice(address.lastIndexOf('/') + 1))
const ofManifest = (sizes: number[]) => sizes.map(size => ({ src: `${PAGE}${size}`, size }))
const link = (name: string, sizes = '', touch = false) => ({ src: PAGE + name, sizes, touch })

test("the icon nearest to the wanted size comes first, the manifest's before the page's", () => {
  assert.deepEqual(names(iconCandidates(ofManifest([32, 96, 512, 1024, 192]), [], PAGE)), [
    '192',
    '512',
    '1024',
    '96',
    '32',
    'favicon.ico',
  ])
  const links = [link('plain'), link('large', '16x16 256x256'), link('touch', '', true), link('plain')]
  assert.deepEqual(names(iconCandidates(ofManifest([16]), links, PAGE)), [
    '16',
    'large',
    'touch',
    'plain',
    'favicon.ico',
  ])
})

test('addresses that are too long or no web addresses are left out', () => {
  const long = `data:image/png;base64,${'A'.repeat(600_000)}`
  const links = [link('x'.repeat(2048)), { src: long, sizes: '', touch: false }]
  const local = { src: 'file:///etc/passwd', size: 256 }
  assert.deepEqual(names(iconCandidates([local], links, PAGE)), ['favicon.ico'])
})
