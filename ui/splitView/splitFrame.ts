import type { ViewBounds } from '../../messages/tabs/pages.ts'
import { icon } from '../elements/icon.ts'
import { make, plainButton } from '../elements/make.ts'
import { placeAt } from '../elements/placeAt.ts'
import { barFocus } from '../navbar/barFocus.ts'
import { keybindings } from '../windows/keybindings.ts'
import { EVEN_RATIO, GAP, HEADER, LARGEST_RATIO, type Side, SMALLEST_RATIO } from './panes.ts'

/** What the user does with the divider and the header. */
export interface FrameActions {
  select(side: Side): void
  swap(): void
  close(): void
  moveDivider(ratio: number): void
  /** Moves the divider from where it is. */
  stepDivider(by: number): void
  startDrag(): void
  drag(x: number): void
  endDrag(): void
}

export interface PaneTitle {
  text: string
  isSelected: boolean
}

const KEYBOARD_STEP = 0.05

function makeButton(
  className: string,
  { title = '', label = title }: { title?: string; label?: string },
  onClick: () => void,
) {
  const button = plainButton(className, onClick)
  button.title = title
  button.ariaLabel = label || null
  return button
}

function makeDivider(actions: FrameActions): HTMLElement {
  const divider = make('div', 'corv-split-divider', make('div', 'corv-split-grip'))
  divider.id = 'corv-split-divider'
  divider.role = 'separator'
  divider.ariaOrientation = 'vertical'
  divider.ariaLabel = 'Split view divider: arrow keys resize the panes'
  divider.ariaValueMin = String(SMALLEST_RATIO * 100)
  divider.ariaValueMax = String(LARGEST_RATIO * 100)
  divider.tabIndex = 0
  divider.hidden = true

  divider.addEventListener('pointerdown', event => {
    if (event.button !== 0) return
    event.preventDefault()
    divider.setPointerCapture(event.pointerId)
    actions.startDrag()
  })
  divider.addEventListener('pointermove', event => {
    if (divider.hasPointerCapture(event.pointerId)) actions.drag(event.clientX)
  })
  divider.addEventListener('lostpointercapture', () => actions.endDrag())
  divider.addEventListener('dblclick', () => actions.moveDivider(EVEN_RATIO))

  const keys: Partial<Record<string, () => void>> = {
    ArrowLeft: () => actions.stepDivider(-KEYBOARD_STEP),
    ArrowRight: () => actions.stepDivider(KEYBOARD_STEP),
    Home: () => actions.moveDivider(SMALLEST_RATIO),
    End: () => actions.moveDivider(LARGEST_RATIO),
  }
  divider.addEventListener('keydown', event => {
    const act = keys[event.key]
    if (!act) return
    event.preventDefault()
    event.stopPropagation()
    act()
  })
  return divider
}

/** What the interface draws between and above the two pages. */
export function createSplitFrame(actions: FrameActions) {
  const divider = makeDivider(actions)
  const titles: Record<Side, HTMLElement> = {
    a: makeButton('corv-split-title corv-side-a', {}, () => actions.select('a')),
    b: makeButton('corv-split-title corv-side-b', {}, () => actions.select('b')),
  }
  const swap = makeButton(
    'corv-split-button',
    { title: 'Swap panes', label: 'Swap split panes' },
    actions.swap,
  )
  swap.append(icon('carbon:arrows-horizontal'))
  const close = makeButton(
    'corv-split-button',
    { title: `Close split view${keybindings.hint('toggleSplitView')}`, label: 'Close split view' },
    actions.close,
  )
  close.append(icon('carbon:close'))
  const pill = make('div', 'corv-split-pill', swap, close)

  const header = make('div', 'corv-split-header', titles.a, pill, titles.b)
  header.role = 'group'
  header.ariaLabel = 'Split view'
  header.hidden = true
  barFocus.leaveWithPage(header)

  const outline = () => make('div', 'corv-split-ghost')
  const outlines: Record<Side, HTMLElement> = { a: outline(), b: outline() }
  const ghosts = make('div', 'corv-split-ghosts', outlines.a, outlines.b)
  ghosts.ariaHidden = 'true'
  ghosts.hidden = true

  document.getElementById('webviews')?.after(ghosts, header, divider)

  return {
    /** Shows divider and header for the two panes of a page area. */
    place(area: ViewBounds, panes: Record<Side, ViewBounds>, ratio: number): void {
      const gap = panes.a.x + panes.a.width
      placeAt(divider, { x: gap, y: area.y + HEADER, width: GAP, height: panes.a.height })
      // Panels beside the page area begin at its top edge, which is now under the header.
      placeAt(header, { x: area.x, y: area.y, width: innerWidth - area.x, height: HEADER })
      titles.a.style.width = `${panes.a.width}px`
      titles.b.style.left = `${panes.b.x - area.x}px`
      titles.b.style.width = `${panes.b.width}px`
      pill.style.left = `${gap + GAP / 2 - area.x}px`
      for (const side of ['a', 'b'] as const) placeAt(outlines[side], panes[side])
      divider.ariaValueNow = String(Math.round(ratio * 100))
    },

    setTitle(side: Side, { text, isSelected }: PaneTitle): void {
      const title = titles[side]
      title.textContent = text
      title.title = `${side === 'a' ? 'Left' : 'Right'} pane: ${text}`
      title.classList.toggle('selected', isSelected)
      title.ariaPressed = String(isSelected)
    },

    toggle(isShown: boolean): void {
      divider.hidden = !isShown
      header.hidden = !isShown
      document.body.classList.toggle('corv-split-active', isShown)
    },

    toggleDrag(isDragging: boolean): void {
      ghosts.hidden = !isDragging
      divider.classList.toggle('dragging', isDragging)
      document.body.classList.toggle('corv-split-dragging', isDragging)
    },
  }
}
