import { globals } from '../line.ts'

const WANTED = 'corvellaWanted'
const GOES_BACK_WITHIN = 100

/** What had the keyboard last in a page, or asked for it: the first of them that can have it. */
interface Wanted {
  elements: HTMLElement[]
  options?: FocusOptions
}

const FIELDS = ['HTMLInputElement', 'HTMLTextAreaElement']

/** By these the engine gives it to something within. */
const OPENING = [
  'HTMLDialogElement.show',
  'HTMLDialogElement.showModal',
  'HTMLElement.showPopover',
  'HTMLElement.togglePopover',
]

/** By these to what had it before, or to what is missing or wrong in a form. */
const OTHERS = [
  'HTMLDialogElement.close',
  'HTMLDialogElement.requestClose',
  'HTMLElement.hidePopover',
  'HTMLFormElement.requestSubmit',
  ...[...FIELDS, 'HTMLSelectElement', 'HTMLFormElement', 'ElementInternals'].map(
    type => `${type}.reportValidity`,
  ),
]

type Methods = Record<string, (...args: unknown[]) => unknown>

/** Has `run` decide about each call of a method of the page's elements. */
function route(
  path: string,
  run: (element: HTMLElement, call: () => unknown, argument: unknown) => unknown,
): void {
  const [type, name] = path.split('.') as [string, string]
  const { prototype: methods } = globals[type] as { prototype: Methods }
  const method = methods[name]
  // An older engine has not all of them.
  if (!method) return
  methods[name] = function (this: HTMLElement, ...args) {
    return run(this, () => method.apply(this, args), args[0])
  }
}

/** All that it holds, also within web components. */
const elementsIn = (container: ParentNode): HTMLElement[] =>
  [...container.querySelectorAll<HTMLElement>('*')].flatMap(element =>
    element.shadowRoot ? [element, ...elementsIn(element.shadowRoot)] : element,
  )

/** Where Tab may stop: at no dialog itself. The engine refuses the focus to what else is none. */
const tabStops = (container: Element) =>
  elementsIn(container).filter(element => !element.matches('[tabindex^="-"], dialog'))

/** What may get the focus as this opens. */
function fieldsOf(opened: HTMLElement): HTMLElement[] {
  const wanted = opened.querySelectorAll<HTMLElement>('[autofocus]')
  if (!(opened instanceof HTMLDialogElement)) return [...wanted]
  return [...wanted, ...tabStops(opened), opened]
}

/** A frame of our window could take the keyboard from the address bar at any time. It waits until it is given it. */
export function waitForKeyboard(): (element: HTMLElement) => void {
  const depth = [...location.ancestorOrigins].filter(each => each === origin).length
  let own: Window = window
  for (let level = 0; level < depth; level++) own = own.parent
  // All frames of the page share it: unlike a tab, a frame forgets which of its elements had the keyboard.
  if (own === window) Object.defineProperty(window, WANTED, { value: { elements: [] } })
  const wanted = (own as unknown as Record<typeof WANTED, Wanted>)[WANTED]
  const remember = (elements: HTMLElement[], options: FocusOptions = { preventScroll: true }) =>
    Object.assign(wanted, { elements, options })
  const hasKeyboard = () => own.document.hasFocus()

  /** The engine gives no focus to what is inert. An open dialog is that only by itself. Gives what ends it. */
  function refuseFocus(opened?: HTMLElement): () => void {
    if (hasKeyboard()) return () => {}
    const dialogs = document.querySelectorAll<HTMLElement>(':modal')
    const parts = [document.documentElement, ...dialogs, ...(opened ? [opened] : [])]
    const changed = parts.filter(({ inert }) => !inert)
    for (const part of changed) part.inert = true
    return () => {
      for (const part of changed) part.inert = false
    }
  }
  function withoutFocus(call: () => unknown, opened?: HTMLElement): unknown {
    const end = refuseFocus(opened)
    try {
      return call()
    } finally {
      end()
    }
  }

  /** What has just been closed has the focus for a moment more. */
  function isFree(): boolean {
    const { activeElement: focused, body } = own.document
    return focused === body || !focused?.checkVisibility()
  }
  const { focus } = HTMLElement.prototype
  function giveFocus(): void {
    const { elements, options } = wanted
    for (const element of elements) {
      if (!hasKeyboard() || !isFree()) return
      // Not a part of a drawing. It may stand in another frame.
      if (element.namespaceURI === document.documentElement.namespaceURI) focus.call(element, options)
    }
  }
  /** For what has opened without the keyboard: the engine knows nobody to give that back to afterwards. */
  function followOpened(opened: HTMLElement, fields: HTMLElement[]): void {
    const { elements, options } = wanted
    remember(fields)
    function giveBack({ newState }: ToggleEvent): void {
      if (newState === 'open') return
      opened.removeEventListener('toggle', giveBack)
      // The page may have asked for something else since.
      if (!isFree() || wanted.elements.some(each => each.checkVisibility())) return
      remember(elements, options)
      giveFocus()
    }
    opened.addEventListener('toggle', giveBack)
  }
  function openWithoutFocus(opened: HTMLElement, call: () => unknown): unknown {
    const isAway = !hasKeyboard()
    const result = withoutFocus(call, opened)
    const fields = isAway ? fieldsOf(opened) : []
    if (fields.length > 0) followOpened(opened, fields)
    return result
  }

  /** A label, and the button of a form or a dialog, have the engine give the focus to something else. */
  function clickWithoutFocus(clicked: HTMLElement, call: () => unknown): unknown {
    const button = clicked.closest<HTMLButtonElement>('button, input')
    const opened = button?.commandForElement ?? button?.popoverTargetElement
    if (opened) return openWithoutFocus(opened as HTMLElement, call)
    const isHandedOn = clicked.closest('label') || button?.form?.matches('[method="dialog"], :invalid')
    return isHandedOn ? withoutFocus(call) : call()
  }

  route('HTMLElement.focus', (element, call, options) => {
    remember([element], options as FocusOptions | undefined)
    if (hasKeyboard()) call()
  })
  route('SVGElement.focus', (_drawing, call) => {
    if (hasKeyboard()) call()
  })
  const { focus: focusWindow } = window
  window.focus = () => {
    if (hasKeyboard()) focusWindow.call(window)
  }
  for (const type of FIELDS)
    route(`${type}.select`, (field, call) => {
      remember([field])
      withoutFocus(call)
    })
  for (const method of OPENING) route(method, openWithoutFocus)
  for (const method of OTHERS) route(method, (_element, call) => withoutFocus(call))
  route('HTMLElement.click', clickWithoutFocus)
  route('EventTarget.dispatchEvent', (target, call, event) => {
    const isClick = event instanceof MouseEvent && event.type === 'click' && target instanceof Element
    return isClick ? clickWithoutFocus(target, call) : call()
  })
  // A jump within the page gives it to its target, and one back to where the page was only after a moment.
  window.navigation.addEventListener('navigate', ({ hashChange, navigationType }) => {
    if (hashChange) setTimeout(refuseFocus(), navigationType === 'traverse' ? GOES_BACK_WITHIN : 0)
  })

  addEventListener('focusin', event => remember([event.composedPath()[0] as HTMLElement]))
  own.addEventListener('focus', () => setTimeout(giveFocus))

  let tabKey: KeyboardEvent | undefined
  function followTab(event: KeyboardEvent): void {
    tabKey = event.type === 'keydown' && event.key === 'Tab' && !event.ctrlKey ? event : undefined
  }
  addEventListener('keydown', followTab, true)
  addEventListener('keyup', followTab, true)
  // Tab has gone past the last control. A popup gets the keyboard back at once, for its first.
  addEventListener('blur', () => {
    if (tabKey && !hasKeyboard()) {
      const stops = tabStops(own.document.documentElement)
      remember(tabKey.shiftKey ? stops.reverse() : stops)
    }
    tabKey = undefined
  })

  // The engine passes over the attribute in a frame from elsewhere. A dialog that is open by now comes first.
  addEventListener('DOMContentLoaded', () => {
    remember([...wanted.elements, ...document.querySelectorAll<HTMLElement>('[autofocus]')])
    giveFocus()
  })
  return element => remember([element])
}
