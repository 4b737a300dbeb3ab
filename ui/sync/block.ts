import { betweenPresses } from '../elements/betweenPresses.ts'
import { redrawKeepingFocus } from '../elements/focusTrap.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'

/** One subject of the view that people see while sync is on. */
export interface Block {
  element: HTMLElement
  /** Follows the status. */
  update?(): void
  /** Asks the main process for what it lists. */
  load?(): Promise<void>
}

export function section(id: string, title: string, picture: IconName, ...content: Node[]): HTMLElement {
  const heading = make('h3', '', icon(picture), title)
  heading.id = `${id}-title`
  const element = make('section', 'sync-section', heading, ...content)
  element.id = id
  element.setAttribute('aria-labelledby', heading.id)
  return element
}

/** A part of a block that is drawn anew as a whole. A control with the same `data-key` keeps the focus. */
export function makeBox(draw: () => Node[]) {
  const element = make('div', 'sync-box')
  element.tabIndex = -1
  const redraw = () => redrawKeepingFocus(element, () => element.replaceChildren(...draw()))
  return { element, redraw, redrawBetweenPresses: betweenPresses(element, redraw) }
}

export const fact = (name: string, value: string): Node[] => [make('dt', '', name), make('dd', '', value)]
