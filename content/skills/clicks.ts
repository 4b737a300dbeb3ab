import { isOpened, isTurnedOn } from './boxes.ts'
import { forgetPress, noteOffered, noteOpener, notePress, reportOpeners } from './choices.ts'
import { isControlItself, isWithinComponent } from './components.ts'
import { canBeHit, peersOf } from './hits.ts'
import { looksOf, unmarkedControl } from './lists.ts'
import { describe, report, reportForAgent } from './report.ts'
import { CONTROLS, clickedControl, isTextField } from './targets.ts'
import { finishWriting, reportComponent, reportFilledLogin, writtenField } from './writing.ts'

let lastClicked: Element | undefined
/** Tells the click that the engine adds to the user's last action. */
let isEcho: ((click: MouseEvent) => boolean) | undefined
/** As it was when the mouse went down: some menus open before the click. */
let wasOpened: boolean | undefined

export function expectEcho(isIt: (click: MouseEvent) => boolean): void {
  isEcho = isIt
}

/** What a key does is no part of the last click. */
export function endClick(): void {
  isEcho = undefined
  wasOpened = undefined
}

export function forgetClicks(): void {
  endClick()
  lastClicked = undefined
}

/** Some show by their classes alone that they are on. Another click would turn them off. */
const withLooks = (element: Element) => ({ ...describe(element), looks: looksOf(element) })

export function onPress(event: PointerEvent): void {
  const { target } = event
  noteOffered()
  isEcho = undefined
  const control = clickedControl(event)
  wasOpened = control && isOpened(control)
  if (!(target instanceof Element)) return
  notePress(target, control)
  noteOpener(target, control)
}

/** Also hears the clicks of scripts, for their echo. */
export function onClick(event: MouseEvent): void {
  const wasEcho = isEcho?.(event)
  isEcho = undefined
  if (wasEcho) return
  const marked = clickedControl(event)
  const isInComponent = isWithinComponent(event) || (!marked && isControlItself(event.target))
  if (isInComponent && corvellaPage.isUsersDoing(event)) {
    forgetPress()
    reportComponent(event.target as Element)
    return
  }
  const element = marked ?? (event.target instanceof Element ? unmarkedControl(event.target) : undefined)
  if (!element) return
  // Also what is drawn in a label in the place of its box hands the click on.
  const control = element.closest('label')?.control
  if (control && control !== element) isEcho = ({ target }) => target === control
  // A web component can have such a label within it.
  else isEcho = ({ target, timeStamp }) => target === element && timeStamp === event.timeStamp
  if (!corvellaPage.isUsersDoing(event)) return
  if (element instanceof HTMLLabelElement && isTextField(control)) return
  forgetPress()
  finishWriting(document.activeElement === writtenField())
  const clicks = element === lastClicked ? event.detail : 1
  lastClicked = element
  if (marked) reportClick(marked, clicks)
  else reportUnmarked(element, clicks)
}

function reportUnmarked(element: Element, clicks: number): void {
  const { x, y, width, height } = element.getBoundingClientRect()
  const inMiddle = document.elementFromPoint(x + width / 2, y + height / 2)?.closest(CONTROLS)
  const el = withLooks(element)
  if (inMiddle && element.contains(inMiddle)) reportForAgent(el)
  else report({ t: 'click', el, clicks, ...(canBeHit(element) && { peers: peersOf(element, el) }) }, element)
}

export function reportClick(element: Element, clicks = 1): void {
  if (element.matches('button, input')) reportFilledLogin((element as HTMLButtonElement).form)
  reportOpeners(element)
  const isOn = isTurnedOn(element)
  // The engine has ticked a box before its click is heard, but not for one on its label.
  const on = element.matches('input') ? isOn : !isOn
  const opens = isOn === undefined && (wasOpened ?? isOpened(element)) === false
  const isStated = opens || isOn !== undefined
  const el = !isStated && element.matches('button') ? withLooks(element) : describe(element)
  const peers = canBeHit(element) && { peers: peersOf(element, el) }
  report({ t: 'click', el, clicks, ...(isStated && { on }), ...peers }, element)
}
