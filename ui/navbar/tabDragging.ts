import Sortable from 'sortablejs'

/** A press that moves less, in pixels, is still a click. */
const DRAG_DISTANCE = 25

/** Lets the user drag the items of a list into another order; `onDrop` gets the item, which lies at its new place. */
export function makeSortable(list: HTMLElement, onDrop: (item: HTMLElement) => void): void {
  Sortable.create(list, {
    direction: 'horizontal',
    animation: 160,
    easing: 'cubic-bezier(0.2, 0, 0, 1)',
    // The engine's own dragging shows a picture that can't be styled, and lets tabs be dropped into pages.
    forceFallback: true,
    fallbackTolerance: DRAG_DISTANCE,
    fallbackClass: 'tab-drag-copy',
    ghostClass: 'tab-drag-gap',
    onEnd: ({ item }) => onDrop(item),
  })
}
