import Sortable from 'sortablejs'
import { isRightToLeft } from '../../localization/index.ts'
import { make } from '../elements/make.ts'

/** A press that moves less, in pixels, is still a click. */
const DRAG_DISTANCE = 25

/**
 * The library takes all that lies right of a row's last item for the row's end, which from right to left is the whole
 * row. In a column it goes by the order of the items alone, as long as the pointer is above one of them.
 */
const FROM_RIGHT_TO_LEFT: Sortable.Options = {
  direction: 'vertical',
  onMove({ relatedRect }, pointer) {
    const { clientX } = pointer as MouseEvent
    return clientX >= relatedRect.left && clientX <= relatedRect.right
  },
}

/** Lets the user drag the items of a list into another order; `onDrop` gets the item, which lies at its new place. */
export function makeSortable(list: HTMLElement, onDrop: (item: HTMLElement) => void): void {
  // Over a tab's page the pointer's events would be the page's, and the drag would never learn of its end.
  const shield = make('div', 'tab-drag-shield')
  Sortable.create(list, {
    ...(isRightToLeft() ? FROM_RIGHT_TO_LEFT : { direction: 'horizontal' }),
    animation: 160,
    easing: 'cubic-bezier(0.2, 0, 0, 1)',
    // The engine's own dragging shows a picture that can't be styled, and lets tabs be dropped into pages.
    forceFallback: true,
    fallbackTolerance: DRAG_DISTANCE,
    fallbackClass: 'tab-drag-copy',
    ghostClass: 'tab-drag-gap',
    onChoose: () => document.body.append(shield),
    onEnd: ({ item }) => onDrop(item),
  })
  // Not at the drag's own end, which does not come when the tab is closed under the pointer.
  for (const type of ['pointerup', 'pointercancel']) addEventListener(type, () => shield.remove(), true)
}
