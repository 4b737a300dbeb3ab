import type { Protocol } from 'devtools-protocol'
import type { Session } from './session.ts'

/** Runs a script, waits for its promise, and gives the value; fails with what the script throws. */
export async function evaluate(
  session: Session,
  request: Protocol.Runtime.EvaluateRequest,
  limit?: number,
): Promise<unknown> {
  const { result, exceptionDetails } = await session.send(
    'Runtime.evaluate',
    { awaitPromise: true, returnByValue: true, ...request },
    limit,
  )
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  return result.value
}

/** The same in a world of this name, which a page's own scripts can't see. */
export async function evaluateIsolated(
  session: Session,
  world: Protocol.Page.CreateIsolatedWorldRequest,
  request: Protocol.Runtime.EvaluateRequest,
  limit?: number,
): Promise<unknown> {
  const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world, limit)
  return evaluate(session, { contextId, ...request }, limit)
}
