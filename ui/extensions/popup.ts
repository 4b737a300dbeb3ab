import { type Anchor, type ExtensionNotices, extensionFrame } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'
import { tasks } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

const GAP = 5
const EDGE = 4
const LEAST = 25
const MOST = { width: 800, height: 600 }
/** For a page that never tells its size. */
const LATE = { after: 800, width: 320, height: 200 }
const LOOK_EVERY = 100
/** The keyboard takes a moment to come from a tab's page, which can get it once more on the way. */
const JUST_SHOWN = 2000
/** Between two processes the keyboard is nobody's for a moment. */
const MAX_MISSES = 5

interface Shown {
  name: string
  frame: HTMLIFrameElement
  /** Before and after the frame: they send Tab back into it. */
  edges: HTMLElement[]
  anchor: Anchor
  timers: ReturnType<typeof setTimeout>[]
  since?: number
  /** How often in a row it was found without the keyboard. */
  misses: number
}

let shown: Shown | undefined
let closedByPress: EventTarget | null = null

function close(): void {
  if (!shown) return
  const { name, frame, edges, timers } = shown
  shown = undefined
  timers.forEach(clearTimeout)
  for (const edge of edges) edge.remove()
  const hadFocus = document.activeElement === frame && document.hasFocus()
  frame.blur()
  frame.hidePopover()
  frame.className = ''
  ipc.send('extensions:popupClosed', name)
  ipc
    .invoke('extensions:refuseQuestions')
    .catch(swallow)
    .finally(() => frame.remove())
  if (hadFocus) webviews.focus()
}

/** From a tab's page the keyboard gets to a frame only by way of the window: that takes two calls. */
function takeKeyboard(frame: HTMLIFrameElement): void {
  const active = document.activeElement as HTMLElement
  if (active === frame) return
  if (!webviews.isPage(active)) {
    frame.focus()
    return
  }
  active.blur()
  window.focus()
}

/** A frame's element is not told that it has lost the keyboard. */
function followFocus(): void {
  if (shown?.since === undefined || corvellaWindow.isKeyboardLent()) return
  const { frame, since } = shown
  const { activeElement } = document
  // With the pointer still here, nobody has pressed in the page.
  const isPointedAt = document.querySelector('#toolbar:hover, .ext-popup:hover') !== null
  const isEarly = performance.now() - since < JUST_SHOWN
  const isUnmeant =
    activeElement === document.body || (webviews.isPage(activeElement) && (isPointedAt || isEarly))
  if (activeElement === frame && document.hasFocus()) shown.misses = 0
  else if (isUnmeant) takeKeyboard(frame)
  else if (++shown.misses < MAX_MISSES) return
  else if (activeElement !== frame) close()
  else {
    shown.misses = 0
    ipc.send('extensions:popupLeft')
  }
}

function place(wanted: { width: number; height: number }): void {
  if (!shown) return
  const { frame, anchor } = shown
  const top = anchor.y + anchor.height + GAP
  const width = Math.max(LEAST, Math.min(Math.round(wanted.width), MOST.width, innerWidth - 2 * EDGE))
  const height = Math.max(LEAST, Math.min(Math.round(wanted.height), MOST.height, innerHeight - top - EDGE))
  const left = Math.max(EDGE, Math.min(anchor.x + anchor.width, innerWidth - EDGE) - width)
  Object.assign(frame.style, {
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
  })
  if (shown.since !== undefined) return
  shown.since = performance.now()
  frame.classList.add('is-sized')
  takeKeyboard(frame)
}

function open({ name, title, url, readsClipboard, anchor }: ExtensionNotices['extensions:openPopup']): void {
  close()
  const frame = Object.assign(make('iframe', 'ext-popup'), {
    ...extensionFrame(readsClipboard),
    name,
    title,
    src: url,
  })
  frame.popover = 'manual'
  // The page comes in a process of its own, to which the keyboard does not follow: it is given anew.
  frame.addEventListener('load', () => {
    if (document.activeElement !== frame) return
    frame.blur()
    frame.focus()
  })
  const edges = [make('div', 'ext-popup-edge'), make('div', 'ext-popup-edge')]
  for (const edge of edges) {
    edge.tabIndex = 0
    edge.addEventListener('focus', () => frame.focus())
  }
  document.body.append(edges[0]!, frame, edges[1]!)
  frame.showPopover()
  const timers = [
    setTimeout(() => shown?.since === undefined && place(LATE), LATE.after),
    setInterval(followFocus, LOOK_EVERY),
  ]
  shown = {
    name,
    frame,
    edges,
    timers,
    misses: 0,
    anchor: anchor ?? { x: innerWidth - 48, y: 4, width: 32, height: 32 },
  }
}

function onPress({ target, clientX, clientY }: MouseEvent): void {
  const { x = 0, y = 0, width = 0, height = 0 } = shown?.anchor ?? {}
  const isOnAnchor = clientX >= x && clientX < x + width && clientY >= y && clientY < y + height
  closedByPress = isOnAnchor ? (target as Element).closest('button') : null
  close()
}

/** The page that hangs under an extension's button, as large as its content wants to be. */
export const popup = {
  /** Such a press is not meant to open it again. */
  wasClosedByPressOn: (button: Element): boolean => closedByPress === button,

  initialize(): void {
    ipc.on('extensions:openPopup', open)
    ipc.on('extensions:sizePopup', size => size.name === shown?.name && place(size))
    ipc.on('extensions:closePopup', name => name === shown?.name && close())
    addEventListener('mousedown', onPress, true)
    webviews.bindEvent('input-event', close)
    tasks.on('tab-selected', close)
  },
}
