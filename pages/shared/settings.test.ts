import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PostedNotice, PostedRequest } from '../../messages/internalPages.ts'

const asked: PostedRequest[] = []
let deliver: (event: object) => void = () => {}
Object.assign(globalThis, {
  window: globalThis,
  location: { origin: 'https://app' },
  addEventListener: (_type: string, listener: typeof deliver) => {
    deliver = listener
  },
  postMessage: (request: PostedRequest) => asked.push(request),
})
const tell = (notice: PostedNotice, origin = 'https://app') =>
  deliver({ source: globalThis, origin, data: notice })

const { settings } = await import('./settings.ts')

test('a page gets its settings, and hears of the ones that change', () => {
  const seen: unknown[] = []
  settings.listen('a', value => seen.push(value))
  settings.get('b', value => seen.push(value))
  assert.deepEqual(asked, [{ message: 'getSettingsData' }])
  assert.deepEqual(seen, [])

  tell({ message: 'receiveSettingsData', settings: { a: 'stranger' } }, 'https://example.com')
  assert.deepEqual(seen, [])
  tell({ message: 'receiveSettingsData', settings: { a: 1, b: 2 } })
  assert.deepEqual(seen, [2, 1])
  tell({ message: 'receiveSettingsData', settings: { a: 1, b: 3 } })
  tell({ message: 'receiveSettingsData', settings: { b: 3 } })
  assert.deepEqual(seen, [2, 1, undefined])
})

test('a list that left before an own change does not undo it', () => {
  const seen: unknown[] = []
  settings.listen('keyMap', value => seen.push(value))
  settings.set('keyMap', 'first')
  settings.set('keyMap', 'second')
  tell({ message: 'receiveSettingsData', settings: { keyMap: 'first' } })
  tell({ message: 'settingSaved', key: 'keyMap' })
  tell({ message: 'receiveSettingsData', settings: { keyMap: 'first', other: 1 } })
  assert.deepEqual(seen, [undefined, 'first', 'second'])

  tell({ message: 'settingSaved', key: 'keyMap' })
  tell({ message: 'receiveSettingsData', settings: { keyMap: 'from another window' } })
  assert.deepEqual(seen.at(-1), 'from another window')
})
