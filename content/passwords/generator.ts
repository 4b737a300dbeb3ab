import { reportGenerated } from './capture.ts'
import { getPasswordConfirmationField, inputsBeside, isPassword } from './fields.ts'
import { isGenerated, noteGenerated } from './generated.ts'

/** Without vowels it spells no words. */
const ALPHABET = 'bcdfghjklmnpqrstvwxyzBCDFGHJKLMNPQRSTVWXYZ0123456789-_!'
const LENGTH = 16
/** So long a second request gives the same password, for a confirmation field that was not recognised. */
const REMEMBERED_FOR = 300_000

let priorGeneratedPassword = ''

/** Where the last one is gone from the form, the page asks for that of another account. */
function generatedPassword(target: HTMLInputElement): string {
  const isAskedAgain = inputsBeside(target).some(
    input => isPassword(input) && input.value !== '' && isGenerated(input),
  )
  if (priorGeneratedPassword && isAskedAgain) return priorGeneratedPassword
  const bytes = crypto.getRandomValues(new Uint8Array(LENGTH))
  const password = Array.from(bytes, byte => ALPHABET[Math.floor((byte * ALPHABET.length) / 256)]).join('')
  priorGeneratedPassword = password
  setTimeout(() => {
    if (priorGeneratedPassword === password) priorGeneratedPassword = ''
  }, REMEMBERED_FOR)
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
    const password = generatedPassword(target)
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
