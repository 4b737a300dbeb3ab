import { swallow } from '../../platform/debug.ts'
import { createWindow } from '../windows/createWindow.ts'
import { windows } from '../windows/windows.ts'
import { webUrl } from './values.ts'

/** Opens a web address in a new tab of the browser, whose window comes to the front. */
export function openInBrowser(address: string | undefined): void {
  const url = webUrl(address)
  if (!url) return
  const current = windows.getCurrent()
  const window = current ?? createWindow()
  window.send('addTab', { url })
  current?.focus().catch(swallow)
}
