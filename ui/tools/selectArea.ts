import { clamp } from '../../ext/clamp.ts'
import type { ViewBounds } from '../../messages/tabs/pages.ts'
import type { Area, Capture, Failure } from '../../messages/tools.ts'
import { openDialog } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { placeAt } from '../elements/placeAt.ts'
import { smallButton } from '../elements/smallButton.ts'

const SMALLEST = 4
const HOW = 'Drag to select an area. Enter takes the whole view, Esc cancels.'

/** Lets the user drag an area out of a picture that lies exactly on the page. */
function makeStage(picture: HTMLElement, bounds: ViewBounds, take: (area: Area) => void): HTMLElement {
  const size = make('span', 'shot-size')
  const box = make('div', 'shot-sel', size)
  const stage = make('div', 'shot-stage', picture, box)
  box.hidden = true
  placeAt(stage, bounds)

  const pointOf = ({ clientX, clientY }: PointerEvent) => ({
    x: clamp(clientX - bounds.x, 0, bounds.width),
    y: clamp(clientY - bounds.y, 0, bounds.height),
  })
  let start: { x: number; y: number } | undefined

  function areaTo(event: PointerEvent): Area | undefined {
    if (!start) return undefined
    const { x, y } = pointOf(event)
    const [width, height] = [Math.abs(x - start.x), Math.abs(y - start.y)]
    return { x: Math.min(x, start.x), y: Math.min(y, start.y), width, height }
  }

  stage.addEventListener('pointerdown', event => {
    if (event.button !== 0) return
    event.preventDefault()
    stage.setPointerCapture(event.pointerId)
    start = pointOf(event)
  })
  stage.addEventListener('pointermove', event => {
    const area = areaTo(event)
    if (!area) return
    placeAt(box, area)
    size.textContent = `${Math.round(area.width)} x ${Math.round(area.height)}`
    box.hidden = false
  })
  stage.addEventListener('pointerup', event => {
    const area = areaTo(event)
    start = undefined
    if (area && area.width >= SMALLEST && area.height >= SMALLEST) take(area)
    else box.hidden = true
  })
  return stage
}

/**
 * Gives the chosen area of the page, "whole", or nothing after a cancel. It begins before the picture is there: until
 * then a drag would go to the page.
 */
export function selectArea(
  taking: Promise<Capture | Failure>,
  bounds: ViewBounds,
): Promise<Area | 'whole' | undefined> {
  return openDialog<Area | 'whole' | undefined>({
    className: 'shot-region',
    dismissed: undefined,
    draw(panel, answer) {
      const whole = smallButton('Whole view', () => answer('whole'), { icon: 'carbon:fit-to-screen' })
      const cancel = smallButton('Cancel', () => answer(undefined), { icon: 'carbon:close' })
      const picture = Object.assign(make('img'), { alt: '', draggable: false })
      taking.then(taken => {
        if ('error' in taken) answer(undefined)
        else picture.src = taken.dataUrl
      })
      whole.autofocus = true
      panel.ariaLabel = 'Select an area of the page'
      panel.append(
        makeStage(picture, bounds, answer),
        make('div', 'shot-bar', make('span', 'tools-name', HOW), whole, cancel),
      )
      panel.addEventListener('keydown', event => {
        if (event.key !== 'Enter' || event.target instanceof HTMLButtonElement) return
        event.preventDefault()
        answer('whole')
      })
    },
  })
}
