import { debuglog } from 'node:util'

/** `NODE_DEBUG=corvella:protocol`: the names of calls and events. Their contents are the user's, and never go here. */
export const debugProtocol = debuglog('corvella:protocol')

const debugProgram = debuglog('corvella')

/** `NODE_DEBUG=corvella`. The protocol's log holds these lines too. */
export const debug = debugProtocol.enabled ? debugProtocol : debugProgram

/** For `catch`, where a failure makes no difference to the user but may to whoever looks for a fault. */
export function swallow(error: unknown): undefined {
  debug('swallowed: %s', error instanceof Error ? error.stack : error)
}
