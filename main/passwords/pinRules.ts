/** What the PIN of the saved passwords and that of the Lockhaven vault have in common. */

export const MAX_TRIES = 5
const IDLE_MS = 900_000
/** Argon2id; `memory` is in KiB. */
export const PIN_COST = { memory: 65_536, iterations: 3, parallelism: 4 }

export const isValidPin = (pin: string): boolean => /^\d{4,8}$/.test(pin)

export const INVALID_PIN = 'The PIN must be 4 to 8 digits.'
export const wrongPinText = (failures: number): string => `Wrong PIN. ${MAX_TRIES - failures} tries left.`

/** Calls `lock` when `touch` has not been called for the idle time. */
export function idleTimer(lock: () => void): { touch(): void; stop(): void } {
  let timer: NodeJS.Timeout | undefined
  return {
    touch() {
      clearTimeout(timer)
      timer = setTimeout(lock, IDLE_MS).unref()
    },
    stop: () => clearTimeout(timer),
  }
}
