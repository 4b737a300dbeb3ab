/**
 * How a message to the main process is declared.
 *
 * Every area has a file in this folder with one record of its messages. An entry says who may send it (the
 * router drops it from anybody else) and, as types only, what it carries and what it answers:
 *
 *     export const windowMessages = {
 *       minimize: fromWindow(),
 *       prompt: fromWindow<PromptOptions, PromptAnswer>(),
 *     }
 */

/**
 * A browser window, the small one around a service's sign-in page, or that of an installed app. Each kind has its own
 * page and messages.
 */
export type WindowKind = 'window' | 'signInWindow' | 'appWindow'

/** Who sends: a window's own page, a script in a web page, or one of the browser's own pages in a tab. */
export type Sender = WindowKind | 'content' | 'internal'

export interface Message<
  Data = unknown,
  Answer = unknown,
  From extends Sender | 'anyWindow' = Sender | 'anyWindow',
> {
  readonly from: From
  /** Exists only as a type: what the message carries and what its handler answers. */
  readonly types?: { data: Data; answer: Answer }
}

export interface Refusal {
  ok: false
  /** One sentence for the user. */
  error: string
}

/** The answer to a request that can be refused. */
export type Outcome<Fields = unknown> = ({ ok: true } & Fields) | Refusal

export type DataOf<M> = M extends Message<infer Data, unknown> ? Data : never
export type AnswerOf<M> = M extends Message<unknown, infer Answer> ? Answer : never

export const fromWindow = <Data = void, Answer = void>(): Message<Data, Answer, 'window'> => ({
  from: 'window',
})
/** What every native window needs, whatever its page is. */
export const fromAnyWindow = <Data = void, Answer = void>(): Message<Data, Answer, 'anyWindow'> => ({
  from: 'anyWindow',
})
export const fromSignInWindow = <Data = void, Answer = void>(): Message<Data, Answer, 'signInWindow'> => ({
  from: 'signInWindow',
})
export const fromAppWindow = <Data = void, Answer = void>(): Message<Data, Answer, 'appWindow'> => ({
  from: 'appWindow',
})
export const fromContent = <Data = void, Answer = void>(): Message<Data, Answer, 'content'> => ({
  from: 'content',
})
export const fromInternal = <Data = void, Answer = void>(): Message<Data, Answer, 'internal'> => ({
  from: 'internal',
})

/** `[]` for a message without data, `[data]` otherwise, so that neither end can forget or invent an argument. */
export type Payload<Data> = [Data] extends [void] ? [] : [data: Data]

/** Whatever survives the way between two processes. */
export type Json = null | boolean | number | string | Json[] | { [key: string]: Json | undefined }

/** Whether something from outside is an object with members, and neither a list nor nothing. */
export const isRecord = <Value = unknown>(value: unknown): value is Record<string, Value> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
