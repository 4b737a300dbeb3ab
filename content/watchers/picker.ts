import type { PickedPart } from '../../messages/watchers.ts'
import { priceText } from './priceText.ts'
import { describePlace } from './row.ts'

const OVERLAY = 'all:initial;position:fixed;box-sizing:border-box;pointer-events:none;'
const BOX = `${OVERLAY}display:none;border:2px solid #0b57d0;border-radius:3px;background:rgb(11 87 208/14%)`
const TIP = `${OVERLAY}top:12px;left:50%;translate:-50%;width:max-content;max-width:90vw;padding:8px 16px;
  border-radius:16px;background:#2b2f36;color:#fff;font:13px system-ui,sans-serif;box-shadow:0 0 0 1px #fff4`
/** Many pages act on the press, before there is a click. */
const PRESSES = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'auxclick']

let stop: (() => void) | undefined

/** In the top layer, where no dialog of the page covers it. */
function overlay(style: string, text = ''): HTMLElement {
  const element = document.createElement('div')
  element.popover = 'manual'
  element.style.cssText = style
  element.textContent = text
  document.documentElement.append(element)
  element.showPopover()
  return element
}

function keepFromPage(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

function end(part: PickedPart | null): void {
  stop?.()
  corvellaPage.send('watchers:picked', part)
}

function start(): void {
  const box = overlay(BOX)
  const tip = overlay(TIP, 'Click the part of the page to watch (Esc to cancel)')
  const undo = [() => box.remove(), () => tip.remove()]
  let pointed: Element | undefined

  function listen(type: string, listener: (event: Event) => void): void {
    const ofUser = (event: Event) => corvellaPage.isUsersDoing(event) && listener(event)
    addEventListener(type, ofUser, true)
    undo.push(() => removeEventListener(type, ofUser, true))
  }

  function frame(): void {
    if (!pointed) return
    const { left, top, width, height } = pointed.getBoundingClientRect()
    box.style.cssText = `${BOX};display:block;left:${left}px;top:${top}px;width:${width}px;height:${height}px`
  }

  listen('pointermove', ({ target }) => {
    if (target instanceof Element) pointed = target
    frame()
  })
  listen('scroll', frame)
  for (const type of PRESSES) listen(type, keepFromPage)
  listen('click', event => {
    keepFromPage(event)
    const { target } = event
    if (!(target instanceof Element)) return
    end({ ...describePlace(target), text: priceText(target).trim().slice(0, 200) })
  })
  listen('keydown', event => {
    if ((event as KeyboardEvent).key !== 'Escape') return
    keepFromPage(event)
    end(null)
  })

  stop = () => {
    stop = undefined
    for (const each of undo) each()
  }
}

/** Lets the user click the part of the page that a watcher is to read, once it is told to. */
export function standByToPick(): void {
  corvellaPage.on('watchers:picking', isOn => {
    stop?.()
    if (isOn) start()
  })
}
