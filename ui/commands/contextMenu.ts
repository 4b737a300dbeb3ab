import { l } from '../../localization/index.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { searchbar } from '../searchbar/searchbar.ts'

const isTextField = (element: Element): boolean =>
  element.matches('input, textarea') || (element as HTMLElement).isContentEditable

function editingSections(field: Element): MenuItem[][] {
  const clipboard: MenuItem[] = [
    { label: l('cut'), role: 'cut' },
    { label: l('copy'), role: 'copy' },
    { label: l('paste'), role: 'paste' },
  ]
  if (field === tabEditor.input) clipboard.push({ label: l('pasteAndGo'), click: pasteAndGo })
  return [
    [
      { label: l('undo'), role: 'undo' },
      { label: l('redo'), role: 'redo' },
    ],
    clipboard,
    [{ label: l('selectAll'), role: 'selectAll' }],
  ]
}

async function pasteAndGo(): Promise<void> {
  const text = await navigator.clipboard.readText()
  if (text.trim()) searchbar.openURL(text)
}

/** The editing menu of the interface's text fields. The engine's own menu appears nowhere. */
export const contextMenu = {
  initialize(): void {
    document.addEventListener('contextmenu', event => {
      event.preventDefault()
      event.stopPropagation()
      const field = event.composedPath().find(element => element instanceof Element && isTextField(element))
      if (field) openMenu(editingSections(field as Element))
    })
  },
}
