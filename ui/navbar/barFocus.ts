import { giveKeysBack } from '../elements/topLayer.ts'
import { webviews } from '../webviews/webviews.ts'
import { tabEditor } from './tabEditor.ts'

const STOPS = 'button, .tab-item'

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
      // Its popover takes the keyboard, maybe only when its code has been loaded.
      if (activeElement?.ariaHasPopup === 'dialog') return
      // Enter and Space click without a count.
      if (isOnButton && event.detail > 0) backToPage()
    })
    // A disabled button gets no click, but the press has taken the keyboard from the page all the same.
    bar.addEventListener('pointerup', ({ target }) => {
      if ((target as Element).closest(':disabled')) backToPage()
    })
    // The menu of a right click, and what a middle click does, leave the keyboard where it is.
    bar.addEventListener('mousedown', event => {
      if (event.button !== 0 && (event.target as Element).closest(STOPS)) event.preventDefault()
    })
    bar.addEventListener('auxclick', () => giveKeysBack(webviews.focus))
  },

  initialize(): void {
    for (const id of ['navbar', 'toolbar']) barFocus.leaveWithPage(document.getElementById(id) as HTMLElement)
  },
}
