import { setImmediate as nextTurn } from 'node:timers/promises'

/** Every page waits while the main process computes, so a long list is gone through in slices. */
export async function eachInSlices<Item>(items: Iterable<Item>, work: (item: Item) => void): Promise<void> {
  let count = 0
  for (const item of items) {
    work(item)
    if (++count % 200 === 0) await nextTurn()
  }
}
