import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { type View, viewElement, whileBusy } from './frame.ts'
import { accountLine, action, actions, messageLine, remark } from './parts.ts'
import { signOut } from './signOut.ts'
import { ask, status } from './syncStatus.ts'

const UNAVAILABLE = {
  guest: 'Guest windows cannot use sync. Open one of your profiles to turn on sync.',
  'no-secure-storage': 'Secure storage is not available on this PC, so sync cannot remember your sign-in.',
  other: 'Sync is not available in this window.',
}

export function unavailableView(): View {
  const text = make('p')
  return {
    element: viewElement('unavailable', icon('carbon:cloud-offline'), text),
    say: () => {},
    update() {
      const { reason } = status
      text.textContent = UNAVAILABLE[reason === 'guest' || reason === 'no-secure-storage' ? reason : 'other']
    },
  }
}

/** The profile has synced with another account before: nothing is sent until the user agrees. */
export function confirmView(): View {
  const account = status.email ?? 'this account'
  const previous = status.previousEmail ?? 'another account'
  const line = messageLine()
  const addButton = action('sync-confirm-account', `Add this profile's data to ${account}`, add, {
    icon: 'carbon:checkmark',
    kind: 'primary',
  })
  addButton.dataset.autofocus = ''
  const leaveButton = action('sync-confirm-signout', 'Sign out', () => signOut(leaveButton, line), {
    icon: 'carbon:logout',
  })

  async function add(): Promise<void> {
    const answer = await whileBusy('confirm', addButton, 'Continuing...', () =>
      ask('sync:confirmAccount', { merge: true }),
    )
    if (answer && !answer.ok) line.say(answer.error, true)
  }

  return {
    element: viewElement(
      'confirm',
      accountLine(),
      remark(
        `This profile was synced with ${previous}. If you continue, its history, bookmarks, open tabs, settings and the rest of what syncs will be added to ${account}.`,
        'carbon:warning-alt',
      ),
      make(
        'p',
        '',
        `Nothing is sent until you choose. To keep the two accounts apart, sign out here and turn on sync for ${account} in another Corvella profile.`,
      ),
      actions(addButton, leaveButton),
      line.element,
    ),
    say: line.say,
  }
}
