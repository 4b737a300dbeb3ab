import type { ConsoleLine } from '../../messages/tabs/pageEvents.ts'
import type { ConsoleMessageEvent } from './controlledFrame.ts'

const LEVELS: Record<number, ConsoleLine['level']> = { [-1]: 'verbose', 0: 'info', 1: 'warning', 2: 'error' }
const BATCH_TIME = 100
const MAX_LINES = 300
const MAX_LENGTH = 2000

function toLine({ level, message, sourceId, line }: ConsoleMessageEvent): ConsoleLine {
  return {
    level: LEVELS[level] ?? 'info',
    message: message.slice(0, MAX_LENGTH),
    // The address of a script can be the script.
    source: sourceId ? `${sourceId.slice(0, MAX_LENGTH)}:${line}` : '',
  }
}

/** Takes the console's events and passes the newest on in batches: a page may log in a loop. */
export function batchConsoleLines(
  tell: (lines: ConsoleLine[]) => void,
): (event: ConsoleMessageEvent) => void {
  let waiting: ConsoleLine[] = []
  const flush = () => {
    tell(waiting.slice(-MAX_LINES))
    waiting = []
  }
  return event => {
    if (waiting.length === 0) setTimeout(flush, BATCH_TIME)
    if (waiting.length === 2 * MAX_LINES) waiting = waiting.slice(MAX_LINES)
    waiting.push(toLine(event))
  }
}
