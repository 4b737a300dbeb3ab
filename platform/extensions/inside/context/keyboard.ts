import { SEARCH_ENDED } from '../../../inPage/wire.ts'
import { isTabStop } from '../../../shared/tabStop.ts'
import { handle } from '../line.ts'

const WANTED = 'corvellaWanted'

/** What had the keyboard last in a page, or asked for it: the first of them that can have it. */
interface Wanted {
  elements: HTMLElement[]
  options?: FocusOptions
  /** With its tab. */
  isHidden?: boolean
}

type Methods = Record<string, (...args: unknown[]) => unknown>

/** Has `run` decide about each call of a method of a page's elements. */
function route(
  page: Window,
  path: string,
  run: (element: HTMLElement, call: () => unknown, argument: unknown) => unknown,
): void {
  const [type, name] = path.split('.') as [string, string]
  const { prototype: methods } = (page as unknown as Record<string, { prototype: Methods }>)[type]!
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

/** Where Tab may stop. The engine refuses the focus to what else is none. */
const tabStops = (container: Element) => elementsIn(container).filter(isTabStop)

/** The web component or frame that it is in. */
function hostOf(element: Element): Element | null {
  const { host, defaultView } = element.getRootNode() as { host?: Element; defaultView?: Window }
  return host ?? defaultView?.frameElement ?? null
}

/** The engine would tell only by giving it. */
const canHaveFocus = (element: HTMLElement) =>
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled') &&
  (element.tabIndex >= 0 ||
    element.matches('[tabindex], dialog') ||
    element.isContentEditable ||
    element.shadowRoot?.delegatesFocus === true)

/** What may get the focus as this opens. */
function fieldsOf(opened: HTMLElement): HTMLElement[] {
  const wanted = opened.querySelectorAll<HTMLElement>('[autofocus]')
  if (!(opened instanceof HTMLDialogElement)) return [...wanted]
  return [...wanted, ...tabStops(opened), opened]
}

/** The engine refuses a frame of our window the focus until it has the keyboard. What asked for it meanwhile gets it then. */
export function waitForKeyboard(): (bareFrame: Window) => void {
  const depth = [...location.ancestorOrigins].filter(each => each === origin).length
  let own: Window = window
  for (let level = 0; level < depth; level++) own = own.parent
  // All frames of the page share it: unlike a tab, a frame forgets which of its elements had the keyboard.
  if (own === window) Object.defineProperty(window, WANTED, { value: { elements: [] } })
  const wanted = (own as unknown as Record<typeof WANTED, Wanted>)[WANTED]
  /** What had it before is next, for when a dialog has closed. */
  function remember(elements: HTMLElement[], options: FocusOptions = { preventScroll: true }): void {
    const all = new Set([...elements, ...wanted.elements])
    Object.assign(wanted, { elements: [...all].filter(element => element.isConnected), options })
  }
  const hasKeyboard = () => own.document.hasFocus()
  const nextFocused = () => wanted.elements.find(canHaveFocus)

  // A key typed in one page of an extension lets all of them take the keyboard for some seconds. A hidden one is inert
  // meanwhile, to which the engine gives none. By the attribute libraries would see that, and open no dialog.
  const inert = new CSSStyleSheet()
  inert.replaceSync('* { interactivity: inert !important }')
  const inertRoots = new Set<Document | ShadowRoot>()
  function refuseFocus(element: Element): void {
    const root = element.getRootNode() as Document | ShadowRoot
    if (!inertRoots.has(root)) root.adoptedStyleSheets.push(inert)
    inertRoots.add(root)
  }
  function allowFocus(): void {
    for (const root of inertRoots)
      root.adoptedStyleSheets = root.adoptedStyleSheets.filter(sheet => sheet !== inert)
    inertRoots.clear()
    giveFocus()
  }
  handle('page.isShown', (isShown: boolean) => {
    wanted.isHidden = !isShown
    if (isShown) return allowFocus()
    // A modal dialog is open to the focus whatever is around it, such as a web component.
    for (const element of elementsIn(document)) if (element.matches(':root, :modal')) refuseFocus(element)
  })
  route(window, 'HTMLDialogElement.showModal', (dialog, call) => {
    if (wanted.isHidden && dialog.isConnected) refuseFocus(dialog)
    call()
  })
  const { focus: focusWindow } = window
  window.focus = () => {
    if (!wanted.isHidden) focusWindow.call(window)
  }

  /** What has just been closed has the focus for a moment more. */
  function isFree(): boolean {
    const { activeElement: focused, body } = own.document
    return focused === body || !focused?.checkVisibility()
  }
  // The engine goes by whose method it is: a frame that the keyboard is not in can't take it from the page around.
  const { focus } = (own as typeof globalThis & Window).HTMLElement.prototype
  function giveFocus(): void {
    const { elements, options } = wanted
    for (const element of elements) {
      if (!hasKeyboard() || !isFree()) return
      // Not a part of a drawing. It may stand in another frame.
      if (element.namespaceURI === document.documentElement.namespaceURI) focus.call(element, options)
    }
  }

  /** The engine passes over the attribute in a frame from elsewhere. A dialog that is open by now comes first. */
  function honourAutofocus(added: HTMLElement[]): void {
    remember([...wanted.elements, ...added.filter(element => element.matches('[autofocus]'))])
    giveFocus()
  }
  /** Many a popup draws its field only once it has read its settings. */
  const lateFields = new MutationObserver(changes => {
    if (nextFocused()) return lateFields.disconnect()
    const added = changes.flatMap(({ addedNodes }) => [...addedNodes])
    honourAutofocus(added.flatMap(node => (node instanceof HTMLElement ? [node, ...elementsIn(node)] : [])))
  })

  function onToggle({ target, newState }: ToggleEvent): void {
    if (hasKeyboard() || newState !== 'open') return
    const opened = target as HTMLElement
    remember(fieldsOf(opened))
    // The engine knows nobody to give it back to when this closes.
    opened.addEventListener('toggle', function giveBack({ newState }) {
      if (newState === 'open') return
      opened.removeEventListener('toggle', giveBack)
      giveFocus()
    })
  }
  const followToggles = (root: Window | ShadowRoot) =>
    root.addEventListener('beforetoggle', event => onToggle(event as ToggleEvent), true)
  followToggles(window)
  // Not all of them leave a web component.
  route(window, 'Element.attachShadow', (_host, call) => {
    const root = call() as ShadowRoot
    followToggles(root)
    lateFields.observe(root, { childList: true, subtree: true })
    return root
  })

  // A press or Tab gives the focus to something right after this event. That comes first.
  let isGiving = false
  own.addEventListener('focus', () => {
    isGiving = true
    setTimeout(() => {
      isGiving = false
      giveFocus()
    })
  })

  const { get: focusedIn } = Object.getOwnPropertyDescriptor(Document.prototype, 'activeElement')!
  /** Also in a frame without an address, which has methods of its own. */
  function followFocus(page: Window): void {
    route(page, 'HTMLElement.focus', (element, _call, options) => {
      if (hasKeyboard()) focus.call(element, options as FocusOptions | undefined)
      else if (canHaveFocus(element)) remember([element], options as FocusOptions | undefined)
    })
    for (const type of ['HTMLInputElement', 'HTMLTextAreaElement'])
      route(page, `${type}.select`, (field, call) => {
        remember([field])
        call()
      })
    page.addEventListener('focusin', event => remember([event.composedPath()[0] as HTMLElement]))
    const elementsOf = (event: Event) =>
      event.composedPath().filter((node): node is HTMLElement => 'tabIndex' in node)
    // The user is left in the link, field or editor that holds what was found, or in none.
    page.addEventListener(SEARCH_ENDED, event => {
      wanted.elements = elementsOf(event).filter(holder => isTabStop(holder) && canHaveFocus(holder))
    })

    /** By a press here, from a page beside this one. */
    let isComing = false
    /** The engine can give it to the frame alone, or take it back. By way of the window it gets to what wants it. */
    function bring(): void {
      const next = nextFocused()
      if (!hasKeyboard() || (next && !next.matches(':focus'))) focusWindow.call(own)
    }
    for (const type of ['focus', 'blur'])
      page.addEventListener(type, () => {
        if (isComing) setTimeout(bring)
        isComing = false
      })

    function onPress(event: MouseEvent, pressed: HTMLElement[], before: HTMLElement[]): void {
      // What has asked for the focus since comes first.
      if (!event.isTrusted || event.defaultPrevented || wanted.elements !== before) return
      const fields = pressed.filter(canHaveFocus)
      if (fields.length) remember(fields)
      // Who presses on plain text wants the keyboard in no field, also when coming from elsewhere.
      else if (focusedIn!.call(page.document) === page.document.body) wanted.elements = []
    }
    page.addEventListener(
      'mousedown',
      event => {
        isComing = !hasKeyboard()
        // No other event tells of the focus meanwhile.
        const pressed = isComing ? elementsOf(event) : []
        setTimeout(onPress, 0, event, pressed, wanted.elements)
      },
      true,
    )
  }
  followFocus(window)

  // A tab without the keyboard still knows which element has the focus, and the dialogs of libraries go by that.
  for (const { prototype } of [Document, ShadowRoot]) {
    const { get } = Object.getOwnPropertyDescriptor(prototype, 'activeElement')!
    Object.defineProperty(prototype, 'activeElement', {
      configurable: true,
      enumerable: true,
      get(this: Document | ShadowRoot) {
        let focused: Element | null = ((isGiving || !hasKeyboard()) && nextFocused()) || null
        while (focused && focused.getRootNode() !== this) focused = hostOf(focused)
        return focused ?? get!.call(this)
      },
    })
  }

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

  addEventListener('DOMContentLoaded', () => {
    honourAutofocus(elementsIn(document))
    lateFields.observe(document, { childList: true, subtree: true })
  })
  return followFocus
}
