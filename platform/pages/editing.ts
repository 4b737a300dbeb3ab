import type { EditCommand } from '../../messages/tabs/pages.ts'
import { writeClipboard } from '../services/clipboard.ts'
import type { FrameDocument } from './frames.ts'
import { callWindow, type Guest } from './guest.ts'
import type { RunningPage } from './runningPage.ts'

/** Runs an edit command in the field or selection that has the keyboard, or had it before the interface took it. */
export async function edit({ guest, messages }: RunningPage, command: EditCommand): Promise<void> {
  const [document] = await Promise.all([messages.afterMenu(), guest.command('focus')])
  const { session } = document ?? guest
  await session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
}

/** Takes the picture from what the page has loaded, so that no server is asked again. */
export async function copyImage(
  { window }: Guest,
  { session, frameId }: FrameDocument,
  url: string,
): Promise<void> {
  const address = url.startsWith('data:') ? url : await resourceAsAddress()
  const png = await callWindow(window, 'toPng', address)
  await window.focusInterface()
  await writeClipboard(window, { png: Buffer.from(png.slice(png.indexOf(',') + 1), 'base64') })

  async function resourceAsAddress(): Promise<string> {
    const { content, base64Encoded } = await session.send('Page.getResourceContent', { frameId, url })
    const data = Buffer.from(content, base64Encoded ? 'base64' : 'utf8')
    // The bytes tell the kind of a picture, except for drawings, which are text.
    const isDrawing = /^\s*</.test(data.toString('latin1', 0, 100))
    return `data:${isDrawing ? 'image/svg+xml' : 'image/png'};base64,${data.toString('base64')}`
  }
}
