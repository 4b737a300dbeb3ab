import { timeOf } from '../shared/engineKeys.ts'
import { ENGINE_ORIGIN } from '../shared/origin.ts'
import { COMPOSITION } from '../shared/typing.ts'
import { watchContextMenu } from './contextMenu.ts'
import { followDrags } from './drags.ts'
import { tellOfFirstElement } from './firstElement.ts'
import { keepFocusOfFrame } from './frameFocus.ts'
import { watchHead } from './head.ts'
import { areKeysHeld, isUsersDoing, isUsersPress, watchHeldKeys } from './keyboardLoan.ts'
import { keepWheelFromEngine, watchKeys } from './keys.ts'
import { keepListeners } from './lastingListeners.ts'
import { askBeforeLeaving } from './leaving.ts'
import { receive, send } from './line.ts'
import { openLinksAsThePage } from './links.ts'
import { hasUnsavedWork, watchMemory } from './memory.ts'
import { tellOfOpenList } from './openList.ts'
import { relayPageWorld } from './pageWorld.ts'
import { answerForPasswords } from './passwords.ts'
import { printWithoutForeignFrames } from './printing.ts'
import { shareFocus } from './sharedFocus.ts'
import { isScriptsMove } from './usersElement.ts'
import { keepUsersText } from './usersText.ts'
import { hideWindowLosses } from './windowLoss.ts'
import { type FrameStart, START } from './wire.ts'

/**
 * Runs in every frame of every tab's page before the page's own scripts, in a world that they cannot see. The
 * program's content script follows in the same world and finds `corvellaPage`.
 */

const names = globalThis as unknown as Record<string, unknown>
const { boundKeys, channel, secret } = names[START] as FrameStart
delete names[START]

const isTopFrame = window === window.top

keepListeners()
watchHeldKeys()
keepFocusOfFrame(shareFocus())
watchKeys(boundKeys, secret, channel)
keepWheelFromEngine()
watchContextMenu()
answerForPasswords()
openLinksAsThePage()
if (isTopFrame) {
  tellOfFirstElement()
  followDrags()
  watchHead()
  watchMemory()
  relayPageWorld(channel)
}

for (const type of ['focus', 'blur'] as const) {
  const onFocusChange = ({ isTrusted, target }: Event) => {
    // A page that only says so would get the user's keyboard.
    if (isTrusted && target === window)
      send({ type: 'focus', hasFocus: type === 'focus', isScripts: isScriptsMove() })
  }
  addEventListener(type, onFocusChange, true)
}
hideWindowLosses()
receive('connected', () => {
  if (document.hasFocus()) send({ type: 'focus', hasFocus: true })
})

addEventListener(
  'pointerdown',
  event => {
    if (!event.isTrusted) return
    const isBesideProgram = areKeysHeld() && isUsersPress(event)
    send({ type: 'press', isTouch: event.pointerType === 'touch', at: timeOf(event), isBesideProgram })
    // The buttons at a mouse's side go through the history.
    if (event.button < 3) send({ type: 'userActs' })
  },
  { capture: true, passive: true },
)

addEventListener('dragstart', event => event.isTrusted && send({ type: 'dragStarts' }), true)

/** Chromium would start the other program unasked. */
const LOADS_HERE =
  /^(https?|about|blob|data|javascript|view-source|chrome|chrome-error|chrome-extension|file):/i
window.navigation?.addEventListener('navigate', event => {
  if (event.navigationType === 'push') send({ type: 'addsEntry' })
  const { url } = event.destination
  if (LOADS_HERE.test(url) || !event.cancelable) return
  event.preventDefault()
  send({ type: 'otherApplication', url })
})
for (const type of COMPOSITION)
  addEventListener(type, () => send({ type: 'composition', isOpen: type !== 'compositionend' }), true)
keepUsersText()
if (isTopFrame) askBeforeLeaving()
printWithoutForeignFrames()

const listeners = new Map<string, Set<(data: unknown) => void>>()
receive('message', ({ name, data }) => {
  for (const listener of listeners.get(name) ?? []) listener(data)
})

const answers = new Map<string, () => unknown>([['hasUnsavedWork', hasUnsavedWork]])
receive('question', ({ name }) => answers.get(name)?.())
tellOfOpenList(() => answers.get('isChoosing')?.() === true)

Object.defineProperty(globalThis, 'corvellaPage', {
  value: Object.freeze({
    isTopFrame,
    isInternal: location.origin === ENGINE_ORIGIN,
    isUsersDoing,
    hasUnsavedWork,
    send(name: string, data?: unknown) {
      send({ type: 'message', name, data, origin: self.origin })
    },
    on(name: string, listener: (data: unknown) => void) {
      const own = listeners.get(name) ?? new Set()
      listeners.set(name, own)
      own.add(listener)
      return () => own.delete(listener)
    },
    answer(name: string, answer: () => unknown) {
      answers.set(name, answer)
    },
  }),
})
