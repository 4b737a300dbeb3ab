import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import sharp from 'sharp'
import { runProfile } from '../util/program.ts'
import { makeShortcut, removeShortcut, safeFileName } from './shortcuts.ts'
import { type InstalledApp, openAppStore } from './store.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-shortcuts-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
process.env.CORVELLA_TEST_SHORTCUT_DIR = folder
runProfile({ id: 'work', base: folder, isGuest: false, isDefault: false, dir: folder })

const store = openAppStore(folder)
const app = { id: '0123456789abcdef', name: 'Müller: Mail', icon: true } as InstalledApp
const other = { ...app, id: 'f'.repeat(16), icon: false }

test('other programs read the shortcut as it was meant', async () => {
  await store.writeIcon(
    app.id,
    'png',
    await sharp({ create: { width: 64, height: 64, channels: 3, background: 'red' } })
      .png()
      .toBuffer(),
  )
  const path = await makeShortcut(store, app, 'desktop')
  assert.equal(path, join(folder, 'Desktop/Müller Mail.lnk'))
  const text = execFileSync('lnkinfo', [path], { encoding: 'utf8' })
  const field = (name: string) => new RegExp(`^\\s*${name}\\s*: (.*)$`, 'm').exec(text)?.[1]
  assert.equal(field('Description'), 'Müller: Mail (Corvella app)')
  assert.equal(field('Local path'), process.execPath)
  assert.match(field('Command line arguments')!, /^".*main\.js" --profile=work --app-id=0123456789abcdef$/)
  assert.equal(field('Icon location'), join(folder, 'appIcons/0123456789abcdef.ico'))
  // That program does not print the properties.
  assert.ok(readFileSync(path).includes(Buffer.from('Corvella.App.0123456789abcdef\0', 'utf16le')))
})

test('only shortcuts that still start the app are removed', async () => {
  const first = (await makeShortcut(store, app, 'startMenu'))!
  const second = (await makeShortcut(store, other, 'startMenu'))!
  assert.match(second, /StartMenu\/Müller Mail \(2\)\.lnk$/)
  assert.equal(await removeShortcut(app, second), false)
  assert.equal(await removeShortcut(app, join(folder, 'installedApps.json')), false)
  assert.equal(await removeShortcut(app, first), true)
  assert.equal(await removeShortcut(app, first), true)

  const inner = join(folder, 'Desktop/inner')
  mkdirSync(inner)
  const moved = join(inner, 'Müller Mail.lnk')
  renameSync(join(folder, 'Desktop/Müller Mail.lnk'), moved)
  assert.equal(await removeShortcut(app, moved), false)
  assert.equal(existsSync(moved), true)

  assert.equal(await removeShortcut(other, second), true)
  assert.deepEqual(readdirSync(folder).includes('StartMenu'), false)
})

test('a name becomes one that Windows takes for a file', () => {
  const cases = {
    Con: 'App Con',
    'con.notes': 'App con.notes',
    COM1: 'App COM1',
    Console: 'Console',
    '::??': 'Corvella app',
    'a/b\\c |  d...': 'a b c d',
    ['x'.repeat(80)]: 'x'.repeat(60),
  }
  for (const [name, file] of Object.entries(cases)) assert.equal(safeFileName(name), file)
})
