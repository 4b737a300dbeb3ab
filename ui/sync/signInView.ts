import { isWebAddress } from '../../ext/addresses.ts'
import { make } from '../elements/make.ts'
import type { StatusLine } from '../elements/statusLine.ts'
import { onEnter } from '../elements/textField.ts'
import { data as profiles } from '../profiles/profileData.ts'
import { isBusy, type View, viewElement, whileBusy } from './frame.ts'
import { action, details, field, form, messageLine, remark, submitButton } from './parts.ts'
import { ask, status } from './syncStatus.ts'

const EXAMPLE = 'name@quillpost.example'
const NO_SERVER = 'No sync server is set. Enter the address of yours under Advanced.'
const INTRODUCTION =
  'Sync your history, bookmarks, open tabs, settings, profile look, new tab shortcuts and extensions list across your PCs. Everything is end-to-end encrypted with a passphrase only you know. Passwords and cookies are never synced.'
const EXPIRED = 'Your sync sign-in expired or was revoked. Sign in again.'

/** The user has closed the sign-in window, or has it open already. */
const NO_FAULTS: unknown[] = ['cancelled', 'in-progress']

/** The built-in address stands for none. */
const hasDefaultServer = (): boolean => !URL.parse(status.defaultServerUrl)?.hostname.endsWith('.invalid')

const isServerMissing = (): boolean => status.serverUrlIsDefault && !hasDefaultServer()

const chosenServer = (): string => (status.serverUrlIsDefault ? '' : status.serverUrl)

/** Fills a field that the user has left empty. */
function suggest(input: HTMLInputElement, text: string | null): void {
  if (!input.value && input !== document.activeElement) input.value = text ?? ''
}

function serverForm(onSaved: () => void) {
  const defaultServer = hasDefaultServer() ? status.defaultServerUrl : ''
  const { element: addressField, input } = field('sync-server-url', 'Sync server', {
    type: 'url',
    maxLength: 2048,
    placeholder: defaultServer || 'https://',
    hint: defaultServer && `Leave empty to use the default server (${defaultServer}).`,
  })
  const saveButton = action('sync-server-save', 'Save server', save, { icon: 'carbon:checkmark' })
  const line = messageLine()
  const element = details('Advanced', addressField, saveButton, line.element)
  let isEdited = false

  function refuse(text: string): false {
    element.open = true
    line.say(text, true)
    input.focus()
    return false
  }

  /** Gives whether the address in the field is in force. */
  async function save(): Promise<boolean> {
    const url = input.value.trim()
    if (url && !isWebAddress(url)) return refuse('The server address must start with https://')
    const answer = await whileBusy('server', saveButton, 'Saving...', () => ask('sync:setServerUrl', { url }))
    if (!answer) return false
    if (!answer.ok) return refuse(answer.error)
    isEdited = false
    onSaved()
    input.value = chosenServer()
    line.say(isServerMissing() ? NO_SERVER : `Saved. Sync will use ${input.value || 'the default server'}.`)
    return true
  }

  input.addEventListener('input', () => {
    isEdited = true
  })
  onEnter(input, save)
  return {
    element,
    input,
    /** A password must go where the field says, and nowhere else. */
    saveEdited: async () => !isEdited || save(),
    update() {
      if (!isEdited && input !== document.activeElement) input.value = chosenServer()
    },
  }
}

export function signInView(): View {
  const missing = remark(NO_SERVER, 'carbon:information')
  const expired = remark(EXPIRED, 'carbon:warning-alt')
  const email = field('sync-email', 'Email', { type: 'email', maxLength: 254, placeholder: EXAMPLE })
  const password = field('sync-password', 'Mailbox password', {
    type: 'password',
    maxLength: 1024,
    hint: 'Sent once to the sync server to check your mailbox. It is never stored.',
  })
  const device = field('sync-device-name', 'Device name', {
    type: 'text',
    maxLength: 100,
    hint: 'How this PC appears on your other devices.',
  })
  const line = messageLine()
  const signInButton = submitButton('sync-signin', 'Sign in', 'carbon:login')
  const mark = Object.assign(make('img'), { src: 'icons/brimvale-mark.png', alt: '', width: 20, height: 20 })
  const brimvaleButton = action('sync-signin-brimvale', 'Sign in with Brimvale', signInBrimvale)
  brimvaleButton.prepend(mark)
  const brimvaleLine = messageLine()
  const server = serverForm(clearLines)

  function clearLines(): void {
    line.say('')
    brimvaleLine.say('')
  }

  /** For both ways to sign in, of which one excludes the other. */
  async function mayBegin(to: StatusLine): Promise<boolean> {
    if (isBusy('sign-in')) return false
    clearLines()
    if (!(await server.saveEdited())) return false
    if (!isServerMissing()) return true
    to.say(NO_SERVER, true)
    server.element.open = true
    server.input.focus()
    return false
  }

  function refuse(text: string, input: HTMLInputElement): void {
    line.say(text, true)
    input.focus()
  }

  const deviceName = () => {
    const name = device.input.value.trim()
    return name ? { deviceName: name } : {}
  }

  async function signIn(): Promise<void> {
    if (!(await mayBegin(line))) return
    const address = email.input.value.trim()
    if (!/^[^\s@]+@[^\s@]+$/.test(address)) {
      return refuse(`Enter your mailbox address, like ${EXAMPLE}.`, email.input)
    }
    if (!password.input.value) return refuse('Enter your mailbox password.', password.input)
    line.say('Signing in...')
    const answer = await whileBusy('sign-in', signInButton, 'Signing in...', () =>
      ask('sync:signIn', { email: address, password: password.input.value, ...deviceName() }),
    )
    password.input.value = ''
    if (answer?.ok) line.say('Signed in.')
    else if (answer) refuse(answer.error, password.input)
  }

  async function signInBrimvale(): Promise<void> {
    if (!(await mayBegin(brimvaleLine))) return
    brimvaleLine.say('Continue in the Brimvale sign-in window...')
    const answer = await whileBusy('sign-in', brimvaleButton, 'Waiting for Brimvale...', () =>
      ask('sync:signInBrimvale', deviceName()),
    )
    if (!answer) return
    if (answer.ok) brimvaleLine.say('Signed in.')
    else brimvaleLine.say(answer.error, !NO_FAULTS.includes(answer.code))
  }

  server.element.open = isServerMissing()
  return {
    element: viewElement(
      'signed-out',
      missing,
      expired,
      make('p', '', INTRODUCTION),
      form(
        'sync-signin-form',
        line,
        signIn,
        make('h3', '', 'Sign in with your Quillpost mailbox'),
        email.element,
        password.element,
        device.element,
        line.element,
        signInButton,
      ),
      make('p', 'sync-or', 'or'),
      brimvaleButton,
      brimvaleLine.element,
      server.element,
    ),
    say: line.say,
    update() {
      missing.hidden = !isServerMissing()
      expired.hidden = status.reason !== 'expired'
      suggest(email.input, status.email ?? profiles.current.email)
      // Whoever signs in again has only the password to type.
      password.input.toggleAttribute('data-autofocus', email.input.value !== '')
      suggest(device.input, status.deviceName)
      server.update()
    },
  }
}
