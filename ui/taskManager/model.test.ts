import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ProcessItem, ProcessRow, SnapshotAnswer } from '../../messages/taskManager.ts'
import { buildModel, fmtMem, nextSort, savedEstimate, sorted } from './model.ts'

const MB = 1024 * 1024
const tab = (tabId: string): ProcessItem => ({
  kind: 'tab',
  tabId,
  title: tabId,
  url: '',
  private: tabId === 'p',
})
const row = (pid: number, megabytes: number, ...items: ProcessItem[]) =>
  ({ key: `p${pid}-1`, pid, kind: items[0]?.kind, label: '', memory: megabytes * MB, items }) as ProcessRow
const answer = (rows: ProcessRow[], more: Partial<SnapshotAnswer> = {}) =>
  ({ rows, unplaced: [], lastSeen: {}, ...more }) as SnapshotAnswer

test('rows are named by their first tab, and those without a process sort as the smallest', () => {
  const worker: ProcessItem = { kind: 'worker', origin: 'https://w' }
  const rows = [row(7, 1, worker, tab('a'), tab('p')), row(9, 1, worker), row(8, 1, tab('s'))]
  const sleeping = [{ id: 's', title: '', url: 'https://s/' }]
  const model = buildModel(answer(rows, { unplaced: [worker] }), {
    get: () => undefined,
    selectedId: 'p',
    sleeping,
  })
  const byPid = nextSort({ col: 'memory', dir: 'ascending' }, 'pid')
  assert.deepEqual(
    sorted(model, byPid).map(({ name, sub }) => [name, sub]),
    [
      ['Service worker: https://w', ''],
      ['Tab: a', 'On screen · Private tab: p · Service worker: https://w'],
      ['Tab: https://s/', 'Sleeping, 0 MB'],
      ['Service worker: https://w', 'Its process is still being identified'],
    ],
  )
  assert.deepEqual(
    sorted(model, nextSort(byPid, 'pid')).map(({ pid }) => pid),
    [undefined, undefined, 7, 9],
  )
})

test('a sleeping tab counts as measured, else as the typical tab', () => {
  const shared = row(1, 900, tab('a'), tab('b'))
  const rows = [shared, row(2, 40, tab('c')), row(3, 60, tab('d'))]
  const estimate = savedEstimate(answer(rows, { lastSeen: { x: 100 * MB } }), ['x', 'y'])
  assert.deepEqual(estimate, { bytes: 150 * MB, known: 1, guessed: 1 })
  assert.equal(savedEstimate(answer([shared]), ['x']), undefined)
  assert.deepEqual(
    [9.94, 9.96, 0].map(size => fmtMem(size * MB)),
    ['9.9 MB', '10 MB', '0 MB'],
  )
})
