import { input } from '../elements/formControls.ts'
import { make, plainButton } from '../elements/make.ts'
import { showMessageBox } from '../elements/messageBox.ts'

/**
 * Ties a field to a text of the entry that is being edited. The result shows the text of the entry of now; a field
 * that shows it already keeps its cursor.
 */
export function bind<Key extends string>(
  control: HTMLInputElement | HTMLTextAreaElement,
  current: () => { [Name in Key]?: string } | undefined,
  key: Key,
  onInput = () => {},
): () => void {
  control.addEventListener('input', () => {
    const entry = current()
    if (entry) entry[key] = control.value
    onInput()
  })
  return () => {
    const text = current()?.[key] ?? ''
    if (control.value !== text) control.value = text
  }
}

/** A text in which every second part between asterisks is bold. */
export const withBold = (text: string): (string | HTMLElement)[] =>
  text.split('*').map((part, index) => (index % 2 === 1 ? make('strong', '', part) : part))

/** Steps that unfold; each is a text, or several parts with links among them. */
export const helpBox = (title: string, ...steps: (string | HTMLElement)[][]): HTMLElement =>
  make(
    'details',
    'bot-help',
    make('summary', '', title),
    make('ol', '', ...steps.map(step => make('li', '', ...step))),
  )

interface ListEntry {
  id: string
  name: string
  detail: string
}

/** The list beside an editor. */
export function drawEntries(
  list: HTMLElement,
  entries: readonly ListEntry[],
  selected: string | undefined,
  select: (id: string) => void,
): void {
  const hadFocus = list.contains(document.activeElement)
  const buttons = entries.map(({ id, name, detail }) => {
    const content = [make('span', '', name), make('small', '', detail)]
    const element = plainButton('bot-entry', () => select(id), ...content)
    element.ariaCurrent = String(id === selected)
    return element
  })
  list.replaceChildren(...buttons)
  if (hadFocus) buttons.find(({ ariaCurrent }) => ariaCurrent === 'true')?.focus()
}

/** One of several choices, with what it means. */
export function choice(group: string, title: string, meaning: string, onChoose: () => void) {
  const radio = Object.assign(make('input'), { type: 'radio', name: group })
  radio.addEventListener('change', onChoose)
  const note = make('small', '', meaning)
  const element = make('label', 'bot-choice', radio, make('span', '', make('strong', '', title), note))
  return { element, radio, note }
}

/** Shows only what was typed here: of a saved token the window knows no more than that there is one. */
export function tokenField(): { element: HTMLInputElement; explain(isSaved: boolean, source: string): void } {
  const element = input('password')
  return {
    element,
    explain(isSaved, source) {
      element.placeholder = isSaved ? 'Saved. Paste a new token to replace it.' : source
    },
  }
}

/** Enter gives the harmless answer. */
export const confirmed = async (message: string, action: string): Promise<boolean> =>
  (await showMessageBox({ type: 'question', message, buttons: [action, 'Cancel'], defaultId: 1 })) === 0
