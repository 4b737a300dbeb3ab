import { watchSight } from './sight.ts'

export interface FloatingBox {
  readonly content: HTMLElement
  /** Whether the user can have seen what they choose in it now. */
  isClear(): boolean
  remove(): void
}

/** Styles are set one by one, which no content security policy forbids. */
export function styled(style: Partial<CSSStyleDeclaration>): HTMLElement {
  const element = document.createElement('div')
  Object.assign(element.style, { boxSizing: 'border-box' }, style)
  return element
}

/** For how long, and how near to a first click, a second one makes a double click. */
const DOUBLE_CLICK = { ms: 500, px: 4 }

/** What takes the clicks on each box. */
const boxes = new Map<EventTarget, (event: MouseEvent) => void>()

/**
 * Keeps clicks on a box from the page, which may close its form at any click outside of it. To be called before the
 * page's scripts run: they may listen at the window too.
 */
export function keepClicks(): void {
  for (const type of ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick'] as const) {
    addEventListener(
      type,
      event => {
        const take = event.target && boxes.get(event.target)
        if (!take) return
        event.stopImmediatePropagation()
        if (type !== 'mousedown' && type !== 'click') return
        // The field keeps the focus.
        event.preventDefault()
        take(event)
      },
      true,
    )
  }
}

interface Spot {
  id: string
  x: number
  y: number
  /** Its lower edge instead, when the view has room for it only there. */
  endAbove?: number
}

/**
 * Shows something above all of the page, at a point of the view that then scrolls with the document. The page can
 * neither read nor restyle it, and it hears no click that the user can't have meant for it.
 */
export function floatNear(
  field: HTMLElement,
  content: HTMLElement,
  { id, x, y, endAbove }: Spot,
): FloatingBox {
  const host = document.createElement('div')
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  // What a shadow tree calls important is stronger than anything that its page can say.
  sheet.replaceSync(`:host {
    all: initial !important;
    position: absolute !important;
    left: ${scrollX + x}px !important;
    top: ${scrollY + y}px !important;
  }
  /* It can't be seen, but for the engine it covers whatever another box shows. */
  :host::backdrop { display: none !important; }`)
  root.adoptedStyleSheets = [sheet]
  root.append(content)
  host.id = id
  host.popover = 'manual'

  const { style } = sheet.cssRules[0] as CSSStyleRule
  const sight = watchSight(host, isClear =>
    style.setProperty('cursor', isClear ? 'pointer' : 'default', 'important'),
  )
  /** Whoever lets go elsewhere has thought better of it. */
  let pressed: Element | null = null
  /** Around the last press. */
  let spot = 'circle(0)'
  boxes.set(host, ({ type, isTrusted, clientX, clientY, offsetX, offsetY }) => {
    if (!isTrusted) return
    const hit = sight.isClear() ? root.elementFromPoint(clientX, clientY) : null
    if (type === 'mousedown') {
      pressed = hit
      spot = `circle(${DOUBLE_CLICK.px}px at ${offsetX}px ${offsetY}px)`
    }
    if (hit === pressed) hit?.dispatchEvent(new MouseEvent(type, { bubbles: true }))
  })

  // Outside a modal dialog nothing takes clicks, and other dialogs and popovers may close by them.
  const parent = field.closest('dialog[open], :popover-open') ?? document.body
  parent.append(host)
  host.showPopover()
  const { bottom, height } = host.getBoundingClientRect()
  if (endAbove !== undefined && bottom > innerHeight && height <= endAbove) {
    style.setProperty('top', `${scrollY + endAbove}px`, 'important')
    style.setProperty('translate', '0 -100%', 'important')
  }
  return {
    content,
    isClear: sight.isClear,
    remove() {
      sight.end()
      host.removeAttribute('id')
      // The first click may have closed it: an unseen spot takes the rest of a double click.
      boxes.set(host, () => {})
      content.style.visibility = 'hidden'
      style.setProperty('clip-path', spot, 'important')
      // A page that replaces its form blurs the field midway, and fails if what follows the form goes just then.
      setTimeout(() => {
        boxes.delete(host)
        host.remove()
      }, DOUBLE_CLICK.ms)
    },
  }
}
