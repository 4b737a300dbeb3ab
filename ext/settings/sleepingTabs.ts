import { clamp } from '../clamp.ts'

export const SHORTEST_IDLE_MINUTES = 5
export const LONGEST_IDLE_MINUTES = 720
const USUAL_IDLE_MINUTES = 30

/** Reads the `sleepTabsMinutes` setting: for so long nobody has looked at a tab that is put to sleep. */
export function readIdleMinutes(stored: unknown): number {
  if (typeof stored !== 'number' || !Number.isFinite(stored)) return USUAL_IDLE_MINUTES
  return clamp(Math.round(stored), SHORTEST_IDLE_MINUTES, LONGEST_IDLE_MINUTES)
}
