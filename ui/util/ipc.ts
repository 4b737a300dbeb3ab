import type { WindowEndpoint } from '../../messages/endpoint.ts'
import type { StartRecord } from '../../messages/windows/start.ts'

declare global {
  /** Put here by the engine layer before the page's first script. */
  var corvellaWindow: {
    readonly endpoint: WindowEndpoint
    readonly start: StartRecord
    isPage(target: unknown): boolean
  }
}

export const ipc: WindowEndpoint = globalThis.corvellaWindow.endpoint
export const startRecord: StartRecord = globalThis.corvellaWindow.start

/** Makes a failed call look like the refusal that its handler would answer. */
export const refusal = (error: Error) => ({ ok: false as const, error: error.message })
