import { focusKey } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import type { StatusLine } from '../elements/statusLine.ts'
import { type Block, makeBox, section } from './block.ts'
import { overlay, sayInView, whileBusy } from './frame.ts'
import { action, actions, messageLine } from './parts.ts'
import { ask } from './syncStatus.ts'

const WHAT_HAPPENS =
  'Sync stops on this PC and it signs out. Your data on this PC stays, and your other PCs keep syncing.'

/** Turns sync off on this computer; a failure is told in the line. */
export async function signOut(button: HTMLButtonElement, line: StatusLine): Promise<void> {
  const answer = await whileBusy('sign-out', button, 'Signing out...', () => ask('sync:signOut'))
  if (!answer) return
  if (answer.ok) sayInView('Sync is off on this PC.')
  else line.say(answer.error, true)
}

export function signOutBlock(): Block {
  let isAsked = false
  const line = messageLine()

  function cancel(): void {
    isAsked = false
    overlay.confirming = undefined
    box.redraw()
    focusKey(box.element, 'sync-signout')
  }

  function askUser(): void {
    overlay.confirming?.()
    isAsked = true
    overlay.confirming = cancel
    box.redraw()
    focusKey(box.element, 'sync-signout-no')
  }

  const box = makeBox(() => {
    if (!isAsked)
      return [action('sync-signout', 'Turn off sync and sign out', askUser, { icon: 'carbon:logout' })]
    const confirm = action('sync-signout-yes', 'Turn off sync', () => signOut(confirm, line), {
      icon: 'carbon:logout',
      kind: 'danger',
    })
    const question = make('p', '', 'Turn off sync on this PC?')
    return [question, actions(confirm, action('sync-signout-no', 'Cancel', cancel))]
  })
  box.redraw()
  return {
    element: section(
      'sync-sec-signout',
      'Turn off sync',
      'carbon:logout',
      make('p', '', WHAT_HAPPENS),
      box.element,
      line.element,
    ),
  }
}
