import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import type { KeyInput } from '../../messages/tabs/pageEvents.ts'
import { ENTER } from '../../messages/windows/keys.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { noteEnter } from '../windows/realEnter.ts'
import type { FrameDocument } from './frames.ts'
import type { LivePage } from './livePage.ts'
import { FrameMessages } from './messages.ts'
import type { Navigation } from './navigation.ts'
import type { PageView } from './pageView.ts'
import type { Questions } from './questions.ts'

/** It takes every focus. */
const window = { evaluate: async () => 'other', setGuestFocus() {} } as unknown as NativeWindow

/** Its frames hear nothing. */
function messagesOf(documents: FrameDocument[], tellAtOnce = (..._: unknown[]) => {}): FrameMessages {
  const live = {
    guest: { id: 'guest', window, async command() {} },
    frames: {
      main: documents[0],
      byId: (id: string) => documents.find(({ frameId }) => frameId === id),
      on() {},
      takeSaid: () => [],
      send() {},
      ask: async () => false,
    },
  } as unknown as LivePage
  const navigation = { tell() {}, tellAtOnce } as unknown as Navigation
  return new FrameMessages({ setControlHeld() {} } as unknown as PageView, live, navigation, {} as Questions)
}

test('the keyboard returns to the frame that the user pressed in last, after another has lost it to a program', async () => {
  const documents = ['top', 'one', 'two'].map(
    frameId => ({ frameId, isMainFrame: frameId === 'top' }) as FrameDocument,
  )
  const [main, one, two] = documents as [FrameDocument, FrameDocument, FrameDocument]
  const messages = messagesOf(documents)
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

test("the user's shortcut counts while a program types in the page, and the program's keys do not", () => {
  const document = { frameId: 'top', isMainFrame: true } as FrameDocument
  const heard: string[] = []
  const messages = messagesOf([document], (_, input) => heard.push((input as KeyInput).key))
  const press = (key: string, control: boolean) => {
    const held = { alt: false, shift: false, control, meta: false }
    const input = { type: 'keyDown' as const, key, code: '', isAutoRepeat: false, at: 0, ...held }
    messages.receive({ type: 'key', input }, document)
  }
  messages.isRemoteControlled = true
  messages.programsTyping = { key: '2' }
  press('2', false)
  press('Control', true)
  press('2', true)
  assert.deepEqual(heard, ['Control', '2'])
})

test('a page hands on what was typed for the interface, but Enter only once the user has really pressed it', async () => {
  const document = { frameId: 'top', isMainFrame: true } as FrameDocument
  const handedOn: unknown[] = []
  const messages = messagesOf([document], (_, text) => handedOn.push(text))
  async function handOn(...texts: string[]): Promise<void> {
    for (const text of texts) messages.receive({ type: 'typedAhead', text }, document)
    await sleep(10)
  }
  await handOn('address', ENTER)
  assert.deepEqual(handedOn.splice(0), ['address'])
  noteEnter(window)
  await handOn(ENTER, ENTER)
  assert.deepEqual(handedOn, [ENTER])
})
