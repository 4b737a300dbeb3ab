import { ask, listen, send } from './line.ts'
import type { LockedInput } from './wire.ts'
import { wrapGetter, wrapMethod } from './wrap.ts'

function replay(held: Element, { type, init }: LockedInput): void {
  const mouse = { pointerId: 1, pointerType: 'mouse', isPrimary: true }
  const full = { ...init, ...mouse, bubbles: true, cancelable: true, composed: true, view: window }
  const isKey = type.startsWith('key')
  const OfMouse = type.startsWith('pointer') ? PointerEvent : type === 'wheel' ? WheelEvent : MouseEvent
  const target = isKey ? (document.activeElement ?? held) : held
  target.dispatchEvent(isKey ? new KeyboardEvent(type, full) : new OfMouse(type, full))
}

/** The element as a document or shadow root may know it: one that lies deeper is represented by its host. */
function seenFrom(root: Node, element: Element | null): Element | null {
  if (!element || element.getRootNode() === root) return element
  return seenFrom(root, (element.getRootNode() as ShadowRoot).host ?? null)
}

/** The engine gives the mouse to no guest. The window takes it, and its events are played to the page from here. */
export function imitatePointerLock(): void {
  let held: Element | null = null
  let stopListening = () => {}

  const announce = (type: string) => document.dispatchEvent(new Event(type, { bubbles: true }))

  // The first press takes the keyboard to the window, which passes the keys on. A game would pause.
  addEventListener('blur', event => held && event.target === window && event.stopImmediatePropagation(), true)

  function hold(element: Element): void {
    stopListening()
    held = element
    if (!document.hasFocus()) dispatchEvent(new FocusEvent('focus'))
    stopListening = listen(message => {
      if (message.type === 'pointerFreed') release()
      if (message.type !== 'lockedInput') return
      if (element.isConnected) replay(element, message.input)
      else send({ type: 'unlockPointer' })
    })
    announce('pointerlockchange')
  }

  function release(): void {
    stopListening()
    held = null
    if (!document.hasFocus()) dispatchEvent(new FocusEvent('blur'))
    announce('pointerlockchange')
  }

  wrapMethod<Element, Promise<void>>(Element.prototype, 'requestPointerLock', async (_original, element) => {
    if (held === element) return
    if (held || (element.isConnected && (await ask({ kind: 'pointerLock' })))) return hold(element)
    announce('pointerlockerror')
    throw new DOMException('The pointer could not be locked.', 'NotAllowedError')
  })
  wrapMethod(Document.prototype, 'exitPointerLock', () => {
    if (held) send({ type: 'unlockPointer' })
  })
  for (const { prototype } of [Document, ShadowRoot]) {
    wrapGetter<Node, Element | null>(prototype, 'pointerLockElement', (_original, root) =>
      seenFrom(root, held),
    )
  }
}
