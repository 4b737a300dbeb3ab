/** Fields of these types hold nothing that the user would miss. */
const UNIMPORTANT = new Set(['hidden', 'submit', 'button', 'reset', 'image', 'file', 'search'])

/** Editors keep what is typed in the page itself, where no default tells what was there before. */
let hasTypedInPage = false

function isSelectChanged(select: HTMLSelectElement): boolean {
  const options = [...select.options]
  const preset = options.filter(option => option.defaultSelected)
  if (select.multiple) return options.some(option => option.selected !== option.defaultSelected)
  // A closed list without a preset shows its first option.
  const first = select.size > 1 ? undefined : options.find(option => !option.matches(':disabled'))
  return select.selectedOptions[0] !== (preset.at(-1) ?? first)
}

function isFieldChanged(field: Element): boolean {
  if (field instanceof HTMLSelectElement) return isSelectChanged(field)
  if (field instanceof HTMLTextAreaElement) return field.value !== field.defaultValue
  if (!(field instanceof HTMLInputElement) || UNIMPORTANT.has(field.type)) return false
  if (field.type === 'checkbox' || field.type === 'radio') return field.checked !== field.defaultChecked
  if (field.type === 'password' && field.value === '') return false
  return field.value !== field.defaultValue
}

const hasUnsavedInput = () =>
  hasTypedInPage ||
  [...document.querySelectorAll('input, textarea, select')].some(isFieldChanged) ||
  // Of a drawing only the page itself knows.
  corvellaPage.hasUnsavedWork()

interface Typed {
  field: WeakRef<HTMLElement>
  at: number
}

/** Where the user has typed last, and when; not for a search. */
let typed: Typed[] = []
const SEARCH = /(?<![a-z])(?:search|filter|find|query)(?![a-z])|^q$/i

function isForSearch(field: HTMLElement): boolean {
  const { ariaLabel, id, role } = field
  const { name, placeholder, type } = field as Partial<HTMLInputElement>
  if (!(field instanceof HTMLInputElement)) return /^(?:searchbox|combobox)$/.test(role ?? '') || name === 'q'
  return [ariaLabel, id, role, name, placeholder, type].some(hint => SEARCH.test(hint ?? ''))
}

function noteTyped(element: HTMLElement): void {
  const known = typed.find(({ field }) => field.deref() === element)
  if (known) known.at = Date.now()
  else if (!isForSearch(element)) typed.push({ field: new WeakRef(element), at: Date.now() })
}

/** A field that the page has taken away, as at the next step of a form, had its text when the user last typed there. */
function keptUntil({ field, at }: Typed): number {
  const element = field.deref()
  if (!element) return at
  const text = (element as Partial<HTMLInputElement>).value ?? element.textContent
  if (!/\S/.test(text)) return 0
  return element.isConnected ? Number.MAX_SAFE_INTEGER : at
}

/** Not "Cancel booking". And what is merely closed, its user may open again. */
const GIVES_UP =
  /^(?:cancel|discard|abbrechen|verwerfen|annuler|cancelar|descartar|annulla|annuleren|avbryt|anuluj|отмена|iptal|キャンセル|取消|취소)(?: (?:changes|draft|edit|reply))?$/i

/** Where the user had typed, and saw it, as they clicked on such a button. */
let givingUp: Typed[] = []

const isSeen = ({ field }: Typed) => field.deref()?.checkVisibility() === true

/** What the page has taken away by the user's next step was given up. */
function forgetGivenUp(): void {
  // At most keys there is nothing to look for, which would have the page laid out.
  if (givingUp.length === 0) return
  typed = typed.filter(each => isSeen(each) || !givingUp.includes(each))
  givingUp = []
}

function noteGivingUp({ target, isTrusted }: Event): void {
  const button = target instanceof Element && target.closest('button, a, [role=button], input')
  if (!isTrusted || !button) return
  const name = button.ariaLabel || button.textContent || (button as Partial<HTMLInputElement>).value
  if (GIVES_UP.test(name?.trim() ?? '')) givingUp = typed.filter(isSeen)
}

/** Lets the program know whether a new load of the page would lose what the user has put in. */
export function watchInput(): void {
  addEventListener(
    'beforeinput',
    event => {
      const [target] = event.composedPath()
      if (!event.isTrusted || !(target instanceof HTMLElement)) return
      if (target.isContentEditable) hasTypedInPage = true
      // Enter can have sent what stands there.
      if (!/^insert(?:LineBreak|Paragraph)$/.test(event.inputType)) noteTyped(target)
    },
    { capture: true, passive: true },
  )
  for (const type of ['pointerdown', 'keydown'])
    addEventListener(type, forgetGivenUp, { capture: true, passive: true })
  addEventListener('click', noteGivingUp, { capture: true, passive: true })
  corvellaPage.answer('hasUnsavedInput', hasUnsavedInput)
  corvellaPage.answer('usersTextUntil', () => {
    forgetGivenUp()
    return Math.max(0, ...typed.map(keptUntil))
  })
}
