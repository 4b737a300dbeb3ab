import { isProgramsDoing } from './keyboardLoan.ts'
import { receive } from './line.ts'
import { focusedElement } from './place.ts'

/** By then the program's step has led to another page, or leads nowhere. */
const STEP_LIMIT = 20_000

const isEmpty = (field: HTMLElement) =>
  ('value' in field ? String(field.value) : (field.textContent ?? '')).trim() === ''

/**
 * The user can write in a page in which a program works. What they have written counts as unsaved work when it is the
 * program that leaves the page.
 */
export function keepUsersText(): void {
  /** When the user last wrote there, in ms since 1970; 0 where a program has written since. */
  const lastWritten = new WeakMap<HTMLElement, number>()
  const fields: WeakRef<HTMLElement>[] = []
  let since = Number.POSITIVE_INFINITY
  let isProgramActing = false
  let lastStep = 0
  let sentForm: Element | null | undefined

  addEventListener(
    'input',
    event => {
      const [field] = event.composedPath()
      if (!event.isTrusted || !(event instanceof InputEvent) || !(field instanceof HTMLElement)) return
      if (!lastWritten.has(field)) fields.push(new WeakRef(field))
      lastWritten.set(field, isProgramsDoing(event) ? 0 : Date.now())
    },
    true,
  )
  // The engine keeps one row of edits for the document: the user's undo would take back what the program has written in
  // another field since, and lead them there with their next words.
  addEventListener(
    'beforeinput',
    event => {
      const field = event.composedPath()[0] as HTMLElement
      const isPrograms = lastWritten.get(field) === 0 && field !== focusedElement()
      if (event.isTrusted && event.inputType === 'historyUndo' && isPrograms) event.preventDefault()
    },
    true,
  )
  const noteActor = (event: Event) => {
    if (event.isTrusted) isProgramActing = isProgramsDoing(event)
  }
  addEventListener('click', noteActor, true)
  addEventListener('submit', noteActor, true)
  addEventListener(
    'keydown',
    event => event.key === 'Enter' && event.target instanceof HTMLInputElement && noteActor(event),
    true,
  )

  window.navigation?.addEventListener('navigate', ({ sourceElement: source }) => {
    sentForm = source && 'form' in source ? (source.form as Element | null) : source
  })

  function askFirst(event: BeforeUnloadEvent): void {
    if (!isProgramActing || Date.now() - lastStep > STEP_LIMIT) return
    const isSent = (field: HTMLElement) => 'form' in field && field.form !== null && field.form === sentForm
    const isLost = (field: HTMLElement | undefined) =>
      field?.isConnected && (lastWritten.get(field) ?? 0) > since && !isEmpty(field) && !isSent(field)
    if (fields.some(field => isLost(field.deref()))) event.preventDefault()
  }
  receive('programActs', message => {
    since = message.since
    isProgramActing = true
    lastStep = Date.now()
    sentForm = undefined
    // Only here, as the engine leaves a page without such a listener sooner.
    addEventListener('beforeunload', askFirst)
  })
  receive('userLeaves', () => {
    isProgramActing = false
  })
}
