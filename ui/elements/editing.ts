import type { EditCommand } from '../../messages/tabs/pages.ts'

/** Does the command in the focused field, as its keys would: the field can undo it and reports its change. */
export async function edit(role: EditCommand): Promise<void> {
  if (role === 'paste' || role === 'pasteAndMatchStyle') {
    const text = await navigator.clipboard.readText()
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    const isFree = document.activeElement?.dispatchEvent(paste)
    if (text && isFree) document.execCommand('insertText', false, text)
    return
  }
  document.execCommand(role)
}
