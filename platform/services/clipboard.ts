import type { NativeWindow } from '../windows/nativeWindow.ts'

export interface ClipboardContent {
  text?: string
  html?: string
  png?: Buffer
}

/** Puts one thing on the clipboard in all the given forms; each program takes the one that it likes best. */
export async function writeClipboard(
  window: NativeWindow,
  { text, html, png }: ClipboardContent,
): Promise<void> {
  const forms = { 'text/plain': text, 'text/html': html, 'image/png': png?.toString('base64') }
  await window.evaluate(`(async forms => {
    const bytes = text => Uint8Array.from(atob(text), letter => letter.charCodeAt(0))
    const item = Object.entries(forms).map(([type, value]) => [
      type,
      new Blob([type === 'image/png' ? bytes(value) : value], { type }),
    ])
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(item))])
  })(${JSON.stringify(forms)})`)
}
