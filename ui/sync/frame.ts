import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'

/** What the panel shows in one state of sync. */
export interface View {
  element: HTMLElement
  /** Follows the status without touching what the user has typed. */
  update?(): void
  /** Shows a sentence in the view's main line. */
  say(text: string, isError?: boolean): void
}

/** Everything that runs, by name. */
const busy = new Set<string>()
/** These may end behind a closed panel; the result of all others has to be seen. */
const MAY_END_UNSEEN = /^(?:type|offer):|^(?:sync-now|pause)$/

let shown: View | undefined

export const overlay = makeOverlay({
  id: 'sync-panel',
  title: 'Sync',
  icon: 'carbon:renew',
  sub: 'End-to-end encrypted. Passwords and cookies are never synced.',
  staysOpen: () => busy.size > 0,
  onClose() {
    shown = undefined
  },
})

// A disabled button would drop the keyboard, and with it the keys of the panel: ours only say that they are.
overlay.body.addEventListener(
  'click',
  event => {
    if (!(event.target as Element).closest('[aria-disabled="true"]')) return
    event.preventDefault()
    event.stopPropagation()
  },
  true,
)

export function setDisabled(button: HTMLButtonElement, isDisabled: boolean): void {
  button.ariaDisabled = String(isDisabled)
}

function holdOpen(): void {
  overlay.busy = [...busy].some(key => !MAY_END_UNSEEN.test(key))
  overlay.closeButton.disabled = overlay.busy
  overlay.closeButton.title = overlay.busy ? 'Wait until this finishes' : 'Close'
}

export const isBusy = (key: string): boolean => busy.has(key)

/** Does a work that must not run twice at once; nothing when it runs already. */
export async function once<Result>(key: string, work: () => Promise<Result>): Promise<Result | undefined> {
  if (busy.has(key)) return undefined
  busy.add(key)
  holdOpen()
  try {
    return await work()
  } finally {
    busy.delete(key)
    holdOpen()
    shown?.update?.()
  }
}

/** The same, shown by the button that has started it. */
export function whileBusy<Result>(
  key: string,
  button: HTMLButtonElement,
  label: string,
  work: () => Promise<Result>,
): Promise<Result | undefined> {
  return once(key, async () => {
    const content = [...button.childNodes]
    button.replaceChildren(icon('carbon:renew corv-spin'), make('span', '', label))
    setDisabled(button, true)
    button.ariaBusy = 'true'
    try {
      return await work()
    } finally {
      button.replaceChildren(...content)
      setDisabled(button, false)
      button.ariaBusy = 'false'
    }
  })
}

export function showView(view: View): void {
  shown = view
  overlay.confirming = undefined
  overlay.body.replaceChildren(view.element)
  view.update?.()
  overlay.body.scrollTop = 0
  overlay.focusFirst()
}

export const showPanel = (): void => {
  overlay.show()
  holdOpen()
}

/** In whatever view the last answer has led to. */
export const sayInView = (text: string, isError = false): void => shown?.say(text, isError)

/** A remark above the view, which goes with it. */
export const remarkInView = (remark: HTMLElement): void => shown?.element.prepend(remark)

export const updateView = (): void => shown?.update?.()

export const viewElement = (name: string, ...content: Node[]): HTMLElement =>
  make('div', `sync-view sync-${name}`, ...content)
