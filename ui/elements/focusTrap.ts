/** The controls that Tab stops at. */
const FOCUSABLE =
  ':is(:is(button, input, select, textarea):enabled, summary, a[href], [tabindex="0"]):not([tabindex="-1"])'

export const tabStops = (container: HTMLElement): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(stop => stop.checkVisibility())

/** From the last control Tab goes on to the first: past it lie the page and the engine's own window frame. */
export function trapTab(container: HTMLElement, event: KeyboardEvent): void {
  const stops = tabStops(container)
  const [from, to] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const { activeElement } = document
  const isAtControl = activeElement !== container && container.contains(activeElement)
  if (isAtControl && activeElement !== from) return
  event.preventDefault()
  to?.focus()
}

/** The control that had the focus before it was disabled or taken away; it gets it back when it returns. */
const awaited = new WeakMap<HTMLElement, string | undefined>()

/**
 * Draws a container anew and leaves the focus where it was: on the control with the same `data-key`, and without one
 * on the container, which needs a `tabindex` for it.
 */
export function redrawKeepingFocus(container: HTMLElement, draw: () => void): void {
  const focused = document.activeElement
  if (!(focused instanceof HTMLElement) || !container.contains(focused)) {
    draw()
    return
  }
  const key = focused === container ? awaited.get(container) : focused.dataset.key
  draw()
  const same = key && container.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]:not(:disabled)`)
  awaited.set(container, same ? undefined : key)
  ;(same || container).focus({ preventScroll: true })
}
