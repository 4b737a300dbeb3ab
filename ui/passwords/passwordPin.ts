import type { PinAnswer } from '../../messages/passwords.ts'
import { button, buttonRow, openDialog } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { textField } from '../elements/textField.ts'
import { ipc } from '../util/ipc.ts'

type Mode = 'unlock' | 'create' | 'change'

interface ModeRule {
  title: string
  subtitle: string
  /** The placeholders of its one or two fields. */
  fields: [first: string, second?: string]
  ok: string
  send(first: string, second: string): Promise<PinAnswer>
}

const NEW_PIN = 'New PIN (4 to 8 digits)'

const MODES: Record<Mode, ModeRule> = {
  unlock: {
    title: 'Saved passwords',
    subtitle: 'Enter your PIN to use your saved passwords.',
    fields: ['PIN'],
    ok: 'Unlock',
    send: pin => ipc.invoke('passwordPin:verify', pin),
  },
  create: {
    title: 'Create a PIN',
    subtitle:
      'Choose a 4 to 8 digit PIN to protect your saved passwords. It stays unlocked until you close Corvella or leave it idle for 15 minutes.',
    fields: [NEW_PIN, 'Repeat PIN'],
    ok: 'Save PIN',
    send: pin => ipc.invoke('passwordPin:create', pin),
  },
  change: {
    title: 'Change PIN',
    subtitle: 'Enter your current PIN, then a new one.',
    fields: ['Current PIN', NEW_PIN],
    ok: 'Save PIN',
    send: (current, next) => ipc.invoke('passwordPin:change', { current, next }),
  },
}

const pinField = (id: string, placeholder: string | undefined): HTMLInputElement =>
  textField({
    id,
    type: 'password',
    inputMode: 'numeric',
    maxLength: 8,
    placeholder: placeholder ?? '',
    ariaLabel: placeholder ?? '',
    hidden: placeholder === undefined,
  })

function drawForm(mode: Mode, close: (isAccepted: boolean) => void, takesKeyboard: boolean): HTMLElement {
  const rule = MODES[mode]
  const first = pinField('pin-current', rule.fields[0])
  const second = pinField('pin-next', rule.fields[1])
  const error = Object.assign(make('p', 'password-error'), { role: 'alert' })
  const ok = make('button', 'button primary', rule.ok)
  const cancel = button('Cancel', () => close(false))
  const form = make('form', '', first, second, error, buttonRow(cancel, ok))
  form.autocomplete = 'off'
  first.autofocus = takesKeyboard

  function refuse(text: string, field: HTMLInputElement): void {
    error.textContent = text
    field.value = ''
    field.focus()
  }

  form.addEventListener('submit', async event => {
    event.preventDefault()
    // Enter in the first of two fields is no try.
    if (!second.hidden && !second.value && document.activeElement === first) return second.focus()
    if (mode === 'create' && first.value !== second.value) return refuse('The two PINs do not match.', second)
    ok.disabled = true
    const answer = await rule.send(first.value, second.value)
    ok.disabled = false
    if (answer.ok) close(true)
    else refuse(answer.error, first)
  })
  return form
}

function ask(mode: Mode, isUnexpected = false): Promise<boolean> {
  let stopListening = () => {}
  return openDialog({
    title: MODES[mode].title,
    description: MODES[mode].subtitle,
    width: 380,
    className: 'message-box',
    dismissed: false,
    draw(panel, close) {
      panel.id = 'password-pin'
      // Whoever is writing elsewhere goes to the field first: each Enter there is a try.
      panel.autofocus = isUnexpected
      panel.prepend(icon('carbon:password'))
      panel.append(drawForm(mode, close, !isUnexpected))
      // The PIN may be entered in another window.
      if (mode !== 'change')
        stopListening = ipc.on('passwordPin:state', ({ unlocked }) => unlocked && close(true))
    },
  }).finally(() => stopListening())
}

async function unlock(isUnexpected: boolean): Promise<boolean> {
  const { set, unlocked } = await ipc.invoke('passwordPin:status')
  return unlocked || ask(set ? 'unlock' : 'create', isUnexpected)
}

let unlocking: Promise<boolean> | undefined

/** Asks for the PIN of the saved passwords, and leaves every decision to the main process. */
export const passwordPin = {
  /** True when the PIN was accepted, false after a cancel. To unlock without a PIN, one is created. */
  open(mode: 'unlock' | 'change', isUnexpected = false): Promise<boolean> {
    if (mode === 'change') return ask(mode)
    unlocking ??= unlock(isUnexpected).finally(() => {
      unlocking = undefined
    })
    return unlocking
  },

  /** Saving needs no PIN, but what is saved should not stay open to everybody. */
  async offerFirst(): Promise<void> {
    const { set } = await ipc.invoke('passwordPin:status')
    if (!set) await passwordPin.open('unlock')
  },
}
