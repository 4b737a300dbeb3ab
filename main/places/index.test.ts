import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, mock, test } from 'node:test'
import { sourceWorker } from '../../test/support/placesWorker.ts'
import { nextEvent } from '../../test/support/wait.ts'
import { startPlaces } from './index.ts'

const url = 'https://a.example/'

let folder: string
before(() => {
  folder = mkdtempSync(join(tmpdir(), 'places-'))
})
after(() => rmSync(folder, { recursive: true }))

test('a visit that was answered is there after the program was killed', async () => {
  const program = `
    import { startPlaces } from '${new URL('./index.ts', import.meta.url)}'
    import { sourceWorker } from '${new URL('../../test/support/placesWorker.ts', import.meta.url)}'
    const places = startPlaces(${JSON.stringify(folder)}, { workerFile: sourceWorker })
    await places.request('updatePlace', { pageData: { url: '${url}' }, flags: { isNewVisit: true } })
    console.log('stored')`
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '--eval', program])
  await nextEvent(child.stdout, 'data')
  child.kill('SIGKILL')
  await nextEvent(child, 'exit')

  const places = startPlaces(folder, { workerFile: sourceWorker })
  const place = await places.request('getPlace', { pageData: { url } })
  assert.equal(place?.visitCount, 1)
  const last = places.request('updatePlace', { pageData: { url, title: 'Asked just before the end' } })
  await places.close()
  assert.equal(await last, null)
})

test('a second program is told that the history is in use', async () => {
  const first = startPlaces(folder, { workerFile: sourceWorker })
  await first.request('getAllPlaces', {})
  const notices = new EventEmitter()
  const second = startPlaces(folder, { workerFile: sourceWorker, onInUse: () => notices.emit('in use') })
  await nextEvent(notices, 'in use')
  await second.close()
  await first.close()
})

test('a service that breaks down fails what waits for it, and is started again', async () => {
  mock.method(console, 'error', () => {})
  const breakable = `
    import { parentPort } from 'node:worker_threads'
    parentPort.postMessage({ type: 'ready' })
    parentPort.on('message', ({ id, request }) => {
      if (!request) return parentPort.close()
      if (request.action === 'deleteAllHistory') throw new Error('broken')
      parentPort.postMessage({ type: 'answer', id, answer: [] })
    })`
  const places = startPlaces(folder, {
    workerFile: new URL(`data:text/javascript,${encodeURIComponent(breakable)}`),
  })
  await assert.rejects(places.request('deleteAllHistory', {}), /not available/)
  assert.deepEqual(await places.request('getAllPlaces', {}), [])
  await places.close()
  await assert.rejects(places.request('getAllPlaces', {}), /closed/)
})
