import { BINDING, type FromFrame, RECEIVER, type ToFrame } from './wire.ts'

type Receivers = { [Type in ToFrame['type']]: (message: Extract<ToFrame, { type: Type }>) => unknown }

const names = globalThis as unknown as Record<string, unknown>
const receivers = new Map<string, (message: never) => unknown>()

// The line comes a moment after the document: what is said meanwhile waits.
let held: string[] = []
let toMain: ((text: string) => void) | undefined

export function send(message: FromFrame): void {
  const text = JSON.stringify(message)
  if (toMain) toMain(text)
  else held.push(text)
}

export function receive<Type extends ToFrame['type']>(type: Type, receiver: Receivers[Type]): void {
  receivers.set(type, receiver as (message: never) => unknown)
}

function connect(): void {
  // A greeting for the document before can arrive in this one, ahead of its own, and has then laid the line already.
  toMain = (names[BINDING] as typeof toMain) ?? toMain
  delete names[BINDING]
  if (!toMain) return
  for (const text of held) toMain(text)
  held = []
}

/** Gives the receiver's answer to the main process. */
function deliver(message: ToFrame): unknown {
  if (message.type === 'connected') connect()
  return receivers.get(message.type)?.(message as never)
}

Object.defineProperty(globalThis, RECEIVER, { value: deliver })
