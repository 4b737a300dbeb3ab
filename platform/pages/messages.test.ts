import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FrameDocument } from './frames.ts'
import type { LivePage } from './livePage.ts'
import { FrameMessages } from './messages.ts'
import type { Navigation } from './navigation.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'

test('the keyboard returns to the frame that the user pressed in last, after another has lost it to a program', async () => {
  const documents = ['top', 'one', 'two'].map(
    frameId => ({ frameId, isMainFrame: frameId === 'top' }) as FrameDocument,
  )
  const [main, one, two] = documents as [FrameDocument, FrameDocument, FrameDocument]
  const live = {
    guest: { id: 'guest', window: { evaluate: async () => 'other', setGuestFocus() {} }, async command() {} },
    frames: {
      main,
      byId: (id: string) => documents.find(({ frameId }) => frameId === id),
      on() {},
      takeSaid: () => [],
      send() {},
      ask: async () => false,
    },
  } as unknown as LivePage
  const messages = new FrameMessages(
    {} as PageView,
    live,
    { tell() {}, tellAtOnce() {} } as unknown as Navigation,
    {} as Questions,
  )
  const press = (frame: FrameDocument) =>
    messages.receive({ type: 'press', isTouch: false, at: 0, isBesideProgram: false }, frame)
  const focus = (frame: FrameDocument, hasFocus: boolean) =>
    messages.receive({ type: 'focus', hasFocus }, frame)
  press(one)
  focus(one, true)
  messages.isRemoteControlled = true
  focus(one, false)
  messages.isRemoteControlled = false
  press(two)
  focus(two, true)
  focus(two, false)
  focus(main, true)
  assert.equal(await messages.afterMenu(), two)
})
