/** An open list in our own style would close on its old choice with Tab, where the system's lists take the new one. */
export function chooseWithTab(): void {
  addEventListener(
    'keydown',
    ({ key, target }) => {
      const select = key === 'Tab' && target instanceof HTMLOptionElement && target.closest('select')
      if (!select || select.selectedIndex === target.index) return
      select.selectedIndex = target.index
      for (const type of ['input', 'change']) select.dispatchEvent(new Event(type, { bubbles: true }))
    },
    { capture: true },
  )
}
