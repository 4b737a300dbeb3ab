import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keepFeatures } from './featurePolicy.ts'

const html = { name: 'content-type', value: 'text/html; charset=utf-8' }

test('a page keeps what it may use to itself, and a private one lacks what the engine would lend it', () => {
  const own = 'camera=(self), microphone=(self), geolocation=(self), midi=(self), clipboard-read=(self)'
  const cases: [asked: string | undefined, isPrivate: boolean, expected: string][] = [
    [undefined, false, own],
    [undefined, true, own.replace('midi=(self), clipboard-read=(self)', 'midi=(), clipboard-read=()')],
    ['geolocation=*, camera=(self "https://other.test"), midi=self', false, own],
    ['fullscreen=(), geolocation=()', false, own.replace('geolocation=(self)', 'geolocation=()')],
    ['camera=("https://other.test")', false, own.replace('camera=(self)', 'camera=()')],
  ]
  for (const [asked, isPrivate, expected] of cases) {
    const headers = [html, ...(asked ? [{ name: 'permissions-policy', value: asked }] : [])]
    assert.deepEqual(
      keepFeatures(headers, isPrivate),
      [...headers, { name: 'Permissions-Policy', value: expected }],
      asked,
    )
  }
  assert.equal(keepFeatures([{ name: 'Content-Type', value: 'application/pdf' }], false), undefined)
})
