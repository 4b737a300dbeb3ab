import { clamp } from '../../ext/clamp.ts'
import { make } from '../elements/make.ts'
import { webviews } from '../webviews/webviews.ts'

const MIN_HEIGHT = 160
const STEP = 20
const DRAG = 'devPanelResize'

const maxHeight = () => Math.max(MIN_HEIGHT, Math.floor(innerHeight * 0.6))

export const clampHeight = (height: number): number => clamp(Math.round(height), MIN_HEIGHT, maxHeight())

/** The dock's top edge. While it is dragged only the dock follows; the page is told once, by `onResize`. */
export function dockHandle(dock: HTMLElement, onResize: (height: number) => void) {
  const element = make('div', 'corv-dev-handle')
  Object.assign(element, {
    role: 'separator',
    tabIndex: 0,
    ariaOrientation: 'horizontal',
    ariaLabel: 'Resize developer panel (Up and Down arrows)',
    ariaValueMin: MIN_HEIGHT,
  })
  /** Where the pointer would be at a height of nothing. */
  let base: number | undefined

  element.addEventListener('keydown', event => {
    const step = { ArrowUp: STEP, ArrowDown: -STEP }[event.key]
    if (!step) return
    event.preventDefault()
    onResize(dock.offsetHeight + step)
  })
  element.addEventListener('pointerdown', ({ button, pointerId, clientY }) => {
    if (button !== 0) return
    base = clientY + dock.offsetHeight
    element.setPointerCapture(pointerId)
    webviews.requestPlaceholder(DRAG)
    dock.classList.add('resizing')
  })
  element.addEventListener('pointermove', ({ clientY }) => {
    if (base !== undefined) dock.style.height = `${clampHeight(base - clientY)}px`
  })
  element.addEventListener('lostpointercapture', () => {
    base = undefined
    dock.classList.remove('resizing')
    onResize(dock.offsetHeight)
    webviews.hidePlaceholder(DRAG)
  })

  function show(height: number): void {
    dock.style.height = `${height}px`
    Object.assign(element, {
      ariaValueMax: maxHeight(),
      ariaValueNow: height,
      ariaValueText: `${height} pixels high`,
    })
  }

  return { element, show }
}
