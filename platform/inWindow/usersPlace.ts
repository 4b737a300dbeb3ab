import { isPage } from './controlledFrame.ts'
import { endRightsOf } from './lateFocus.ts'

/** How long the engine takes at most to move the keyboard into a page. */
const TAB_KEY_ARRIVES_WITHIN = 100

/** Knows where in the window the user is: a page of an extension can take the keyboard by itself at any time. */
export function followUser() {
  let place: HTMLElement | undefined
  let hasPressedTab = false

  function goTo(element: HTMLElement): void {
    // The window hears of no focus that goes from one page to another.
    if (element !== place) endRightsOf(place)
    place = element
    hasPressedTab = false
  }

  /** No event tells of the focus that this key moves into a page. */
  function followTab(): void {
    const { activeElement } = document
    if (hasPressedTab && isPage(activeElement)) goTo(activeElement)
  }

  addEventListener('focusin', ({ target }) => goTo(target as HTMLElement))
  addEventListener(
    'keydown',
    ({ key }) => {
      hasPressedTab = key === 'Tab'
      if (hasPressedTab) setTimeout(followTab, TAB_KEY_ARRIVES_WITHIN)
    },
    true,
  )
  return {
    goTo,
    get(): HTMLElement | undefined {
      followTab()
      return place
    },
  }
}
