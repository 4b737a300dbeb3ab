import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Engine } from './engine/engine.ts'
import { createRequestPipeline } from './requests.ts'

test('every document that the engine shows gets its headers, whatever status it comes with', async () => {
  const sent: unknown[] = []
  const listeners = new Map<string, (event: object) => void>()
  const browser = {
    on: (name: string, listener: (event: object) => void) => listeners.set(name, listener),
    tell: (...[method, { responseHeaders }]: [string, { responseHeaders?: object }]) =>
      sent.push(responseHeaders ?? method),
  }
  const requests = createRequestPipeline({ browser, on() {} } as unknown as Engine)
  const changed = [{ name: 'Changed', value: 'yes' }]
  requests.onDocument(() => changed)
  const location = { name: 'Location', value: '/next' }
  const cases: [status: number, headers: object[], expected: unknown][] = [
    [200, [], changed],
    [404, [], changed],
    [300, [location], changed],
    [302, [], changed],
    [302, [location], 'Fetch.continueRequest'],
  ]
  for (const [responseStatusCode, responseHeaders] of cases) {
    const request = { url: 'http://a.test/', method: 'GET', headers: {} }
    const answer = { resourceType: 'Document', responseStatusCode, responseHeaders }
    listeners.get('Fetch.requestPaused')?.({ requestId: 'id', frameId: 'frame', request, ...answer })
    await new Promise(setImmediate)
  }
  assert.deepEqual(
    sent,
    cases.map(([, , expected]) => expected),
  )
})
