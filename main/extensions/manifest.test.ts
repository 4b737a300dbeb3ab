import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bestIcon, localizer, permissionsOf, permissionText } from './manifest.ts'

test('a name comes from the nearest locale that has it, in any letter case', () => {
  const files: Record<string, string> = {
    '_locales/de_AT/messages.json': '{ broken',
    '_locales/de/messages.json': '{ "NAME": { "message": "Deutsch" } }',
    '_locales/en/messages.json':
      '{ "name": { "message": "English" }, "other": { "message": "Ot\u202eher" } }',
  }
  const translate = localizer({ default_locale: 'en' }, path => files[path] ?? null, 'de-AT')
  assert.deepEqual(['__MSG_name__', '__MSG_other__', '__MSG_none__'].map(translate), [
    'Deutsch',
    'Other',
    '__MSG_none__',
  ])
})

test('permissions in plain words', () => {
  const sites = [...'abcdefg'].map(name => `https://${name}.com/*`)
  const cases: [manifest: Record<string, unknown>, lines: string[]][] = [
    [
      { permissions: ['tabs', '<all_urls>', 'toString'] },
      ['Read and change all your data on all websites', 'Read your browsing history'],
    ],
    [
      { host_permissions: ['http://a.com/x'], content_scripts: [{ matches: sites }] },
      ['Read and change your data on a.com, b.com, c.com, d.com, e.com and 2 more sites'],
    ],
  ]
  for (const [manifest, lines] of cases) assert.deepEqual(permissionText(permissionsOf(manifest)), lines)
})

test('the icon is the smallest that is large enough, else the largest', () => {
  assert.deepEqual(
    [8, 48, 256].map(size => bestIcon({ 128: 'large', 16: 'small' }, size)),
    ['small', 'large', 'large'],
  )
})
