import type { AnswerOf, DataOf, Message, Sender, WindowKind } from '../messages/define.ts'
import { type ToMain, toMain } from '../messages/index.ts'
import type { FrameSender } from './pages/pageView.ts'
import type { NativeWindow } from './windows/nativeWindow.ts'

export type Handler<Name extends keyof ToMain> = (
  data: DataOf<ToMain[Name]>,
  sender: ToMain[Name]['from'] extends WindowKind | 'anyWindow' ? NativeWindow : FrameSender,
) => AnswerOf<ToMain[Name]> | Promise<AnswerOf<ToMain[Name]>>

type AnyHandler = (data: unknown, sender: unknown) => unknown

const rules: Record<string, Message | undefined> = toMain
const handlers = new Map<string, AnyHandler>()
let relay: ((name: string, data: unknown, sender: FrameSender) => void) | undefined

/** Answers a message. Only the sender that the message's declaration names ever gets here. */
export function handle<Name extends keyof ToMain>(name: Name, handler: Handler<Name>): void {
  if (handlers.has(name)) throw new Error(`"${name}" already has a handler`)
  handlers.set(name, handler as AnyHandler)
}

/** Takes the messages of page scripts that no handler answers: they are meant for the window that shows the page. */
export function relayPageMessages(to: (name: string, data: unknown, sender: FrameSender) => void): void {
  relay = to
}

/** Brings a message to its handler and gives the answer; fails for an unknown message or a sender without the right. */
export async function dispatch(
  from: Sender,
  name: string,
  data: unknown,
  sender: NativeWindow | FrameSender,
): Promise<unknown> {
  const rule = Object.hasOwn(rules, name) ? rules[name] : undefined
  const isFromPage = from === 'content' || from === 'internal'
  // The browser's own pages may say what any page may say.
  const alsoAllowed = isFromPage ? 'content' : 'anyWindow'
  if (!rule || (rule.from !== from && rule.from !== alsoAllowed))
    throw new Error(`"${name}" is not accepted from here`)
  const handler = handlers.get(name)
  if (handler) return handler(data, sender)
  if (!isFromPage || !relay) throw new Error(`Nothing answers "${name}"`)
  relay(name, data, sender as FrameSender)
  return undefined
}
