import { ipc, startRecord } from './ipc.ts'

/** For `catch`, where a failure makes no difference to the user: it goes to the main process's debug log. */
export function swallow(error: unknown): undefined {
  if (startRecord.hasDebugLog) ipc.send('swallowed', (error instanceof Error && error.stack) || String(error))
}
