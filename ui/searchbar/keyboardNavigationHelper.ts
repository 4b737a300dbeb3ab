const stopSelector = ':is(input, [tabindex="-1"]):not(.ignores-keyboard-focus)'

/** The lists of each group, in the order of the document. */
const groups = new Map<string, HTMLElement[]>()

const directions: Partial<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowUp: -1 }

function findCurrent(containers: readonly HTMLElement[], selector: string): HTMLElement | undefined {
  for (const container of containers) {
    const found = container.querySelector<HTMLElement>(selector)
    if (found) return found
  }
  return undefined
}

/** Moves the focus through the rows of lists that belong together, with Tab and the arrow keys. */
export const keyboardNavigationHelper = {
  moveFocus(group: string, direction: 1 | -1): void {
    const containers = groups.get(group) ?? []
    const stops = containers.flatMap(container => [...container.querySelectorAll<HTMLElement>(stopSelector)])
    const current = findCurrent(containers, '.fakefocus') ?? findCurrent(containers, ':focus')
    if (!current) {
      stops[0]?.focus()
      return
    }
    current.classList.remove('fakefocus')
    const start = stops.indexOf(current)
    if (start === -1 && direction === -1) return
    for (let step = 1; step < stops.length; step++) {
      const next = stops.at((start + step * direction) % stops.length)
      next?.focus()
      // What is hidden does not take the focus.
      if (document.activeElement === next) return
    }
  },

  /** Where the focus goes on from a row that is about to go: to the next row, or else to what its group begins with. */
  neighbourOf(row: HTMLElement): HTMLElement | undefined {
    const lists = [...groups.values()].find(containers => containers.some(each => each.contains(row))) ?? []
    const stops = lists.flatMap(list => [...list.querySelectorAll<HTMLElement>(stopSelector)])
    const rows = stops.filter(stop => stop.matches('.searchbar-item'))
    const place = rows.indexOf(row)
    return rows[place + 1] ?? rows[place - 1] ?? stops[0]
  },

  handleKeypress(group: string, event: KeyboardEvent): void {
    if (event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return
    const direction = event.key === 'Tab' ? (event.shiftKey ? -1 : 1) : directions[event.key]
    if (!direction) return
    event.preventDefault()
    keyboardNavigationHelper.moveFocus(group, direction)
  },

  addToGroup(group: string, container: HTMLElement): void {
    const members = groups.get(group) ?? []
    groups.set(group, members)
    const next = members.findIndex(
      member => container.compareDocumentPosition(member) & Node.DOCUMENT_POSITION_FOLLOWING,
    )
    members.splice(next === -1 ? members.length : next, 0, container)
    container.addEventListener('keydown', event => keyboardNavigationHelper.handleKeypress(group, event))
  },
}
