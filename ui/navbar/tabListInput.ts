import { isRightToLeft } from '../../localization/index.ts'
import { inReadingOrder } from '../util/readingOrder.ts'
import { isMouseWheel } from './tabSwipe.ts'

/** How far one notch of a mouse wheel moves the tabs, in pixels. */
const WHEEL_STEP = 120

const STEPS: Partial<Record<string, (index: number, last: number) => number>> = {
  ArrowLeft: index => index - 1,
  ArrowRight: index => index + 1,
  Home: () => 0,
  End: (_, last) => last,
}

/** The arrow keys go through the tabs; Enter and Space show one. */
export function moveWithKeys(list: HTMLElement): void {
  list.addEventListener('keydown', event => {
    const items = [...list.children] as HTMLElement[]
    const index = items.indexOf(event.target as HTMLElement)
    if (index === -1) return
    if (event.key === 'Enter' || event.key === ' ') items[index]?.click()
    else items[STEPS[inReadingOrder(event.key)]?.(index, items.length - 1) ?? -1]?.focus()
  })
}

/** A mouse has no way to roll sideways. */
export function scrollWithWheel(list: HTMLElement): void {
  const step = isRightToLeft() ? -WHEEL_STEP : WHEEL_STEP
  list.addEventListener(
    'wheel',
    event => {
      if (isMouseWheel(event) && !event.ctrlKey) list.scrollLeft += Math.sign(event.deltaY) * step
    },
    { passive: true },
  )
}
