import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type ExtensionHost, extensionErrors, listExtensions, reloadExtension } from './extensionTools.ts'

const old = { message: 'Oops', source: 'popup', time: 0, url: 'popup.js', line: 3, count: 2 }

function hostOfOne(): ExtensionHost {
  const summary = { id: 'abc', name: 'Tool', version: '1.0', path: '/code', enabled: true, loaded: false }
  const extension = { ...summary, source: 'unpacked' as const, errors: [old], warnings: ['Old manifest'] }
  return {
    list: async () => ({
      developerMode: true,
      runtime: 'basic',
      runtimeError: 'broken',
      extensions: [extension],
    }),
    errors: async id => (id === 'abc' ? extension : null),
    async reload(id) {
      extension.errors.push({ ...old, time: Date.now() })
      return { ok: id === 'abc' }
    },
  }
}

test('extensions are listed, and their errors fenced', async () => {
  assert.equal(
    await listExtensions(hostOfOne()),
    'Developer mode: on. Runtime: basic (broken).\nabc  Tool 1.0  on, failed to load  unpacked (/code)  errors: 1  warnings: 1',
  )
  assert.deepEqual((await extensionErrors(hostOfOne(), { id: 'abc' })).split('\n').slice(2), [
    '1970-01-01T00:00:00.000Z  [popup] Oops  (popup.js:3)  x2',
    'warning: Old manifest',
    '</untrusted_data>',
  ])
  await assert.rejects(extensionErrors(hostOfOne(), { id: 'x' }), {
    message: 'No extension with id x. Use ext_list.',
  })
})

test('a reload tells new errors from older ones', async () => {
  assert.match(
    await reloadExtension(hostOfOne(), { id: 'abc' }),
    /^Reloaded\. 1 new error\(s\) since the reload \(1 older error\(s\) from before it\); call ext_errors for details\. /,
  )
  await assert.rejects(reloadExtension(hostOfOne(), { id: 'x' }), { message: 'Reload failed.' })
})
