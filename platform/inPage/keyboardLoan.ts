import {
  holdKey,
  isOwnKey,
  isOwnText,
  isSentKey,
  modifiersOf,
  type ProgramsTyping,
} from '../shared/heldKeys.ts'
import { receive, send } from './line.ts'
import { focusedElement, isFrame } from './place.ts'

/** In CSS pixels: a zoomed page rounds them. */
const SAME_POINT = 1.5

/** A program in another page is done with its key by then. */
const STRAY_LIMIT = 4000

const programsKeys = new WeakSet<KeyboardEvent>()

/** It was sent to this page, and means nothing for the interface. */
export const isProgramsKey = (event: KeyboardEvent): boolean => programsKeys.has(event)

/** Keys that were pressed until then are held, also those that a busy page gets to only later. */
let heldUntil = 0
let own: ProgramsTyping | undefined
let usesMouse = false
let programsPoint: { x: number; y: number } | undefined
/** The program's own key passes once on its way down, and once on its way up. */
let passes = new Set<string>()
/** The user's keys that were held and are pressed again: until they are all there, what is typed waits for them. */
let returning: string[] | undefined
/** When those were pressed that have waited so, and are still to be pressed again. */
const waiting = new Set<number>()

/** Whether it comes of the program's own input. */
export const isProgramsDoing = ({ timeStamp }: Event): boolean => timeStamp <= heldUntil

/** By the mouse the user can act in the page while the program does without it. */
const isUsersMouse = (event: Event): boolean =>
  !usesMouse && event instanceof MouseEvent && (event as PointerEvent).pointerType !== ''

/** Whether the user has done it, and neither a script nor a program. */
export const isUsersDoing = (event: Event): boolean =>
  event.isTrusted && (!isProgramsDoing(event) || isUsersMouse(event))

const isAtProgramsPoint = ({ clientX, clientY }: MouseEvent): boolean =>
  programsPoint !== undefined &&
  Math.hypot(clientX - programsPoint.x, clientY - programsPoint.y) <= SAME_POINT

/** Knows the user's press from the program's at the same moment. Only the top frame is told where that will be. */
export const isUsersPress = (event: PointerEvent): boolean =>
  isUsersDoing(event) ||
  (event.isTrusted && event.pointerType === 'mouse' && window === window.top && !isAtProgramsPoint(event))

let stray: (ProgramsTyping & { until: number; passes: Set<string> }) | undefined

/** What a program types in another page comes here if the user clicks here at that moment. */
export function expectStray(typing: ProgramsTyping): void {
  stray = { ...typing, until: performance.now() + STRAY_LIMIT, passes: new Set(['keydown', 'keyup']) }
}

const isOwn = (event: KeyboardEvent, typing: ProgramsTyping | undefined): boolean =>
  isOwnKey({ key: event.key, modifiers: modifiersOf(event) }, typing)

const isStray = (event: KeyboardEvent): boolean =>
  stray !== undefined &&
  event.timeStamp <= stray.until &&
  isOwn(event, stray) &&
  stray.passes.delete(event.type)

export const hasOwnKeyCome = (): boolean => !passes.has('keydown')

export const areKeysHeld = (): boolean => heldUntil === Number.POSITIVE_INFINITY

/** While the program borrows the keyboard for this page, what the user types is meant for another place. */
export function holdKeys(exceptOwn: ProgramsTyping = {}, withMouse = false): void {
  heldUntil = Number.POSITIVE_INFINITY
  own = exceptOwn
  usesMouse = withMouse
  programsPoint = undefined
  passes = new Set(['keydown', 'keyup'])
}

interface Release {
  isInPlace: boolean
  isReturning?: boolean
}

/** Where the user has the focus again, a key that comes late is in its place, but `isReturning` has it wait for those held. */
export function releaseKeys({ isInPlace, isReturning = false }: Release): void {
  heldUntil = isInPlace ? 0 : performance.now()
  waitForKeys(isReturning)
}

function waitForKeys(isReturning: boolean): void {
  returning = isReturning ? [] : undefined
  waiting.clear()
}

function endReturn(): void {
  if (returning?.length === 0 && waiting.size === 0) returning = undefined
}

/** When another frame or the interface last took the focus from this one. */
let lostAt = 0

/**
 * Whether a key was on its way here as a frame in another process got the focus. Nothing here would take it, and the user
 * would count as having gone to that frame.
 */
function hasCrossedFocus({ timeStamp }: Event): boolean {
  const focused = focusedElement()
  return timeStamp <= lostAt && focused !== undefined && isFrame(focused)
}

/** Whether the user's key has to wait for those before it. */
function isAhead(event: KeyboardEvent): boolean {
  if (!returning || event.type !== 'keydown') return false
  if (!isSentKey(event.key, returning[0])) return true
  returning.shift()
  endReturn()
  return false
}

export function watchHeldKeys(): void {
  receive('programPresses', point => {
    programsPoint = point
  })
  receive('endLending', ({ isBack }) => {
    stray = undefined
    if (isBack) waitForKeys(true)
  })
  receive('keysReturn', ({ keys, isLast }): boolean => {
    if (isLast) waitForKeys(false)
    // Whatever was announced before has come by now, or went elsewhere.
    if (returning) returning = keys.map(({ key }) => key)
    for (const { time } of keys) waiting.delete(time)
    endReturn()
    return returning !== undefined
  })
  /** The page has heard them go down. */
  const down = new Set<string>()
  const hold = (event: KeyboardEvent) => {
    const held = holdKey(event)
    if (!held) return
    if (returning) waiting.add(held.time)
    send({ type: 'heldKey', held })
  }
  const onKey = (event: KeyboardEvent) => {
    if (!event.isTrusted) return
    const { type, code } = event
    if (isStray(event)) {
      if (holdKey(event)) send({ type: 'strayKey' })
      return
    }
    if (!isProgramsDoing(event) && !hasCrossedFocus(event) && !isAhead(event)) {
      if (type === 'keydown') down.add(code)
      else down.delete(code)
      return
    }
    if (isOwn(event, own) && passes.delete(event.type)) {
      programsKeys.add(event)
      return
    }
    if (type === 'keyup' && down.delete(code)) return
    hold(event)
  }
  const onLoss = ({ isTrusted, target, timeStamp }: Event) => {
    if (isTrusted && target === window) lostAt = timeStamp
  }
  addEventListener('blur', onLoss, true)
  addEventListener('keydown', onKey, true)
  addEventListener('keyup', onKey, true)
  // The engine tells of a key and its letter one after the other, and a client's script can move the focus between them.
  addEventListener(
    'keypress',
    event => {
      const isMisplaced = isProgramsDoing(event) || hasCrossedFocus(event)
      if (event.isTrusted && isMisplaced && !isOwn(event, own)) hold(event)
    },
    true,
  )
  addEventListener(
    'beforeinput',
    event => {
      if (!stray || event.timeStamp > stray.until || !isOwnText(event, stray.text)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      send({ type: 'strayKey' })
    },
    true,
  )
}
