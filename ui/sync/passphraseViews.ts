import { isTooShort } from '../../ext/syncPassphrase.ts'
import { make } from '../elements/make.ts'
import { deleteBlock } from './deleteBlock.ts'
import { isBusy, remarkInView, sayInView, type View, viewElement, whileBusy } from './frame.ts'
import {
  accountLine,
  action,
  actions,
  checkBox,
  details,
  field,
  form,
  messageLine,
  remark,
  submitButton,
} from './parts.ts'
import { strengthMeter } from './passphrase.ts'
import { signOut } from './signOut.ts'
import { ask, status } from './syncStatus.ts'

const WHY =
  'Your synced data is encrypted on this PC with this passphrase before it leaves. You will enter it once on each PC you turn sync on.'
const WARNING =
  'This passphrase encrypts your synced data. It cannot be recovered or reset. If you forget it, your synced data is lost.'
const TOO_SHORT = 'Use at least 8 characters. A few unrelated words are easy to remember and hard to guess.'
const CHANGED = 'The sync passphrase or key was changed on another device. Enter the current passphrase.'
const UNLOCK =
  'Use the passphrase you chose when you turned on sync on your first PC. This PC remembers it after this, so you will not be asked again at startup.'
const FORGOTTEN =
  'Nobody can recover it, not even the sync server. You can reset sync instead: this deletes all synced data on the server and signs out every device. Data on your PCs stays. Then sign in again and choose a new passphrase.'

/** Says whether both fields hold the same, as soon as the second one has a text. */
function matchLine(first: HTMLInputElement, second: HTMLInputElement): HTMLElement {
  const line = make('p', 'sync-match')
  line.role = 'status'
  const update = () => {
    const matches = first.value === second.value
    line.dataset.ok = second.value && String(matches)
    line.textContent =
      second.value && (matches ? 'The passphrases match.' : 'The passphrases do not match yet.')
  }
  for (const input of [first, second]) input.addEventListener('input', update)
  return line
}

export function createView(): View {
  const first = field('sync-pass-new', 'Passphrase', {
    type: 'password',
    maxLength: 1024,
    autocomplete: 'new-password',
  })
  first.input.dataset.autofocus = ''
  const second = field('sync-pass-repeat', 'Repeat passphrase', {
    type: 'password',
    maxLength: 1024,
    autocomplete: 'new-password',
  })
  const understood = checkBox(
    'sync-understand',
    'I understand that nobody can recover this passphrase for me.',
  )
  understood.box.required = true
  const line = messageLine()
  const createButton = submitButton('sync-create', 'Turn on sync', 'carbon:locked')
  const leaveButton = action('sync-create-signout', 'Cancel and sign out', () => signOut(leaveButton, line))

  /** What has to be put right first, and where. */
  function fault(): [text: string, input: HTMLInputElement] | undefined {
    if (isTooShort(first.input.value)) return [TOO_SHORT, first.input]
    if (first.input.value !== second.input.value) {
      return ['The two passphrases are not the same.', second.input]
    }
    return understood.box.checked ? undefined : ['Tick "I understand" to continue.', understood.box]
  }

  async function create(): Promise<void> {
    if (isBusy('create')) return
    const found = fault()
    if (found) {
      line.say(found[0], true)
      found[1].focus()
      return
    }
    line.say('Setting up encryption. This can take a few seconds...')
    const answer = await whileBusy('create', createButton, 'Setting up...', () =>
      ask('sync:setupPassphrase', { passphrase: first.input.value }),
    )
    if (!answer) return
    if (answer.ok) line.say('Sync is on.')
    // The view that asks for that passphrase is there by now.
    else if (answer.code === 'keys-exist') remarkInView(remark(answer.error, 'carbon:information'))
    else if (answer.code === 'wrong-passphrase') sayInView(answer.error, true)
    else {
      line.say(answer.error, true)
      if (answer.code === 'too-short') first.input.focus()
    }
  }

  return {
    element: viewElement(
      'create',
      accountLine(),
      form(
        'sync-create-form',
        line,
        create,
        make('h3', '', 'Choose a sync passphrase'),
        make('p', '', WHY),
        first.element,
        strengthMeter(first.input),
        second.element,
        matchLine(first.input, second.input),
        remark(WARNING, 'carbon:warning-alt'),
        understood.element,
        line.element,
        actions(createButton, leaveButton),
      ),
    ),
    say: line.say,
  }
}

export function unlockView(): View {
  const changed = remark(CHANGED, 'carbon:warning-alt')
  const { element, input } = field('sync-pass-unlock', 'Sync passphrase', {
    type: 'password',
    maxLength: 1024,
    autocomplete: 'current-password',
  })
  input.dataset.autofocus = ''
  const line = messageLine()
  const unlockButton = submitButton('sync-unlock', 'Unlock', 'carbon:unlocked')
  const leaveButton = action('sync-unlock-signout', 'Sign out', () => signOut(leaveButton, line), {
    icon: 'carbon:logout',
  })
  const reset = deleteBlock('Reset sync', 'Synced data deleted. Sign in again to choose a new passphrase.')
  const forgotten = details('Forgot your passphrase?', make('p', '', FORGOTTEN), reset.element)
  forgotten.id = 'sync-forgot'

  function refuse(text: string): void {
    line.say(text, true)
    input.focus()
  }

  async function unlock(): Promise<void> {
    if (isBusy('unlock')) return
    if (!input.value) return refuse('Enter your sync passphrase.')
    const passphrase = input.value
    // Who has seen a slip may write it anew before the answer.
    input.value = ''
    line.say('Checking the passphrase. This can take a few seconds...')
    const answer = await whileBusy('unlock', unlockButton, 'Checking...', () =>
      ask('sync:unlock', { passphrase }),
    )
    if (!answer) return
    if (answer.ok) line.say('Unlocked.')
    else refuse(answer.code === 'wrong-passphrase' ? 'That passphrase is not right.' : answer.error)
  }

  return {
    element: viewElement(
      'unlock',
      accountLine(),
      changed,
      form(
        'sync-unlock-form',
        line,
        unlock,
        make('h3', '', 'Enter your sync passphrase'),
        make('p', '', UNLOCK),
        element,
        line.element,
        actions(unlockButton, leaveButton),
      ),
      forgotten,
    ),
    say: line.say,
    update() {
      changed.hidden = status.reason !== 'key-changed'
      reset.update()
    },
  }
}
