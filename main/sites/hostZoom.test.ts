import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakePage, fileWith } from '../../test/support/fakePage.ts'
import { keepHostZoom } from './hostZoom.ts'

test('a page gets the stored factor of its host if that is a sound one, and else 100 %', () => {
  const hosts = { 'a.example': 1.234, 'large.example': 6, 'text.example': '2', 'under_score.example': 2 }
  const zoom = keepHostZoom(fileWith({ version: 1, hosts }), () => {})
  const factors = {
    'https://a.example:8443/page': 1.23,
    'https://large.example/': 1,
    'https://text.example/': 1,
    'https://under_score.example/': 1,
    'http://constructor/': 1,
  }
  for (const [url, factor] of Object.entries(factors)) {
    const page = Object.assign(fakePage(url), { zoomFactor: 3 })
    zoom.apply(page)
    assert.equal(page.zoomFactor, factor, url)
  }
})

test('a local file keeps its zoom over a reload, although nothing is stored for it', () => {
  const zoom = keepHostZoom(fileWith({}), () => {})
  const page = Object.assign(fakePage('file:///notes.html#end'), { zoomFactor: 2 })
  zoom.remember(page)
  zoom.apply(Object.assign(page, { url: 'file:///notes.html' }))
  assert.equal(page.zoomFactor, 2)
})
