import { createItem, type SearchbarItem } from './searchbarItem.ts'

export interface LazyList {
  /** Gives an empty row. Attach it, and hand it to `lazyRenderItem` before the next one is made. */
  createPlaceholder(): HTMLElement
  lazyRenderItem(placeholder: HTMLElement, item: SearchbarItem): void
}

/** As many rows fill the first screen; they are drawn at once, so that it does not flicker. */
const DRAWN_AT_ONCE = 25
const DRAWN_WITHIN = '750px'

/** Draws the rows of a long list as they come near the visible part of the element that scrolls. */
export function createLazyList(root: HTMLElement): LazyList {
  const items = new Map<Element, SearchbarItem>()
  const observer = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        const item = items.get(target)
        if (!isIntersecting || !item) continue
        observer.unobserve(target)
        items.delete(target)
        target.replaceWith(createItem(item))
      }
    },
    { root, rootMargin: DRAWN_WITHIN },
  )
  let count = 0

  return {
    createPlaceholder() {
      const placeholder = document.createElement('div')
      placeholder.className = 'searchbar-item placeholder'
      return placeholder
    },

    lazyRenderItem(placeholder, item) {
      count += 1
      if (count <= DRAWN_AT_ONCE) {
        placeholder.replaceWith(createItem(item))
        return
      }
      items.set(placeholder, item)
      observer.observe(placeholder)
    },
  }
}
