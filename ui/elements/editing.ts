/** The editing commands that a menu item can name instead of an action of its own. */
export type EditingRole =
  'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectall'

/** Does the command in the focused field, as its keys would: the field can undo it and reports its change. */
export async function edit(role: EditingRole): Promise<void> {
  if (role === 'paste' || role === 'pasteAndMatchStyle') {
    const text = await navigator.clipboard.readText()
    if (text) document.execCommand('insertText', false, text)
    return
  }
  document.execCommand(role)
}
