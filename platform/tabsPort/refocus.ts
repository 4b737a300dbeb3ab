import type { Protocol } from 'devtools-protocol'
import { REFOCUS } from '../inPage/wire.ts'
import type { Session } from '../protocol/session.ts'
import type { Params } from './rules.ts'

type Call = Protocol.Runtime.CallFunctionOnRequest

const BEGIN = `function () {
  const { prototype } = HTMLElement
  const { focus } = prototype
  const tellingFocus = function (options) {
    if (this.matches(':focus')) dispatchEvent(new Event('${REFOCUS}'))
    focus.call(this, options)
  }
  prototype.focus = Object.assign(tellingFocus, { original: focus })
}`
const END = `function () {
  const { prototype } = HTMLElement
  prototype.focus = prototype.focus.original ?? prototype.focus
}`

/**
 * Relays a client's script. Should it focus the element that has the focus already, the frame gets an event, which the
 * engine does not raise. The script's world is as before once it has run.
 */
export function watchRefocus<Value>(session: Session, params: Params, relay: () => Value): Value {
  const { objectId, executionContextId, uniqueContextId } = params as Partial<Call>
  const inItsWorld = (functionDeclaration: string) => {
    const call = { silent: true, functionDeclaration, objectId, executionContextId, uniqueContextId }
    session.tell('Runtime.callFunctionOn', call)
  }
  inItsWorld(BEGIN)
  const answer = relay()
  inItsWorld(END)
  return answer
}
