import { isRecord } from '../../../messages/define.ts'
import { asRecord, parseJSON } from '../../util/json.ts'
import type { OtherCall } from './wire.ts'

/** Small models write a tool call into their text instead of making it. */
type TextCall = Omit<OtherCall, 'id'>

const MAX_HELD = 4000

/** Whether the text so far may yet turn out to be a call, which the user need not see. */
export function mayBeCall(text: string): boolean {
  const start = text.trimStart()
  // A fence can arrive one quote at a time.
  return start === '' || (/^([{[]|```|`{1,2}$)/.test(start) && text.length < MAX_HELD)
}

function callIn(parsed: unknown, names: string[]): TextCall | undefined {
  const object = asRecord(Array.isArray(parsed) ? parsed[0] : parsed)
  const inner = asRecord(object.function)
  const name = object.name || inner.name || object.tool
  if (typeof name !== 'string' || !names.includes(name)) return undefined
  const given = object.parameters || object.arguments || object.input || inner.arguments
  const args = typeof given === 'string' ? parseJSON(given) : given
  return { name, args: isRecord(args) ? args : {} }
}

/** The call that a whole text is, if it names one of the tools. */
export function textToolCall(text: string, names: string[]): TextCall | undefined {
  const bare = text
    .trim()
    .replace(/^```(json)?/i, '')
    .replace(/```$/, '')
    .trim()
  return callIn(parseJSON(bare), names) ?? callIn(parseJSON(bare.replaceAll('""', '"')), names)
}

/** The call with which a text ends: an object with "name" and at most one object inside. */
export function trailingToolCall(text: string, names: string[]): TextCall | undefined {
  const end = text.slice(-MAX_HELD)
  const object = /(\{(?=[^{}]*"name")[^{}]*(?:\{[^{}]*\}[^{}]*)?\})\s*(?:```\s*)?$/.exec(end)?.[1]
  return object === undefined ? undefined : textToolCall(object, names)
}
