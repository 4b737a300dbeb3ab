import type { FromWorld, PageAsk, ToWorld, WorldStart } from './wire.ts'

/** A constant of the block that the main process puts around this script. */
declare const corvellaWorldStart: WorldStart

const { channel } = corvellaWorldStart
export const { isPrivate } = corvellaWorldStart

// Taken before the page can replace them.
const { addEventListener, removeEventListener, dispatchEvent } = EventTarget.prototype
const { parse, stringify } = JSON
const Message = CustomEvent

function ownTop(): Window | undefined {
  try {
    return window.top?.document ? window.top : undefined
  } catch {
    return undefined
  }
}

/** A frame of the page's own origin speaks as the page; one of another origin has no line. */
export const page = ownTop()
export const isForeignFrame = page === undefined

/** The frames of a page share the line, but no counter. */
export const newId = Math.random

export function send(message: FromWorld): void {
  if (page) dispatchEvent.call(page, new Message(`${channel}-out`, { detail: stringify(message) }))
}

/** To the layer's other script in the same frame. */
export const tellFrame = (what: string) => dispatchEvent.call(window, new Message(`${channel}-${what}`))

export const hearFrame = (what: string, listener: () => void): void =>
  addEventListener.call(window, `${channel}-${what}`, listener)

export function listen(listener: (message: ToWorld) => void): () => void {
  if (!page) return () => {}
  const hear = (event: Event) => listener(parse((event as CustomEvent<string>).detail))
  addEventListener.call(page, `${channel}-in`, hear)
  return () => removeEventListener.call(page, `${channel}-in`, hear)
}

/** Gives the answer of the main process; nothing in a frame that has no line. */
export function ask(question: PageAsk): Promise<unknown> {
  if (!page) return Promise.resolve()
  return new Promise(resolve => {
    const id = newId()
    const withdraw = () => send({ type: 'withdraw', id })
    addEventListener.call(window, 'pagehide', withdraw)
    const stop = listen(message => {
      if (message.type !== 'answer' || message.id !== id) return
      stop()
      removeEventListener.call(window, 'pagehide', withdraw)
      resolve(message.value)
    })
    send({ type: 'ask', id, ask: question })
  })
}
