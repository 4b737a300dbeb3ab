import { clamp } from '../../ext/clamp.ts'
import { debounce } from '../../ext/timing.ts'
import type { WheelRecord } from '../../messages/tabs/pages.ts'
import { swallow } from '../util/debug.ts'
import { createTurns } from '../util/turns.ts'
import { platformType } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { type Movement, readSwipe, type ScrollRoom } from './swipe.ts'

export const SMALLEST = 0.5
export const LARGEST = 3
const STEP = 0.2

/** How far the wheel turns for a step of zoom, and where the count goes on after one. */
const WHEEL_STEP = 50
const AFTER_STEP = -10
/** Smaller movements are the last ones of a gesture that runs out. */
const FAST = 20

const inTurn = createTurns()

const stillness: Movement = { horizontal: 0, vertical: 0, rightward: 0, leftward: 0 }

/** The tab whose page the wheel turns over: beside the selected one there can be a second pane. */
let wheeledTab: string | null = null
let movement = { ...stillness }
let beganWithZoomKey: boolean | undefined
let scrollRoom: ScrollRoom | undefined
let isOverFrame = false

/** Changes the zoom of tabs' pages: by the menus' commands, and by the wheel with Control or Command held. */
export const webviewGestures = {
  /** In turn: the next step would else begin from where this one did. */
  zoomWebviewBy: (tabId: string, amount: number): void =>
    inTurn(async () => {
      const factor = await webviews.callAsync(tabId, 'zoomFactor')
      // Without it, tenths that have no exact form would add up to a hair beside 100 %.
      const next = Math.round((factor + amount) * 100) / 100
      await webviews.callAsync(tabId, 'zoomFactor', clamp(next, SMALLEST, LARGEST))
    }),

  zoomWebviewIn: (tabId: string) => webviewGestures.zoomWebviewBy(tabId, STEP),
  zoomWebviewOut: (tabId: string) => webviewGestures.zoomWebviewBy(tabId, -STEP),
  resetWebviewZoom: (tabId: string) => webviews.call(tabId, 'zoomFactor', 1),
}

const isWheelRecord = (data: unknown): data is WheelRecord => {
  const { deltaX, deltaY, clientX, clientY } = (data ?? {}) as WheelRecord
  return [deltaX, deltaY, clientX, clientY].every(Number.isFinite)
}

function add({ deltaX, deltaY }: WheelRecord): void {
  movement.horizontal += deltaX
  movement.vertical += deltaY
  if (deltaX > 0) movement.rightward += deltaX
  else movement.leftward -= deltaX
}

function endGesture(): void {
  movement = { ...stillness }
  beganWithZoomKey = undefined
}

function forgetPlace(): void {
  scrollRoom = undefined
  isOverFrame = false
}

const measure = (x: number, y: number) => `(() => {
  const room = { left: 0, right: 0 }
  for (let element = document.elementFromPoint(${x}, ${y}); element; element = element.parentElement) {
    room.left = Math.max(room.left, element.scrollLeft)
    room.right = Math.max(room.right, element.scrollWidth - element.clientWidth - element.scrollLeft)
  }
  return room
})()`

async function measureScrollRoom(tabId: string, { clientX, clientY }: WheelRecord): Promise<void> {
  try {
    const answer = await webviews.callAsync(tabId, 'executeJavaScript', measure(clientX, clientY))
    const { left, right } = answer as ScrollRoom
    scrollRoom ??= { left: Number(left) || 0, right: Number(right) || 0 }
  } catch (error) {
    console.warn('The page could not say how far it is scrolled:', error)
  }
}

function zoomByWheel(tabId: string): void {
  if (Math.abs(movement.vertical) <= WHEEL_STEP) return
  if (movement.vertical > 0) webviewGestures.zoomWebviewOut(tabId)
  else webviewGestures.zoomWebviewIn(tabId)
  movement.vertical = AFTER_STEP
}

async function goWhereSwiped(): Promise<void> {
  const tabId = wheeledTab
  // A frame can be scrolled sideways without the page knowing.
  if (isOverFrame || tabId === null) return
  const zoomFactor = await webviews.callAsync(tabId, 'zoomFactor')
  const direction = readSwipe(movement, scrollRoom ?? { left: 0, right: 0 }, zoomFactor)
  if (!direction) return
  endGesture()
  forgetPlace()
  if (direction === 'forward') webviews.goForward(tabId)
  else await webviews.goBackIgnoringRedirects(tabId)
}

const endGestureSoon = debounce(endGesture, 100)
const forgetPlaceSoon = debounce(forgetPlace, 750)
const readSwipeSoon = debounce(() => void goWhereSwiped().catch(swallow), 70)

webviews.bindIPC('wheel-event', (tabId, wheel) => {
  if (!isWheelRecord(wheel) || wheel.defaultPrevented) return
  if (tabId !== wheeledTab) {
    endGesture()
    forgetPlace()
    wheeledTab = tabId
  }
  const hasZoomKey = platformType === 'mac' ? wheel.metaKey : wheel.ctrlKey
  add(wheel)
  isOverFrame ||= wheel.isInFrame
  // The wheel of a mouse never swipes, and most pages are only ever scrolled by one.
  if (!scrollRoom && wheel.deltaX !== 0) measureScrollRoom(tabId, wheel)
  beganWithZoomKey ??= hasZoomKey
  if (Math.abs(wheel.deltaX) >= FAST || Math.abs(wheel.deltaY) >= FAST) readSwipeSoon()
  endGestureSoon()
  forgetPlaceSoon()
  if (hasZoomKey && beganWithZoomKey) zoomByWheel(tabId)
})
