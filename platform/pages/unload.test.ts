import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import type { FromFrame } from '../inPage/wire.ts'
import { Session } from '../protocol/session.ts'
import type { FrameDocument, Frames } from './frames.ts'
import type { LivePage } from './livePage.ts'
import { interruptIfHung, notePrinting, unload } from './unload.ts'

test('a page that prints is not waited for, as it stands still until its dialog has gone', async () => {
  const neverAnswers = new Session()
  const main = {} as FrameDocument
  const frames = Object.assign(new EventEmitter(), {
    main,
    all: () => [main],
    sessions: () => [neverAnswers],
  }) as unknown as Frames & EventEmitter
  const page = { guest: { session: neverAnswers }, frames } as LivePage
  notePrinting(frames)

  const unloading = unload(page, async () => false)
  frames.emit('message', { type: 'print', isOpen: true } satisfies FromFrame, main)
  await unloading
  await unload(page, async () => false)
})

test('the scripts that begin the next page are not ended with those of the one before', async () => {
  const sent: string[] = []
  const session: Session = new Session({
    nextCall: () => sent.length,
    write(message) {
      const { id, method } = message as { id: number; method: string }
      sent.push(method)
      queueMicrotask(() => session.settle(id, undefined, 'Inspected target navigated or closed'))
    },
  })
  await interruptIfHung(session, async () => false)
  assert.deepEqual(sent, ['Runtime.evaluate'])
})
