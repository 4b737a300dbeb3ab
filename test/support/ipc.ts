import type { BrowserWindow } from './browser.ts'

/** Sends a message of the interface, as its own code would. */
export const invoke = <Answer>(window: BrowserWindow, name: string, data?: unknown): Promise<Answer> =>
  window.evaluate(`corvellaWindow.endpoint.invoke('${name}', ${JSON.stringify(data)})`)
