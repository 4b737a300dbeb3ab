import { reportGenerated } from './capture.ts'
import { getPasswordConfirmationField, inputsBeside, usernamesAmong } from './fields.ts'
import { noteGenerated } from './generated.ts'

/** Without vowels it spells no words. */
const ALPHABET = 'bcdfghjklmnpqrstvwxyzBCDFGHJKLMNPQRSTVWXYZ0123456789-_!'
const LENGTH = 16
/** So long a second request gives the same password, for a confirmation field that was not recognised. */
const REMEMBERED_FOR = 300_000
const remembered = new Set<string>()

/** One that stands in the form already, but not beside another account's name. */
function passwordToRepeat(target: HTMLInputElement): string | undefined {
  const inputs = inputsBeside(target)
  const usernameOf = usernamesAmong(inputs)
  const username = usernameOf(target)
  return inputs.find(input => remembered.has(input.value) && usernameOf(input) === username)?.value
}

/** A site would refuse a longer one than its field takes, or cut it off. */
function makePassword({ maxLength }: HTMLInputElement): string {
  const length = maxLength > 0 ? Math.min(LENGTH, maxLength) : LENGTH
  const bytes = crypto.getRandomValues(new Uint8Array(length))
  const password = Array.from(bytes, byte => ALPHABET[Math.floor((byte * ALPHABET.length) / 256)]).join('')
  remembered.add(password)
  setTimeout(() => remembered.delete(password), REMEMBERED_FOR)
  return password
}

function fillWithInputEvent(field: HTMLInputElement, data: string): void {
  field.value = data
  noteGenerated(field)
  // Frameworks listen at their root, and put the old value back when they hear nothing.
  field.dispatchEvent(new InputEvent('input', { inputType: 'insertReplacementText', data, bubbles: true }))
}

const isPasswordInput = (element: Element | null): element is HTMLInputElement =>
  element instanceof HTMLInputElement && element.type === 'password'

/** Answers "Generate Password" in the page's menu. */
export function generateOnRequest(): void {
  // The window knows the place only in the top frame's measures.
  let clicked = { x: -1, y: -1 }
  addEventListener(
    'contextmenu',
    ({ isTrusted, clientX, clientY }) => {
      if (isTrusted) clicked = { x: clientX, y: clientY }
    },
    true,
  )

  corvellaPage.on('generate-password', () => {
    const target = [document.activeElement, ...document.elementsFromPoint(clicked.x, clicked.y)].find(
      isPasswordInput,
    )
    if (!target) return
    const before = target.value
    const password = passwordToRepeat(target) ?? makePassword(target)
    fillWithInputEvent(target, password)
    const confirmation = getPasswordConfirmationField(target)
    // What else stands there is no repetition.
    if (confirmation && ['', before].includes(confirmation.value)) fillWithInputEvent(confirmation, password)
    // The page may refuse it.
    setTimeout(() => {
      if (target.value === password) reportGenerated(target)
    })
  })
}
