import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { InstallQuestion } from '../../../messages/extensions.ts'
import type { NativeWindow } from '../../../platform/windows/nativeWindow.ts'
import { askConfirm } from './confirm.ts'

const FACTS = { id: 'a'.repeat(32), name: 'Any' } as InstallQuestion

/** A window whose user does as told; it notes what is taken back. */
function windowWith(answer: () => Promise<unknown>, withdrawn: unknown[] = []): NativeWindow {
  const ask = (_: string, { requestId }: InstallQuestion) => {
    assert.match(requestId, /^ext-\d+-[0-9a-f]{12}$/)
    return answer()
  }
  return { ask, focus: async () => {}, send: (...args: unknown[]) => withdrawn.push(args) } as never
}

test('only a plain yes of an open window counts', async () => {
  const answers = [async () => true, async () => false, async () => 'yes', () => Promise.reject(new Error())]
  assert.deepEqual(await Promise.all(answers.map(answer => askConfirm(windowWith(answer), FACTS))), [
    true,
    false,
    false,
    false,
  ])
  assert.equal(await askConfirm(undefined, FACTS), false)
})

test('a question that nobody answers is taken back after five minutes', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] })
  const withdrawn: [string, string][] = []
  const asked = askConfirm(
    windowWith(() => new Promise(() => {}), withdrawn),
    FACTS,
  )
  t.mock.timers.tick(299_999)
  await Promise.resolve()
  assert.deepEqual(withdrawn, [])
  t.mock.timers.tick(1)
  assert.equal(await asked, false)
  assert.equal(withdrawn[0]?.[0], 'extensions:withdrawQuestion')
})
