import Sortable from 'sortablejs'
import { platformType } from '../util/windowState.ts'

/** A press that moves less, in pixels, is still a click. */
const DRAG_DISTANCE = 5
const SELECTED = 'dragging-selected'
const DRAG_COPY = 'overlay-drag-copy'

interface DropListener {
  /** The dropped items in the order in which they stood, and the one that lies at its new place. */
  onDrop(items: HTMLElement[], dropped: HTMLElement, list: HTMLElement): void
}

const dragOptions: Sortable.Options = {
  animation: 200,
  // The engine's own dragging shows a picture that can't be styled.
  forceFallback: true,
  fallbackTolerance: DRAG_DISTANCE,
  fallbackClass: DRAG_COPY,
  preventOnFilter: false,
  scroll: true,
  scrollSensitivity: 100,
  scrollSpeed: 15,
  forceAutoScrollFallback: true,
}

const overlay = document.getElementById('task-overlay') as HTMLElement

/** In the order in which they stood when the drag began. */
let dragged: HTMLElement[] = []

const selectedItems = () => [...overlay.querySelectorAll<HTMLElement>(`.${SELECTED}:not(.${DRAG_COPY})`)]

/** With the key held, clicks pick several tabs for one drag. */
export function selectWithClicks(): void {
  const isKeyHeld = (event: MouseEvent) => (platformType === 'mac' ? event.metaKey : event.ctrlKey)
  overlay.addEventListener('click', event => {
    const item = (event.target as Element).closest('.task-tab-item')
    if (item && isKeyHeld(event)) item.classList.toggle(SELECTED)
    else for (const selected of selectedItems()) selected.classList.remove(SELECTED)
  })
}

/** Lets the user drag tasks into another order; `onDrop` gets the task, which lies at its new place. */
export function makeTasksSortable(area: HTMLElement, onDrop: (task: HTMLElement) => void): Sortable {
  return Sortable.create(area, {
    ...dragOptions,
    group: 'overlay-tasks',
    draggable: '.task-container',
    // A name that is being edited takes the pointer to select its text.
    filter: 'input:focus, button',
    ghostClass: 'task-drop-placeholder',
    onEnd: ({ item }) => onDrop(item),
  })
}

/** Lets the user drag tabs into this list and out of it. The picked ones come along. */
export function makeTabsSortable(list: HTMLElement, { onDrop }: DropListener): Sortable {
  return Sortable.create(list, {
    ...dragOptions,
    group: 'overlay-tabs',
    draggable: '.task-tab-item',
    filter: 'button',
    ghostClass: 'tab-drop-placeholder',
    onStart({ item }) {
      overlay.classList.add('is-dragging-tab')
      // A tab that was not picked is dragged alone.
      dragged = item.classList.contains(SELECTED) ? selectedItems() : [item]
      for (const other of dragged) other.classList.toggle('follows-drag', other !== item)
      if (Sortable.ghost && dragged.length > 1) Sortable.ghost.dataset.count = String(dragged.length)
    },
    onEnd({ item, to }) {
      overlay.classList.remove('is-dragging-tab')
      onDrop(dragged, item, to)
    },
  })
}
