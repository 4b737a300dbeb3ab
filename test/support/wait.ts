import assert from 'node:assert/strict'
import { type EventEmitter, once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'

/** Long enough for a computer on which several browsers start at once. Only a failing test waits this long. */
const LIMIT = 40_000
/** A page that ends while it is asked may never answer. One that is only slow is given longer each time. */
const ATTEMPT_LIMITS = { first: 1000, last: 5000 }

/** Gives what a promise gives, or fails with what it stood for. */
export async function within<Value>(what: string, promise: Promise<Value>, limit = LIMIT): Promise<Value> {
  // Made here, its stack leads to the test.
  const failure = new Error(`Waited ${limit / 1000} s in vain for ${what}`)
  let timer: NodeJS.Timeout | undefined
  const tooLate = new Promise<never>((_, reject) => {
    timer = setTimeout(reject, limit, failure)
  })
  try {
    return await Promise.race([promise, tooLate])
  } finally {
    clearTimeout(timer)
  }
}

/** Waits for the next event of a name and gives its arguments. */
export const nextEvent = (emitter: EventEmitter, name: string): Promise<unknown[]> =>
  within(`the event "${name}"`, once(emitter, name))

/** Asks until the answer is a true one, and gives it. An attempt that throws counts as "not yet". */
export async function keepTrying<Value>(
  what: string,
  attempt: () => Promise<Value | undefined> | Value | undefined,
): Promise<Value> {
  let lastFault = ''
  const { first, last } = ATTEMPT_LIMITS
  for (const started = Date.now(); Date.now() - started < LIMIT; await sleep(25)) {
    const limit = Math.min(Math.max(first, Date.now() - started), last)
    try {
      const value = await within('an answer', Promise.resolve(attempt()), limit)
      if (value) return value
      lastFault = ''
    } catch (error) {
      lastFault = `\nThe last attempt: ${error}`
    }
  }
  assert.fail(`Never came true: ${what}${lastFault}`)
}

/** Waits until what is read equals the expected, and else shows how they differ. */
export async function becomes<Value>(read: () => Promise<Value> | Value, expected: Value): Promise<void> {
  const isEqual = async () => isDeepStrictEqual(await read(), expected)
  await keepTrying(JSON.stringify(expected), isEqual).catch(async error => {
    assert.deepEqual(await read(), expected)
    throw error
  })
}
