import { setTimeout as sleep } from 'node:timers/promises'
import { swallow } from '../../debug.ts'
import type { FocusClaim, FromFrame, ToFrame } from '../../inPage/wire.ts'
import type { LoanStart } from '../../inWindow/guestWire.ts'
import type { HeldKey, ProgramsTyping } from '../../shared/heldKeys.ts'
import type { Typing } from '../../shared/typing.ts'
import { withinLimit } from '../../timeLimit.ts'
import type { NativeWindow } from '../../windows/nativeWindow.ts'
import type { FrameDocument } from '../frames.ts'
import { callWindow } from '../guest.ts'
import type { LivePage } from '../livePage.ts'
import type { RunningPage } from '../runningPage.ts'
import { heldKeyEvents } from './keyEvents.ts'
import { typingInPages, type UsersPlace, usersPlaces } from './typing.ts'

/** A gap of this length is one between words or thoughts. Who never makes one has keys held back and handed on. */
const TYPING_PAUSE = 300
const PAUSE_LIMIT = 2000
/** Half of an accented letter can't be handed on. */
const COMPOSING_LIMIT = 10_000
/** By then the user has left the list as it is. */
const CHOICE_LIMIT = 10_000
const CHOICE_POLL = 100
const FRAME_LIMIT = 2000
/** Of a frame that hangs nobody expects that it takes the input. */
const NEWS_LIMIT = 1000
/** The input has reached the page by then, however long the page takes over it. */
const INPUT_LIMIT = 4000
/** The user waits for the held keys meanwhile. */
const RETURN_LIMIT = 300
/** Who types faster than their keys can come back has them a moment late until then. */
const RETURN_ALL_LIMIT = 10_000
/** The lender tells a moment later that it has the keyboard again. */
const LENDER_TELLS_WITHIN = 200

const NO_KEYBOARD = 'The page cannot get the keyboard now: the user is busy with a dialog of the browser.'

/** With the key that the input presses, as the page will see it. It is empty for a text. */
export interface LoanOptions extends ProgramsTyping {
  usesMouse?: boolean
  /** Lets go of what the input before has pressed, which can't wait for the user's pause: a page counts the time. */
  endsPress?: boolean
  /** The program's script may have put the focus where the input is to go. */
  isAfterScript?: boolean
  /** The program can write a text letter by letter: the page is told of it as changed only when it leaves the field. */
  isStepwise?: boolean
  /** There is no input: the user gets back at once what a program's script has taken. */
  isReturn?: boolean
  /** Once it has fired, input that still waits for its turn is not sent. */
  signal?: AbortSignal | undefined
}

const lastLoans = new WeakMap<NativeWindow, Promise<unknown>>()

/** Settles when the user has the keyboard of this window, and all keys that were held for them. */
export const keyboardReturned = (window: NativeWindow): Promise<unknown> | undefined => lastLoans.get(window)

/** Wherever in the window it is. */
async function typingIn(window: NativeWindow): Promise<Typing> {
  const inPages = typingInPages(window)
  const inInterface = await callWindow(window, 'typing').catch(swallow)
  return {
    quiet: Math.min(inInterface?.quiet ?? Number.POSITIVE_INFINITY, inPages.quiet),
    composes: inPages.composes || inInterface?.composes === true,
  }
}

export const sinceTyping = async (window: NativeWindow): Promise<number> => (await typingIn(window)).quiet

/** For what is about to take the keyboard: who is typing means another place. */
export async function waitForPause(
  window: NativeWindow,
  pause: number,
  limit = Infinity,
  composingLimit = limit,
): Promise<void> {
  for (const start = Date.now(); ; ) {
    const { quiet, composes } = await typingIn(window)
    if (quiet >= pause || Date.now() - start >= (composes ? composingLimit : limit)) return
    await sleep(pause - quiet)
  }
}

/** The user has a list open in the page that would lose the keyboard. */
async function waitForChoice(window: NativeWindow): Promise<void> {
  const page = usersPlaces.get(window)?.page
  const isChoosing = async () =>
    page !== undefined && (await page.frames.askAll({ type: 'isChoosing' }, RETURN_LIMIT)).includes(true)
  for (const deadline = Date.now() + CHOICE_LIMIT; Date.now() < deadline && (await isChoosing()); )
    await sleep(CHOICE_POLL)
}

/** Within the page the focus stays in the frame that has it. */
async function takeKeyboard(page: RunningPage, typing: ProgramsTyping): Promise<LoanStart> {
  const { frames, guest } = page
  const documents = frames.all()
  const claims = documents.length > 1 ? await frames.askAll({ type: 'noteFocus' }, FRAME_LIMIT) : []
  const claiming = (claim: FocusClaim) => documents.filter((_, index) => claims[index] === claim)
  const isInFrame = claiming('inFrame').some(document => document.isMainFrame)
  const [holder] = isInFrame ? [...claiming('has'), ...claiming('had')] : []
  const loan = await callWindow(guest.window, 'beginLoan', guest.id, typing)
  if (holder)
    await frames.ask(holder, { type: 'restoreFocus', isLosing: loan === 'moved' }, FRAME_LIMIT).catch(swallow)
  // Other processes hear only now who has the focus, and would take it from where the input is about to put it.
  if (loan === 'moved' && documents.length > 1) await frames.askAll({ type: 'noteFocus' }, NEWS_LIMIT)
  return loan
}

/** The engine confirms input only when the page's listeners have run, and one that opens a dialog waits for the user. */
async function untilDelivered({ guest }: RunningPage, input: Promise<unknown>): Promise<void> {
  let stop = () => {}
  const dialog = new Promise(resolve => {
    stop = guest.session.on('Page.javascriptDialogOpening', resolve)
  })
  await withinLimit(Promise.race([input, dialog]), INPUT_LIMIT).finally(stop)
}

/** Settles when they are there. */
const pressAgain = ({ session }: NativeWindow, keys: HeldKey[] = []) =>
  Promise.all(
    keys
      .flatMap(heldKeyEvents)
      .map(event => session.send('Input.dispatchKeyEvent', event, RETURN_LIMIT).catch(swallow)),
  )

/** In their order, with those that come meanwhile. */
async function returnKeys(
  { guest, frames }: LivePage,
  document: FrameDocument,
  first: HeldKey[],
  held: HeldKey[],
): Promise<void> {
  const announce = (keys: HeldKey[], isLast: boolean) =>
    frames.ask(document, { type: 'keysReturn', keys, isLast }, RETURN_LIMIT).catch(swallow)
  const deadline = Date.now() + RETURN_ALL_LIMIT
  let isWaiting: unknown = true
  for (let keys = [...first, ...held.splice(0)]; isWaiting || keys.length; keys = held.splice(0)) {
    isWaiting = await announce(keys, Date.now() > deadline)
    await pressAgain(guest.window, keys)
  }
  if (isWaiting !== false) announce([], true)
}

interface KeptInput {
  held: HeldKey[]
  strays: FromFrame[]
  presses: [FromFrame, FrameDocument][]
  stop(): void
}

/** One for each page, however many loans wait for their turn there: each key is given back once, and in its order. */
const keptInputs = new WeakMap<LivePage['frames'], KeptInput & { loans: number }>()

const readHeldKey = (held: HeldKey): HeldKey => {
  const { key, code, keyCode, modifiers, time } = { ...held }
  return {
    key: String(key),
    code: String(code),
    keyCode: Number(keyCode),
    modifiers: Number(modifiers),
    time: Number(time),
  }
}

/** A busy page can hold a key only when the loan is over, and one that has crossed the focus before it begins. */
export function returnKeyOutsideLoan({ frames, guest }: LivePage, held: HeldKey): void {
  if (!keptInputs.has(frames)) pressAgain(guest.window, [readHeldKey(held)])
}

/** Keeps what the user does in the page until `stop`. */
function keepInput({ frames }: LivePage): KeptInput {
  const kept = keptInputs.get(frames) ?? beginToKeep(frames)
  kept.loans++
  return kept
}

function beginToKeep(frames: LivePage['frames']) {
  const hold = (message: FromFrame, document: FrameDocument) => {
    if (message.type === 'strayKey') kept.strays.push(message)
    if (message.type === 'press' && message.isBesideProgram) kept.presses.push([message, document])
    if (message.type === 'heldKey') kept.held.push(readHeldKey(message.held))
  }
  const kept: KeptInput & { loans: number } = {
    held: [],
    strays: [],
    presses: [],
    loans: 0,
    stop() {
      if (--kept.loans > 0) return
      frames.off('message', hold)
      keptInputs.delete(frames)
    },
  }
  frames.on('message', hold)
  keptInputs.set(frames, kept)
  return kept
}

/** Where the user types, if that is in another page of the window. */
async function usersPlaceBeside({ guest }: RunningPage): Promise<UsersPlace | undefined> {
  const place = usersPlaces.get(guest.window)
  if (!place || place.page.guest === guest) return undefined
  const isThere = await callWindow(guest.window, 'hasKeyboard', place.page.guest.id).catch(swallow)
  return isThere ? place : undefined
}

/** Nobody waits for the frames to which the keyboard does not come back: that is the user's, by way of the top one. */
function tellLender({ page: { frames }, document: users }: UsersPlace, what: (isBack: boolean) => ToFrame) {
  const tell = (document: FrameDocument) => {
    const isBack = document === users || document.isMainFrame
    const told = frames.ask(document, what(isBack), RETURN_LIMIT).catch(swallow)
    return isBack ? told : undefined
  }
  return Promise.all(frames.all().map(tell))
}

/** The top frame gets the keyboard first, and holds what comes there until the user's frame has it. */
async function returnToLender(
  { page, document, inUse }: UsersPlace,
  returnedAt: number,
  keys: HeldKey[],
  held: HeldKey[],
): Promise<void> {
  const { main } = page.frames
  if (main && main !== document) {
    await inUse.settled(returnedAt)
    const release: ToFrame = { type: 'keysReturn', keys: [], isLast: true }
    await page.frames.ask(main, release, RETURN_LIMIT).catch(swallow)
  }
  await returnKeys(page, document, keys, held)
}

/** False when what the program types has come to another place, such as one where the user has clicked at that moment. */
async function lend(
  page: RunningPage,
  input: () => Promise<unknown>,
  options: LoanOptions,
  { held, presses, stop } = keepInput(page),
): Promise<boolean> {
  const { key, modifiers, text, usesMouse = false } = options
  const { isAfterScript = false, isStepwise = false, isReturn, signal } = options
  const typing = { key, modifiers, text }
  const { guest, frames, messages } = page
  const { window } = guest
  messages.isRemoteControlled = true
  messages.programsTyping = typing
  // For a moment nobody says that they have the keyboard, and the window would count as left.
  if (window.isFocused) window.setGuestFocus(typing, true)
  const isMinimized = window.state === 'minimized'
  let hasMoved = false
  let hasMissed = false
  let usersFrame: FrameDocument | undefined
  let lender: UsersPlace | undefined
  let kept: ReturnType<typeof keepInput> | undefined
  try {
    if (isMinimized) await guest.session.send('Emulation.setFocusEmulationEnabled', { enabled: true })
    const documents = frames.all()
    // Not by the window's own focus: it can't tell that it has it while its page is made to believe so.
    const isLeft = messages.isFocusFeigned && !(await callWindow(window, 'hasKeyboard', guest.id))
    const begin: ToFrame = { type: 'loanBegins', ...typing, usesMouse, isLeft, isAfterScript, isStepwise }
    const presences = await frames.askAll(begin, FRAME_LIMIT)
    usersFrame = documents[presences.indexOf('here')]
    if (isReturn && (isLeft || usersFrame || !presences.includes('left'))) return true
    const isMoved = isAfterScript && !isLeft && !usersFrame
    if (isMoved) usersFrame = documents.find(document => document === messages.lastPressedIn)
    if (usersFrame || presences.includes('left'))
      await frames.askAll({ type: 'giveToProgram', isMoved }, FRAME_LIMIT)
    signal?.throwIfAborted()
    lender = await usersPlaceBeside(page)
    if (lender) {
      kept = keepInput(lender.page)
      await tellLender(lender, () => ({ type: 'lendKeyboard', ...typing }))
    }
    const loan = await takeKeyboard(page, typing)
    if (key !== undefined && loan === 'refused') throw new Error(NO_KEYBOARD)
    hasMoved = loan === 'moved'
    await untilDelivered(page, input())
  } finally {
    const hasUserCome = presses.length > 0
    if (lender) await tellLender(lender, isBack => ({ type: 'endLending', isBack }))
    const returnedAt = performance.now()
    await callWindow(window, 'giveBack', hasUserCome).catch(swallow)
    // A page that is made to believe that it has the keyboard does not lose it.
    const isLosing = hasMoved && !hasUserCome && !isMinimized && !messages.isFocusFeigned
    const hasKeyCome = await frames.askAll({ type: 'inputEnds', isLosing }, RETURN_LIMIT)
    const press = presses.splice(0).at(-1)
    // The word of it has crossed the keyboard on its way back.
    if (press && !hasUserCome) guest.command('focus')
    if (press) usersFrame = press[1]
    // A page that the key has sent elsewhere no longer answers.
    if (key !== undefined && hasKeyCome.includes(false) && !hasKeyCome.includes(true))
      hasMissed = (await callWindow(window, 'dropOwnTyping').catch(swallow)) ?? false
    const isUsers = (document: FrameDocument) => document === usersFrame
    const give = (document: FrameDocument): ToFrame => ({
      type: isUsers(document) ? 'giveToUser' : 'loseToUser',
    })
    if (usersFrame) await frames.askAll(give, RETURN_LIMIT)
    // At hand before the page lets the user's next key through, which would else come first.
    const toPress = usersFrame && (await callWindow(window, 'handOn', held.splice(0)).catch(swallow))
    await frames.askAll(document => ({ type: 'loanEnds', isUsers: isUsers(document) }), RETURN_LIMIT)
    messages.isRemoteControlled = false
    if (usersFrame) messages.readFocus(usersFrame)
    if (press) messages.receive(...press)
    if (usersFrame) await returnKeys(page, usersFrame, toPress ?? [], held)
    stop()
    if (isMinimized) guest.session.tell('Emulation.setFocusEmulationEnabled', { enabled: false })
    setTimeout(() => window.setGuestFocus(typing, false), LENDER_TELLS_WITHIN).unref()
    const last = await callWindow(window, 'endLoan', held.splice(0)).catch(swallow)
    if (lender && kept) {
      await returnToLender(lender, returnedAt, last ?? [], kept.held)
      kept.stop()
    } else pressAgain(window, last)
  }
  return !hasMissed && !kept?.strays.splice(0).length
}

/** One loan of a window's keyboard after the other. */
function inTurn(window: NativeWindow, lendNext: () => Promise<void>): Promise<void> {
  const loan = Promise.resolve(lastLoans.get(window)).then(lendNext)
  lastLoans.set(window, loan.catch(swallow))
  return loan
}

/**
 * Sends input to a page and leaves the keyboard where the user has it. The engine gives keys to whatever has the focus
 * in the window, and a press of the mouse takes the focus: so the page borrows it, one page of a window at a time.
 */
export async function withKeyboard(
  page: RunningPage,
  input: () => Promise<unknown>,
  options: LoanOptions = {},
): Promise<void> {
  const { window } = page.guest
  // Out of turn: the user may have to get the focus back meanwhile.
  if (!options.endsPress) {
    await waitForPause(window, TYPING_PAUSE, PAUSE_LIMIT, COMPOSING_LIMIT)
    await waitForChoice(window)
  }
  await inTurn(window, async () => {
    options.signal?.throwIfAborted()
    const isThere = (await lend(page, input, options)) || (await lend(page, input, options))
    if (!isThere) throw new Error(NO_KEYBOARD)
  })
}

/** The script of a program has put the focus into this document, where its next input finds it again. */
export function returnFocus(page: RunningPage, taker: FrameDocument): Promise<void> {
  const kept = keepInput(page)
  const { frames, guest, messages } = page
  return inTurn(guest.window, async () => {
    const users = messages.lastPressedIn
    if (users && users !== taker)
      await frames.ask(users, { type: 'loseToScript' }, RETURN_LIMIT).catch(swallow)
    const options = { isAfterScript: true, isStepwise: true, isReturn: true }
    await lend(page, async () => {}, options, kept)
  })
}
