import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FolderEntry } from '../../../messages/windows/fileChooser.ts'
import { matchesFilter, sortEntries, withExtension } from './fileOrder.ts'

const entry = (name: string, size: number, modified: number, isFolder = false): FolderEntry => ({
  name,
  path: `/${name}`,
  isFolder,
  isHidden: false,
  size,
  modified,
})

test('folders lead in every order, numbers in names count as numbers', () => {
  const entries = [
    entry('page 10', 1, 30),
    entry('page 9', 5, 10),
    entry('b', 4096, 40, true),
    entry('A', 4096, 20, true),
    entry('same size', 5, 50),
  ]
  const sorted = (key: 'name' | 'size' | 'modified', isDescending = false) =>
    sortEntries(entries, { key, isDescending }).map(({ name }) => name)
  assert.deepEqual(sorted('name'), ['A', 'b', 'page 9', 'page 10', 'same size'])
  assert.deepEqual(sorted('name', true), ['b', 'A', 'same size', 'page 10', 'page 9'])
  assert.deepEqual(sorted('size'), ['A', 'b', 'page 10', 'page 9', 'same size'])
  assert.deepEqual(sorted('size', true), ['b', 'A', 'page 9', 'same size', 'page 10'])
  assert.deepEqual(sorted('modified', true), ['b', 'A', 'same size', 'page 10', 'page 9'])
})

test('a chosen type says which files show and which ending a new name gets', () => {
  const pictures = { name: 'Pictures', extensions: ['png', 'tar.gz'] }
  const all = { name: 'All files', extensions: ['*'] }
  assert.equal(matchesFilter('A.PNG', pictures), true)
  assert.equal(matchesFilter('png', pictures), false)
  assert.equal(matchesFilter('anything', all), true)
  assert.equal(matchesFilter('anything', undefined), true)
  assert.equal(withExtension('holiday', pictures), 'holiday.png')
  assert.equal(withExtension('holiday.Png', pictures), 'holiday.Png')
  assert.equal(withExtension('backup.tar.gz', pictures), 'backup.tar.gz')
  assert.equal(withExtension('notes', all), 'notes')
})
