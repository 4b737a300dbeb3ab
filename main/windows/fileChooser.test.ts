import assert from 'node:assert/strict'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { FileChooserRequest } from '../../messages/windows/fileChooser.ts'
import { chooseToOpen, chooseToSave, fileChooser } from './fileChooser.ts'

const folder = mkdtempSync(join(tmpdir(), 'chooser-'))
mkdirSync(join(folder, 'photos'))
writeFileSync(join(folder, 'a #1.html'), 'four')
writeFileSync(join(folder, '.hidden'), '')
after(() => rmSync(folder, { recursive: true }))

/** Runs the questions of a window while its chooser is open. */
async function whileOpen(
  ask: (session: string, request: FileChooserRequest) => Promise<void>,
): Promise<string> {
  let session = ''
  await chooseToOpen({ defaultPath: folder }, async request => {
    session = request.session
    await ask(session, request)
    return []
  })
  return session
}

test('folders are read only for a chooser that is open', async () => {
  const closed = await whileOpen(async session => {
    const listing = await fileChooser.listFolder({ session, path: folder })
    const shown = listing.entries.map(({ name, isFolder, isHidden, size }) => [
      name,
      isFolder,
      isHidden,
      isFolder || size,
    ])
    assert.deepEqual(shown, [
      ['.hidden', false, true, 0],
      ['a #1.html', false, false, 4],
      ['photos', true, false, true],
    ])
    assert.equal(listing.crumbs.at(-1)?.path, folder)
    assert.equal(listing.crumbs.length, folder.split('/').length)
  })
  for (const session of [closed, '', 'guess']) {
    const closedChooser = { message: 'This file chooser is closed.' }
    await assert.rejects(fileChooser.listFolder({ session, path: folder }), closedChooser)
    await assert.rejects(fileChooser.findPath({ session, folder, text: 'photos' }), closedChooser)
    await assert.rejects(fileChooser.createFolder({ session, folder, name: 'new' }), closedChooser)
  }
})

test('a typed path is read as seen from the folder', async () => {
  await whileOpen(async session => {
    const find = async (text: string) => {
      const { path, is } = await fileChooser.findPath({ session, folder, text })
      return [path.replace(folder, '…'), is]
    }
    assert.deepEqual(await find('photos'), ['…/photos', 'folder'])
    assert.deepEqual(await find('photos/../a #1.html'), ['…/a #1.html', 'file'])
    assert.deepEqual(await find('new.txt'), ['…/new.txt', 'nothing'])
    assert.deepEqual(await find('no/such/new.txt'), ['…/no/such/new.txt', 'nowhere'])
    assert.deepEqual(await find('/'), ['/', 'folder'])
    assert.equal((await find('~'))[1], 'folder')
    await assert.rejects(find('x'.repeat(256)), { message: 'This name is too long.' })
  })
})

test('a new folder lies in the shown one, and a failure says why', async () => {
  await whileOpen(async session => {
    const create = (name: string) => fileChooser.createFolder({ session, folder, name })
    assert.equal(await create('drafts'), join(folder, 'drafts'))
    await assert.rejects(create('drafts'), { message: '“drafts”: the name is taken.' })
    for (const name of ['', ' ', '.', '..', '../out', 'a/b'])
      await assert.rejects(create(name), /can't be the name/)
    const missing = fileChooser.listFolder({ session, path: join(folder, 'gone') })
    await assert.rejects(missing, { message: `“${join(folder, 'gone')}”: it does not exist.` })
  })
})

test('a default path is a folder, a file to be, or a name, of which the next free one is offered', async () => {
  const startOf = async (defaultPath: string) => {
    let start: unknown
    await chooseToSave({ defaultPath }, async request => {
      start = [request.folder, request.name]
      return [join(folder, 'photos', 'last.png')]
    })
    return start
  }
  assert.deepEqual(await startOf(folder), [folder, ''])
  assert.deepEqual(await startOf(join(folder, 'new.html')), [folder, 'new.html'])
  assert.deepEqual(await startOf(join(folder, 'a #1.html')), [folder, 'a #1 (2).html'])
  assert.deepEqual(await startOf('only a name'), [join(folder, 'photos'), 'only a name'])
  assert.deepEqual(await startOf(join(folder, 'gone', 'new.html')), [join(folder, 'photos'), 'new.html'])
})

test('saving and opening each begin where that was done last, as long as the folder is there', async () => {
  const chosenIn = (name: string) => async (request: FileChooserRequest) => {
    starts.push(request.folder)
    return [join(folder, name, 'file')]
  }
  const starts: string[] = []
  for (const name of ['saved', 'opened']) mkdirSync(join(folder, name))
  await chooseToSave({}, chosenIn('saved'))
  await chooseToOpen({}, chosenIn('opened'))
  await chooseToSave({}, chosenIn('saved'))
  await chooseToOpen({}, chosenIn('opened'))
  assert.deepEqual(starts.slice(2), [join(folder, 'saved'), join(folder, 'opened')])
  rmSync(join(folder, 'saved'), { recursive: true })
  await chooseToSave({}, chosenIn('opened'))
  assert.ok(existsSync(starts.at(-1)!))
})

test('a name that is too long for a file is cut between two characters, before its ending', async () => {
  const nameFor = async (defaultPath: string) => {
    let name = ''
    await chooseToSave({ defaultPath }, async request => {
      name = request.name
      return []
    })
    return name
  }
  assert.equal(await nameFor(`${'報'.repeat(100)}.pdf`), `${'報'.repeat(78)}.pdf`)
  assert.equal(await nameFor(`Dr. ${'x'.repeat(300)}`), `Dr. ${'x'.repeat(236)}`)
})

test('the answer is what was chosen, and a cancelled save has none', async () => {
  assert.equal(await chooseToSave({}, async () => []), undefined)
  assert.equal(await chooseToSave({}, async () => ['/a']), '/a')
  assert.deepEqual(await chooseToOpen({ properties: ['openDirectory'] }, async () => ['/a', '/b']), [
    '/a',
    '/b',
  ])
})
