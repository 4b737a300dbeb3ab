import { rmSync } from 'node:fs'

const TRIES = 5

/**
 * Removes a folder that a program has used. Its helpers may outlive it by a moment, and Node.js, though it tries again,
 * does not look for what they still write.
 */
export function removeFolder(path: string): void {
  for (let tried = 1; ; tried++) {
    try {
      rmSync(path, { recursive: true, force: true, maxRetries: 2 })
      return
    } catch (error) {
      if (tried === TRIES) throw error
    }
  }
}
