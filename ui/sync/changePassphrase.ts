import { isTooShort } from '../../ext/syncPassphrase.ts'
import { type Block, section } from './block.ts'
import { isBusy, whileBusy } from './frame.ts'
import { checkBox, details, field, form, hint, messageLine, submitButton } from './parts.ts'
import { strengthMeter } from './passphrase.ts'
import { ask } from './syncStatus.ts'

const TOO_SHORT = 'Use at least 8 characters for the new passphrase.'
const ROTATE = 'My old passphrase may have leaked: re-encrypt everything with a new key (slower)'
const AFTERWARDS =
  'Your other PCs keep syncing after a plain change. After a re-encrypt, they ask for the new passphrase once.'

const passwordField = (id: string, caption: string, autocomplete: 'current-password' | 'new-password') =>
  field(id, caption, { type: 'password', maxLength: 1024, autocomplete })

export function changePassphrase(): Block {
  const current = passwordField('sync-change-current', 'Current passphrase', 'current-password')
  const next = passwordField('sync-change-new', 'New passphrase', 'new-password')
  const repeated = passwordField('sync-change-repeat', 'Repeat new passphrase', 'new-password')
  const rotate = checkBox('sync-change-rotate', ROTATE)
  const line = messageLine()
  const button = submitButton('sync-change-submit', 'Change passphrase', 'carbon:password')

  function fault(): [text: string, input: HTMLInputElement] | undefined {
    const passphrase = next.input.value
    if (!current.input.value) return ['Enter your current passphrase.', current.input]
    if (isTooShort(passphrase)) return [TOO_SHORT, next.input]
    if (repeated.input.value !== passphrase) {
      return ['The two new passphrases are not the same.', repeated.input]
    }
    if (passphrase !== current.input.value) return undefined
    return ['The new passphrase is the same as the current one.', next.input]
  }

  function refuse([text, input]: [string, HTMLInputElement]): void {
    line.say(text, true)
    input.focus()
  }

  async function change(): Promise<void> {
    if (isBusy('change-passphrase')) return
    const found = fault()
    if (found) return refuse(found)
    const isRotation = rotate.box.checked
    line.say(isRotation ? 'Re-encrypting everything. This can take a while...' : 'Changing the passphrase...')
    const answer = await whileBusy('change-passphrase', button, 'Changing...', () =>
      ask('sync:changePassphrase', {
        current: current.input.value,
        next: next.input.value,
        rotate: isRotation,
      }),
    )
    if (!answer) return
    if (answer.ok) {
      element.reset()
      next.input.dispatchEvent(new Event('input'))
      const others = isRotation ? 'will ask for the new passphrase once' : 'keep syncing'
      line.say(`${isRotation ? 'Done' : 'Passphrase changed'}. Your other PCs ${others}.`)
    } else if (answer.code === 'wrong-passphrase') {
      current.input.value = ''
      refuse(['Your current passphrase is not right.', current.input])
    } else if (answer.code === 'too-short') refuse([answer.error, next.input])
    else line.say(answer.error, true)
  }

  const element = form(
    'sync-change-form',
    line,
    change,
    current.element,
    next.element,
    strengthMeter(next.input),
    repeated.element,
    rotate.element,
    hint(AFTERWARDS),
    line.element,
    button,
  )
  return {
    element: section(
      'sync-sec-change-pass',
      'Change passphrase',
      'carbon:password',
      details('Change your sync passphrase', element),
    ),
  }
}
