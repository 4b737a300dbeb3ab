import { make } from '../elements/make.ts'
import { onEnter } from '../elements/textField.ts'
import { sayInView, setDisabled, whileBusy } from './frame.ts'
import { action, actions, field, messageLine } from './parts.ts'
import { ask, status } from './syncStatus.ts'

/** Deletes what the server holds, once the user has typed the account's address. `done` is said after it. */
export function deleteBlock(caption: string, done: string) {
  const { element, input, label } = field('sync-delete-confirm', '', { type: 'text', maxLength: 254 })
  const line = messageLine()
  const button = action('sync-delete-submit', caption, remove, { icon: 'carbon:trash-can', kind: 'danger' })

  const isConfirmed = () => {
    const typed = input.value.trim().toLowerCase()
    return typed !== '' && typed === status.email?.trim().toLowerCase()
  }
  const updateButton = () => setDisabled(button, button.ariaBusy === 'true' || !isConfirmed())

  async function remove(): Promise<void> {
    const answer = await whileBusy('delete', button, 'Deleting...', () =>
      ask('sync:deleteServerData', { confirm: input.value.trim() }),
    )
    if (!answer) return
    if (answer.ok) sayInView(done)
    else line.say(answer.error, true)
  }

  input.addEventListener('input', updateButton)
  onEnter(input, () => button.click())
  return {
    element: make('div', 'sync-delete', element, actions(button), line.element),
    update() {
      label.textContent = `Type ${status.email ?? 'your email'} to confirm`
      updateButton()
    },
  }
}
