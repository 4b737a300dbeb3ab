import { giveKeysBack } from '../elements/topLayer.ts'
import { webviews } from '../webviews/webviews.ts'
import { tabEditor } from './tabEditor.ts'

const STOPS = 'button, .tab-item'

const isIn = ({ target }: Event, selector: string) => (target as Element).closest(selector) !== null
const isSpace = (event: Event) => !isIn(event, `${STOPS}, #omnibox`)

function backToPage(): void {
  // Open, the address editor would take the keyboard back from the page.
  if (!tabEditor.container.contains(document.activeElement)) tabEditor.hide()
  webviews.focus()
}

export const barFocus = {
  /** A click on a bar's buttons leaves the keyboard with the page; who walks to them with keys stays there. */
  leaveWithPage(bar: HTMLElement): void {
    bar.addEventListener('click', event => {
      const { activeElement } = document
      const isOnButton = activeElement?.matches(STOPS) && bar.contains(activeElement)
      // Enter and Space click without a count.
      if (isOnButton && event.detail > 0) backToPage()
    })
    // A disabled button gets no click, but the press has taken the keyboard from the page all the same.
    bar.addEventListener('pointerup', event => {
      if (isIn(event, ':disabled')) backToPage()
    })
    // All other presses move no focus. A dialog and a menu thus give it back to the one that had it before.
    bar.addEventListener('mousedown', event => {
      const isPlainClick = event.button === 0 && !isIn(event, '[aria-haspopup]')
      if (isSpace(event) || (!isPlainClick && isIn(event, STOPS))) event.preventDefault()
    })
    bar.addEventListener('click', event => isSpace(event) && giveKeysBack(webviews.focus))
    bar.addEventListener('auxclick', () => giveKeysBack(webviews.focus))
  },

  initialize(): void {
    for (const id of ['navbar', 'toolbar']) barFocus.leaveWithPage(document.getElementById(id) as HTMLElement)
  },
}
