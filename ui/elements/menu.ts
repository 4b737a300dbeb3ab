import { edit } from './editing.ts'
import { lastInput } from './lastInput.ts'
import { drawMenu, type MenuItem, menuItem, rowsOf } from './menuList.ts'
import { type Point, placeBeside, placeUnder } from './placement.ts'
import { FOCUS_SETTLES, rememberFocus, topHost } from './topLayer.ts'
import { createTypeAhead } from './typeAhead.ts'

export type { MenuItem } from './menuList.ts'

/** Long enough to move the pointer across a neighbouring item into an open submenu. */
const submenuDelay = 180
/** A right button held down, moved onto an item and released there chooses it; a mere click does not. */
const dragDistance = 6

let openedMenu: OpenMenu | undefined

/**
 * Shows a menu at a point of the window, under a button, or where the user last pressed. It has the keyboard until
 * it closes; then the focus goes back and the chosen item acts. The result is that item, or nothing.
 */
export function openMenu(
  sections: MenuItem[][],
  at: Point | Element = lastInput.at,
): Promise<MenuItem | undefined> {
  closeMenu()
  if (sections.flat().length === 0) return Promise.resolve(undefined)
  return new Promise(resolve => {
    openedMenu = new OpenMenu(sections, at, resolve)
  })
}

export function closeMenu(): void {
  openedMenu?.close()
}

class OpenMenu {
  /** Covers the window, so that a press outside the menu reaches it and not the page below. */
  readonly #layer = document.createElement('dialog')
  /** The menu and its open submenus, outermost first. */
  readonly #levels: HTMLElement[] = []
  readonly #anchor: Element | undefined
  readonly #restoreFocus = rememberFocus()
  readonly #pressedAt = lastInput.at
  readonly #findTyped = createTypeAhead()
  readonly #listening = new AbortController()
  readonly #whenClosed: (chosen: MenuItem | undefined) => void
  #submenuTimer: ReturnType<typeof setTimeout> | undefined
  #pointer: Point | undefined
  /** Where that was as a submenu opened. In a narrow window this can open beneath it, and a click there is not meant for it. */
  #openedAt: Point | undefined

  constructor(sections: MenuItem[][], at: Point | Element, whenClosed: (chosen?: MenuItem) => void) {
    this.#whenClosed = whenClosed
    this.#layer.className = 'menu-layer'
    topHost().append(this.#layer)
    // Over a page in full screen nothing but a modal dialog gets the keyboard.
    if (document.fullscreenElement) this.#layer.showModal()
    else {
      this.#layer.popover = 'manual'
      this.#layer.showPopover()
    }

    if (at instanceof Element) {
      this.#anchor = at
      at.ariaExpanded = 'true'
      this.#show(drawMenu(sections), at.getBoundingClientRect(), placeUnder)
    } else {
      this.#show(drawMenu(sections), new DOMRect(at.x, at.y, 0, 0), placeBeside)
    }
    if (lastInput.isKey) rowsOf(this.#innermost)[0]?.focus()

    const { signal } = this.#listening
    this.#layer.addEventListener('keydown', event => this.#onKey(event))
    this.#layer.addEventListener('pointermove', event => this.#onMove(event))
    this.#layer.addEventListener('pointerup', event => this.#onRelease(event))
    this.#layer.addEventListener('click', event => this.#onClick(event))
    this.#layer.addEventListener('auxclick', event => this.#onClick(event))
    this.#layer.addEventListener('contextmenu', event => this.#onContextMenu(event))
    window.addEventListener('blur', () => setTimeout(() => this.#onBlur(), FOCUS_SETTLES), { signal })
    window.addEventListener('resize', () => this.close(), { signal })
    // Escape ends a page's full screen before it gets here.
    document.addEventListener('webkitfullscreenchange', () => this.close(), { signal })
  }

  close(chosen?: MenuItem): void {
    if (openedMenu !== this) return
    openedMenu = undefined
    this.#listening.abort()
    clearTimeout(this.#submenuTimer)
    this.#layer.remove()
    if (this.#anchor) this.#anchor.ariaExpanded = 'false'
    this.#restoreFocus()
    this.#whenClosed(chosen)
  }

  /** With the keyboard still in the menu, it is another window that has it now. */
  #onBlur(): void {
    if (openedMenu !== this) return
    // A page that was given the keyboard just before the menu opened takes it only afterwards. The document can still
    // count as focused then.
    if (!this.#layer.contains(document.activeElement)) this.#innermost.focus({ preventScroll: true })
    else if (!document.hasFocus()) this.close()
  }

  get #innermost(): HTMLElement {
    return this.#levels.at(-1)!
  }

  #show(menu: HTMLElement, anchor: DOMRect, place: typeof placeBeside | typeof placeUnder): void {
    this.#layer.append(menu)
    this.#levels.push(menu)
    const window = { width: innerWidth, height: innerHeight }
    const placed = place(menu.getBoundingClientRect(), anchor, window, isRightToLeft(menu))
    menu.style.left = `${placed.x}px`
    menu.style.top = `${placed.y}px`
    if ('maxHeight' in placed) menu.style.maxHeight = `${placed.maxHeight}px`
    menu.focus({ preventScroll: true })
  }

  #openSubmenu(row: HTMLElement): void {
    const item = menuItem(row)
    if (!item?.submenu || row.ariaExpanded === 'true') return
    const { left, top, width, height } = row.getBoundingClientRect()
    row.ariaExpanded = 'true'
    this.#openedAt = this.#pointer
    this.#show(
      drawMenu([item.submenu], item.label),
      new DOMRect(left + 4, top - 6, width - 8, height + 12),
      placeBeside,
    )
  }

  #closeSubmenusOf(menu: Element): void {
    while (this.#levels.length > 1 && this.#innermost !== menu) {
      this.#levels.pop()!.remove()
      const opener = this.#innermost.querySelector<HTMLElement>('[aria-expanded="true"]')!
      opener.ariaExpanded = 'false'
      opener.focus({ preventScroll: true })
    }
  }

  #choose(row: HTMLElement | null, press: MouseEvent | KeyboardEvent): void {
    const item = row && menuItem(row)
    if (!item) return
    if (!item.submenu) {
      this.close(item)
      if (item.role) void edit(item.role)
      item.click?.(press)
      return
    }
    this.#openSubmenu(row)
    if (lastInput.isKey) rowsOf(this.#innermost)[0]?.focus()
  }

  #onMove(event: PointerEvent): void {
    this.#pointer = { x: event.clientX, y: event.clientY }
    const row = rowAt(event)
    if (row === document.activeElement || (event.movementX === 0 && event.movementY === 0)) return
    clearTimeout(this.#submenuTimer)
    const focused = row ?? this.#innermost
    focused.focus({ preventScroll: true })
    if (!row) return
    this.#submenuTimer = setTimeout(() => {
      if (row.ariaExpanded === 'true') return
      this.#closeSubmenusOf(row.parentElement!)
      row.focus({ preventScroll: true })
      this.#openSubmenu(row)
    }, submenuDelay)
  }

  /** Closing waits for the click: during the press the engine would take the focus from the page that just got it. */
  #onClick(event: MouseEvent): void {
    if (event.button === 2) return
    const isResting = event.clientX === this.#openedAt?.x && event.clientY === this.#openedAt.y
    if (event.target === this.#layer) this.close()
    else if (!isResting) this.#choose(rowAt(event), event)
  }

  #onRelease(event: PointerEvent): void {
    const moved = Math.hypot(event.clientX - this.#pressedAt.x, event.clientY - this.#pressedAt.y)
    if (event.button === 2 && moved > dragDistance) this.#choose(rowAt(event), event)
  }

  /** A right click beside the menu asks for another one there. */
  #onContextMenu(event: MouseEvent): void {
    event.preventDefault()
    event.stopPropagation()
    if (event.target !== this.#layer) return
    this.close()
    const { clientX, clientY } = event
    document
      .elementFromPoint(clientX, clientY)
      ?.dispatchEvent(
        new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX, clientY, button: 2 }),
      )
  }

  #onKey(event: KeyboardEvent): void {
    event.preventDefault()
    event.stopPropagation()
    clearTimeout(this.#submenuTimer)
    const { key } = event
    const menu = this.#innermost
    const rows = rowsOf(menu)
    const current = rows.indexOf(document.activeElement as HTMLElement)
    const row = rows[current] ?? null
    const hasSubmenu = row !== null && menuItem(row)?.submenu !== undefined
    const [inward, outward] = isRightToLeft(menu) ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']

    // In a submenu that the pointer has opened no row is chosen yet.
    if (key === 'ArrowDown' || (key === inward && !row)) rows[(current + 1) % rows.length]?.focus()
    else if (key === 'ArrowUp') rows.at(current <= 0 ? -1 : current - 1)?.focus()
    else if (key === 'Home' || key === 'PageUp') rows[0]?.focus()
    else if (key === 'End' || key === 'PageDown') rows.at(-1)?.focus()
    else if (key === 'Enter' || key === ' ' || (key === inward && hasSubmenu)) this.#choose(row, event)
    else if (this.#levels.length > 1 && (key === outward || key === 'Escape'))
      this.#closeSubmenusOf(this.#levels.at(-2)!)
    else if (key === 'Escape' || key === 'Tab') this.close()
    else if (key.length === 1) rows[this.#findTyped(key, rows.map(textOf), current)]?.focus()
  }
}

const textOf = (element: Element): string => element.textContent

const rowAt = (event: Event): HTMLElement | null =>
  (event.target as Element).closest<HTMLElement>('.menu-item:not([aria-disabled="true"])')

const isRightToLeft = (element: Element): boolean => getComputedStyle(element).direction === 'rtl'
