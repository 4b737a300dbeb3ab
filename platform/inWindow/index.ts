import type { StartRecord } from '../../messages/windows/start.ts'
import { keepLetters } from '../shared/letters.ts'
import { watchReservedPresses } from '../shared/reservedPresses.ts'
import { isPage } from './controlledFrame.ts'
import { createEndpoint } from './endpoint.ts'
import { keepKeysFromEngine } from './engineKeys.ts'
import { endFullScreenForInterface } from './fullScreen.ts'
import { ownGuests } from './guests.ts'
import { GUESTS } from './guestWire.ts'
import { isKeyboardLent } from './keyboardLoan.ts'
import { isOvertaken, keepKeyboard, noteUse } from './lateFocus.ts'
import { reportPlace } from './place.ts'
import { BINDING, type FromPage, RECEIVER, START, type ToPage } from './wire.ts'

/** Runs in an interface page before the page's own first script: its line to the main process. */

const names = globalThis as unknown as Record<string, unknown>

function take<Value>(name: string): Value {
  const value = names[name] as Value
  delete names[name]
  return value
}

const toMain = take<(text: string) => void>(BINDING)
const start = take<StartRecord>(START)
const send = (message: FromPage) => toMain(JSON.stringify(message))

const { endpoint, receive } = createEndpoint(send)
Object.defineProperty(globalThis, RECEIVER, { value: (message: ToPage) => receive(message) })
Object.defineProperty(globalThis, 'corvellaWindow', {
  value: Object.freeze({
    endpoint,
    start,
    isPage,
    noteUse,
    isOvertaken,
    isKeyboardLent,
    keepKeyboard,
    watchReservedPresses,
    keepLetters,
  }),
})

// Lets the main process decide when the user closes the window.
addEventListener('beforeunload', event => {
  event.preventDefault()
  // By then the engine has asked, if only for a frame in this page: it asks once for all of them.
  setTimeout(() => send({ type: 'askedToLeave' }))
})
// The interface must never be replaced by a file or link dropped on it. The engine refuses a drop by the answer to the
// event before the last, which can be the first on this element: a quick hand would lose what it drops.
for (const type of ['dragenter', 'dragover', 'drop']) {
  addEventListener(type, event => {
    if (!event.defaultPrevented) event.preventDefault()
  })
}

const refuseQuestions = () => endpoint.invoke('extensions:refuseQuestions').catch(() => {})
Object.defineProperty(globalThis, GUESTS, { value: ownGuests(send, refuseQuestions) })
keepKeysFromEngine(send)
endFullScreenForInterface()
reportPlace(send)
