/** What leads to the focused element in a new drawing of the same tasks. */
function selectorOf(focused: Element): string | undefined {
  const { tab, task } = (focused.closest('[data-tab], [data-task]') as HTMLElement | null)?.dataset ?? {}
  if (tab) return `[data-tab="${CSS.escape(tab)}"]`
  return task && `.task-container[data-task="${CSS.escape(task)}"] .${CSS.escape(focused.classList[0] ?? '')}`
}

/** Remembers where the keyboard is, in a name that is being typed too; the result brings it back after a redraw. */
export function rememberPlace(overlay: HTMLElement): () => void {
  const { activeElement } = document
  const marked = overlay.querySelector<HTMLElement>('.fakefocus')?.dataset.tab
  const selector = activeElement && overlay.contains(activeElement) ? selectorOf(activeElement) : undefined
  const { scrollTop } = overlay
  const selection =
    activeElement instanceof HTMLInputElement
      ? ([activeElement.selectionStart, activeElement.selectionEnd] as const)
      : undefined

  return () => {
    overlay.scrollTop = scrollTop
    if (marked && !overlay.querySelector('.fakefocus')) {
      overlay.querySelector(`[data-tab="${CSS.escape(marked)}"]`)?.classList.add('fakefocus')
    }
    const place = selector && overlay.querySelector<HTMLElement>(selector)
    if (!place) return
    place.focus({ preventScroll: true })
    if (selection && place instanceof HTMLInputElement) place.setSelectionRange(...selection)
  }
}
