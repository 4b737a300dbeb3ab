import { RECEIVER } from '../../shared/wire.ts'
import { globals } from '../line.ts'

const WANTED = 'corvellaWanted'
const GOES_BACK_WITHIN = 100

/** What had the keyboard last in a page, or asked for it: the first of them that can have it. */
interface Wanted {
  elements: HTMLElement[]
  options?: FocusOptions
}

type Methods = Record<string, (...args: unknown[]) => unknown>

/** Has `run` decide about each call of a method of the page's elements. */
function route(
  path: string,
  run: (element: HTMLElement, call: () => unknown, argument: unknown) => unknown,
): void {
  const [type, name] = path.split('.') as [string, string]
  const { prototype: methods } = globals[type] as { prototype: Methods }
  const method = methods[name]!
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

/** The dialog or popover that it belongs to. */
function layerOf(element: Element): Element | null {
  const { host } = element.getRootNode() as Partial<ShadowRoot>
  return element.closest('dialog, [popover]') ?? (host ? layerOf(host) : null)
}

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
  /** What had it outside the dialog that these belong to is next, for when that has closed. */
  function remember(elements: HTMLElement[], options: FocusOptions = { preventScroll: true }): void {
    const layers = new Set(elements.map(layerOf))
    const others = wanted.elements.filter(other => other.isConnected && !layers.has(layerOf(other)))
    Object.assign(wanted, { elements: [...elements, ...others], options })
  }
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

  function onToggle({ target, newState }: ToggleEvent): void {
    if (hasKeyboard()) return
    const opened = target as HTMLElement
    setTimeout(refuseFocus(opened))
    if (newState !== 'open') return
    remember(fieldsOf(opened))
    // The engine knows nobody to give it back to when this closes.
    opened.addEventListener('toggle', giveFocus)
  }
  /** Whatever has led to these events, the engine gives the focus to something right after them. */
  function followEvents(root: Window | ShadowRoot): void {
    root.addEventListener('beforetoggle', event => onToggle(event as ToggleEvent), true)
    root.addEventListener('invalid', () => setTimeout(refuseFocus()), true)
    const onClick = ({ isTrusted, target }: Event) => {
      if (!isTrusted && target instanceof Element && target.closest('label')) setTimeout(refuseFocus())
    }
    root.addEventListener('click', onClick, true)
  }
  followEvents(window)
  // Not all of them leave a web component.
  route('Element.attachShadow', (_host, call) => {
    const root = call() as ShadowRoot
    followEvents(root)
    return root
  })

  route('HTMLElement.focus', (element, call, options) => {
    remember([element], options as FocusOptions | undefined)
    if (hasKeyboard()) call()
  })
  route('SVGElement.focus', (_drawing, call) => {
    if (hasKeyboard()) call()
  })
  const focusWhenGiven = HTMLElement.prototype.focus
  function holdBack(frame: Window & typeof globalThis): void {
    const { focus } = frame
    frame.focus = () => {
      if (hasKeyboard()) focus.call(frame)
    }
    frame.HTMLElement.prototype.focus = focusWhenGiven
  }
  holdBack(window)
  // A frame without an address gets no script of ours, and has methods of its own until the page reaches for it.
  const frames = HTMLIFrameElement.prototype
  const { get: documentOf } = Object.getOwnPropertyDescriptor(frames, 'contentDocument')!
  for (const name of ['contentDocument', 'contentWindow']) {
    const { get } = Object.getOwnPropertyDescriptor(frames, name)!
    Object.defineProperty(frames, name, {
      get() {
        const frame = documentOf!.call(this)?.defaultView
        if (frame && !(RECEIVER in frame) && frame.HTMLElement.prototype.focus !== focusWhenGiven)
          holdBack(frame)
        return get!.call(this)
      },
    })
  }
  for (const type of ['HTMLInputElement', 'HTMLTextAreaElement'])
    route(`${type}.select`, (field, call) => {
      remember([field])
      // A script that selects a text often copies it next, which needs the page as it was.
      const end = refuseFocus()
      try {
        call()
      } finally {
        end()
      }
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
