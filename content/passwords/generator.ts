import { reportGenerated } from './capture.ts'
import { getPasswordConfirmationField } from './fields.ts'
import { noteGenerated } from './generated.ts'

/** Without vowels it spells no words. */
const ALPHABET = 'bcdfghjklmnpqrstvwxyzBCDFGHJKLMNPQRSTVWXYZ0123456789-_!'
const LENGTH = 16
/** So long a second request gives the same password, for a confirmation field that was not recognised. */
const REMEMBERED_FOR = 300_000

let priorGeneratedPassword = ''

function generatedPassword(): string {
  if (priorGeneratedPassword) return priorGeneratedPassword
  const bytes = crypto.getRandomValues(new Uint8Array(LENGTH))
  priorGeneratedPassword = Array.from(
    bytes,
    byte => ALPHABET[Math.floor((byte * ALPHABET.length) / 256)],
  ).join('')
  setTimeout(() => {
    priorGeneratedPassword = ''
  }, REMEMBERED_FOR)
  return priorGeneratedPassword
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
    const password = generatedPassword()
    fillWithInputEvent(target, password)
    const confirmation = getPasswordConfirmationField(target)
    if (confirmation) fillWithInputEvent(confirmation, password)
    // The page may refuse it.
    setTimeout(() => {
      if (target.value === password) reportGenerated(target)
    })
  })
}
