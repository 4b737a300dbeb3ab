import { inReadingOrder } from '../util/readingOrder.ts'

/**
 * Makes a group of `role="radio"` buttons one stop of the Tab key, in which the arrows move and choose. A click
 * checks its button.
 */
export function rovingRadios(group: HTMLElement): void {
  const items = [...group.querySelectorAll<HTMLElement>('[role="radio"]')]

  function placeStop(): void {
    const stop = items.find(item => item.ariaChecked === 'true') ?? items[0]
    for (const item of items) item.tabIndex = item === stop ? 0 : -1
  }

  for (const chosen of items) {
    chosen.addEventListener('click', () => {
      for (const item of items) item.ariaChecked = String(item === chosen)
      placeStop()
    })
  }

  group.addEventListener('keydown', event => {
    const at = items.indexOf(event.target as HTMLElement)
    const targets: Record<string, number> = {
      ArrowRight: at + 1,
      ArrowLeft: at - 1,
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      Home: 0,
      End: -1,
    }
    const target = targets[inReadingOrder(event.key)]
    if (at < 0 || target === undefined || event.altKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    event.stopPropagation()
    const item = items.at(target % items.length)
    item?.focus()
    item?.click()
  })

  group.role = 'radiogroup'
  placeStop()
}
