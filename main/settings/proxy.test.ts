import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { ProxySettings } from '../../platform/services/proxyRules.ts'
import { flushStores } from '../util/store.ts'
import { followProxySetting } from './proxy.ts'
import { settings } from './settings.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-proxy-'))
settings.initialize(folder)
after(async () => {
  await flushStores()
  rmSync(folder, { recursive: true })
})

test('the whole record decides, so that nothing of an earlier choice stays in force', () => {
  let inForce: ProxySettings | undefined
  followProxySetting(settings, {
    setProxy(wanted) {
      inForce = wanted
    },
  })
  assert.deepEqual(inForce, {})

  const record = { proxyRules: 'foo:80', proxyBypassRules: '*.a', pacScript: '' }
  for (const [type, expected] of [
    [1, { proxyRules: 'foo:80', proxyBypassRules: '*.a' }],
    [2, { pacScript: '' }],
    [0, {}],
  ] as const) {
    settings.set('proxy', { ...record, type })
    assert.deepEqual(inForce, expected)
  }
})
