import { describePart } from './row.ts'

const OVERLAY = 'all:initial;position:fixed;box-sizing:border-box;pointer-events:none;'
const BOX = `${OVERLAY}display:none;border:2px solid #0b57d0;border-radius:3px;background:rgb(11 87 208/14%)`
const TIP = `${OVERLAY}top:12px;left:50%;translate:-50%;width:max-content;max-width:90vw;padding:8px 16px;
  border-radius:16px;background:#2b2f36;color:#fff;font:13px system-ui,sans-serif;box-shadow:0 0 0 1px #fff4`
/** Many pages act on the press, before there is a click. */
const PRESSES = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'auxclick'] as const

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

/** What the user sees there: over many a card lies an empty box of its link. */
function seenAt({ clientX: x, clientY: y, target }: MouseEvent): Element | undefined {
  const isSeen = (each: Element) => {
    const { left, right, top, bottom } = each.getBoundingClientRect()
    const isThere = x >= left && x <= right && y >= top && y <= bottom
    return isThere && (each instanceof HTMLInputElement || /\S/.test(each.textContent))
  }
  return document.elementsFromPoint(x, y).find(isSeen) ?? (target instanceof Element ? target : undefined)
}

/** The picker's own texts are gone by the time that the page is read. */
function end(picked?: Element): void {
  stop?.()
  corvellaPage.send('watchers:picked', picked ? describePart(picked) : null)
}

/** A click into a frame would act there, and never be heard of here. */
function keepOutOfFrames(): () => void {
  const style = new CSSStyleSheet()
  style.replaceSync('iframe, frame, object, embed { pointer-events: none !important }')
  document.adoptedStyleSheets.push(style)
  return () => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter(each => each !== style)
  }
}

function start(): void {
  const box = overlay(BOX)
  const tip = overlay(TIP, 'Click the part of the page to watch (Esc to cancel)')
  const undo = [() => box.remove(), () => tip.remove(), keepOutOfFrames()]
  let pointed: Element | undefined

  function listen<Type extends keyof WindowEventMap>(
    type: Type,
    listener: (event: WindowEventMap[Type]) => void,
  ): void {
    const ofUser = (event: WindowEventMap[Type]) => corvellaPage.isUsersDoing(event) && listener(event)
    addEventListener(type, ofUser, true)
    undo.push(() => removeEventListener(type, ofUser, true))
  }

  function choose(event: MouseEvent): void {
    keepFromPage(event)
    const seen = seenAt(event)
    if (seen) end(seen)
  }

  function frame(): void {
    if (!pointed) return
    const { left, top, width, height } = pointed.getBoundingClientRect()
    box.style.cssText = `${BOX};display:block;left:${left}px;top:${top}px;width:${width}px;height:${height}px`
  }

  listen('pointermove', event => {
    pointed = seenAt(event)
    frame()
  })
  listen('scroll', frame)
  // A disabled button, such as one that says "Sold out", gets no click.
  listen('pointerup', event => {
    if (event.button === 0 && event.target instanceof Element && event.target.closest(':disabled'))
      choose(event)
  })
  for (const type of PRESSES) listen(type, keepFromPage)
  listen('click', choose)
  listen('keydown', event => {
    if (event.key !== 'Escape') return
    keepFromPage(event)
    end()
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
