import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { detect } from './profiles.ts'

test('Firefox is found in its old and in its new folder', { skip: process.platform !== 'linux' }, t => {
  const home = mkdtempSync(join(tmpdir(), 'corvella-home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const folders = { old: '.mozilla', usual: '.config/mozilla', chosen: 'elsewhere/mozilla' }
  for (const [name, folder] of Object.entries(folders)) {
    const firefox = join(home, folder, 'firefox')
    mkdirSync(join(firefox, 'p'), { recursive: true })
    writeFileSync(join(firefox, 'profiles.ini'), `[Profile0]\nName=${name}\nPath=p`)
    writeFileSync(join(firefox, 'p/places.sqlite'), '')
  }
  const foundWith = (config: string) => {
    Object.assign(process.env, { HOME: home, XDG_CONFIG_HOME: config })
    return detect().flatMap(({ profiles }) => profiles.map(({ name }) => name))
  }
  assert.deepEqual(foundWith(''), ['old', 'usual'])
  assert.deepEqual(foundWith(join(home, 'elsewhere')), ['old', 'chosen'])
})
