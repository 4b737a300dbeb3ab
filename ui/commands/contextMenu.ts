import { l } from '../../localization/index.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { urlParser } from '../util/urlParser.ts'

const isTextField = (element: Element): boolean =>
  element.matches('input, textarea') || (element as HTMLElement).isContentEditable

/** The press that asks for the menu has opened the pill's editor, wherever on the pill it was. */
function fieldOf(event: Event): Element | undefined {
  const path = event.composedPath().filter(target => target instanceof Element)
  const isOnPill = tabEditor.isShown && path.some(({ id }) => id === 'omnibox')
  return path.find(isTextField) ?? (isOnPill ? tabEditor.input : undefined)
}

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
  if (text.trim()) searchbar.openTyped(urlParser.joinLines(text))
}

/** The editing menu of the interface's text fields. The engine's own menu appears nowhere. */
export const contextMenu = {
  initialize(): void {
    document.addEventListener('contextmenu', event => {
      event.preventDefault()
      event.stopPropagation()
      const field = fieldOf(event)
      if (field) openMenu(editingSections(field))
    })
  },
}
