import type { Clock } from '../../main/sync/records.ts'

export interface SimulatedClock extends Clock {
  /** Lets time pass, and calls whoever waits for a moment of it. */
  pass(milliseconds: number): void
}

export function createSimulatedClock(start = Date.UTC(2026, 0, 1)): SimulatedClock {
  let now = start
  const waiting = new Set<{ at: number; callback: () => void }>()

  return {
    now: () => now,
    after(delay, callback) {
      const call = { at: now + delay, callback }
      waiting.add(call)
      return () => waiting.delete(call)
    },
    pass(milliseconds) {
      const end = now + milliseconds
      for (;;) {
        const [next] = [...waiting].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)
        if (!next) break
        waiting.delete(next)
        now = Math.max(now, next.at)
        next.callback()
      }
      now = end
    },
  }
}
