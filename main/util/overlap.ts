/** What becomes of asynchronous work that is asked for while other work of its kind is under way. */

/** Gives a line in which each piece of work starts when the one before has ended, well or badly. */
export function oneAtATime(): <Result>(work: () => Promise<Result>) => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve()
  return work => {
    const result = last.then(work, work)
    last = result
    return result
  }
}

/** Whoever asks for a key while its work is under way gets the result of that run. */
export function sharedRuns<Key, Result>(): (key: Key, work: () => Promise<Result>) => Promise<Result> {
  const running = new Map<Key, Promise<Result>>()
  return (key, work) => {
    const result = running.get(key) ?? work().finally(() => running.delete(key))
    running.set(key, result)
    return result
  }
}
