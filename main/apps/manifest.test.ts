import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseManifest } from './manifest.ts'

const PAGE = 'https://site.example/app/page?tab=1'
const MANIFEST = 'https://cdn.example/site/manifest.json'

const parse = (manifest: unknown) => parseManifest(JSON.stringify(manifest), MANIFEST, PAGE)!

test('an app starts and stays on the site of its page', () => {
  const site = 'https://site.example'
  const cases: [manifest: object, startUrl: string, scope: string][] = [
    [{}, PAGE, `${site}/app/`],
    [
      { start_url: `${site}/app/index?a=1#top`, scope: `${site}/app` },
      `${site}/app/index?a=1`,
      `${site}/app`,
    ],
    [{ start_url: 'https://other.example/', scope: 'https://other.example/' }, PAGE, `${site}/app/`],
    // A relative address is one of the manifest's own server.
    [{ start_url: '/start', scope: '/' }, PAGE, `${site}/app/`],
    [{ start_url: `${site}/mail/`, scope: `${site}/app/` }, `${site}/mail/`, `${site}/mail/`],
    [{ start_url: 'javascript:alert(1)', scope: 5 }, PAGE, `${site}/app/`],
    [{ start_url: `${site}/${'x'.repeat(2048)}` }, PAGE, `${site}/app/`],
    [{ start_url: `${site}/a/b`, scope: `${site}/a/?${'x'.repeat(2048)}` }, `${site}/a/b`, `${site}/a/`],
  ]
  for (const [manifest, startUrl, scope] of cases) {
    const app = parse(manifest)
    assert.deepEqual([app.startUrl, app.scope], [startUrl, scope], JSON.stringify(manifest).slice(0, 100))
  }
})

test('icons are taken only if they are pictures for every purpose', () => {
  const svg = 'data:image/svg+xml,<svg/>'
  const { icons } = parse({
    icons: [
      { src: '/192.png', sizes: '48x48 192x192' },
      { src: 'drawing.svg?v=2' },
      { src: 'both.png', purpose: 'maskable any', sizes: '64x32' },
      { src: svg, sizes: 'any' },
      { src: 'masked.png', purpose: 'maskable' },
      { src: 'data:text/html,<script>' },
      { src: 'ftp://site.example/icon.png' },
      null,
    ],
  })
  assert.deepEqual(icons, [
    { src: 'https://cdn.example/192.png', size: 192 },
    { src: 'https://cdn.example/site/drawing.svg?v=2', size: 512 },
    { src: 'https://cdn.example/site/both.png', size: 32 },
    { src: svg, size: 512 },
  ])
})

test('what is no manifest gives none', () => {
  for (const text of ['', '{"name": "broken"', '[]', 'null', '"text"'])
    assert.equal(parseManifest(text, MANIFEST, PAGE), undefined, text)
})
