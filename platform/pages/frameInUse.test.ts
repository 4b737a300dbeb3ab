import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FrameInUse } from './frameInUse.ts'
import type { FrameDocument } from './frames.ts'
import type { LivePage } from './livePage.ts'

test('the keyboard returns to the last frame that the user has pressed in, though the loss of another was not told', async () => {
  const documents = ['top', 'one', 'two'].map(
    frameId => ({ frameId, isMainFrame: frameId === 'top' }) as FrameDocument,
  )
  const [main, one, two] = documents as [FrameDocument, FrameDocument, FrameDocument]
  const live = {
    guest: { id: 'guest', window: { evaluate: async () => 'other' } },
    frames: {
      main,
      byId: (id: string) => documents.find(({ frameId }) => frameId === id),
      send() {},
      ask: async () => false,
    },
  } as unknown as LivePage
  const inUse = new FrameInUse(live)
  for (const frame of [one, two]) {
    inUse.onPress(frame)
    inUse.onFocus(frame, true)
  }
  inUse.onFocus(two, false)
  inUse.onFocus(main, true)
  assert.equal(await inUse.settled(), two)
})
