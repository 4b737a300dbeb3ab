import { Worker } from 'node:worker_threads'
import { swallow } from '../debug.ts'
import type { LetterKey } from './x11Display.ts'

export interface HoldingKeys {
  /** As the display names it. */
  window: number
  keys: readonly LetterKey[]
}

let thread: Worker | undefined

/** What is typed in a native window after these keys waits for `letGo`, but not for long. `file` is the built thread. */
export function holdTypingAfter(file: string, holding: HoldingKeys): void {
  if (!thread) {
    thread = new Worker(file)
    thread.unref()
    // Without it nothing waits.
    thread.on('error', swallow)
  }
  thread.postMessage(holding)
}

export const letGo = (): void => thread?.postMessage('letGo')
