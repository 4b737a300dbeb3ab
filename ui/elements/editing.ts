import type { EditCommand } from '../../messages/tabs/pages.ts'

/** Does the command in the focused field, as its keys would: the field can undo it and reports its change. */
export async function edit(role: EditCommand): Promise<void> {
  if (role === 'paste' || role === 'pasteAndMatchStyle') {
    const text = await navigator.clipboard.readText()
    if (text) document.execCommand('insertText', false, text)
    return
  }
  document.execCommand(role)
}
