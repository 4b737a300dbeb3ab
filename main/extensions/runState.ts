import { ErrorLog } from './errorLog.ts'
import { changed } from './records.ts'

/** What is known of an installed extension until the program ends, whether it is loaded or not. */
export interface RunState {
  log: ErrorLog
  iconCache: Map<string, Promise<string | null>>
  /** When its worker or process was last brought back. */
  recoveredAt?: number
}

const states = new Map<string, RunState>()

export function rt(id: string): RunState {
  if (!states.has(id)) states.set(id, { log: new ErrorLog(), iconCache: new Map() })
  return states.get(id)!
}

export function moveRunState(from: string, to: string): void {
  states.set(to, rt(from))
  states.delete(from)
}

export const forgetRunState = (id: string): void => void states.delete(id)

export function addError(id: string, ...entry: Parameters<ErrorLog['add']>): void {
  rt(id).log.add(...entry)
  changed()
}

export function addUnverifiedError(id: string, ...entry: Parameters<ErrorLog['addUnverified']>): void {
  rt(id).log.addUnverified(...entry)
  changed()
}
