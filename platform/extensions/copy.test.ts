import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { makeCopy } from './copy.ts'
import { convertManifest } from './manifest.ts'

const convert = (manifest: Record<string, unknown>) => convertManifest(manifest, Buffer.from('key'), '')

test('the copy follows links, passes over broken ones and circles, and is made anew only after a change', async t => {
  const root = mkdtempSync(join(tmpdir(), 'corvella-copy-'))
  t.after(() => rmSync(root, { recursive: true }))
  const [source, copy] = [join(root, 'source'), join(root, 'copy')]
  mkdirSync(join(source, '_metadata'), { recursive: true })
  for (const file of [join(source, '_metadata/x'), join(root, 'library.js')]) writeFileSync(file, '1')
  symlinkSync('../library.js', join(source, 'linked.js'))
  symlinkSync('nowhere', join(source, 'broken.js'))
  symlinkSync('.', join(source, 'circle'))

  await makeCopy(source, copy, convert({}))
  assert.deepEqual(readdirSync(copy).sort(), ['corvella-host.html', 'linked.js', 'manifest.json'])
  writeFileSync(join(copy, 'mark'), '')
  await makeCopy(source, copy, convert({}))
  assert.ok(existsSync(join(copy, 'mark')))
  writeFileSync(join(root, 'library.js'), '22')
  await makeCopy(source, copy, convert({}))
  assert.ok(!existsSync(join(copy, 'mark')))
})

test('the engine gets nothing with which an extension would reach our windows or files', () => {
  const { manifest, warnings } = convert({
    manifest_version: 2,
    permissions: ['storage', 'tabs', 'debugger', '<all_urls>', 'file:///*'],
    optional_permissions: ['management', 'nativeMessaging'],
    commands: { steal: {} },
  })
  assert.deepEqual(
    [manifest.permissions, manifest.host_permissions, manifest.commands],
    [['storage'], ['*://*/*'], undefined],
  )
  assert.equal(warnings.length, 2)
})
