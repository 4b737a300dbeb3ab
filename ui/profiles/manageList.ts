import type { ProfileEntry } from '../../messages/profiles.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { keyedButton, make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import { avatarNode } from './avatar.ts'
import { addressOf, errorLine, nameOf, twoLines } from './parts.ts'
import { answerTo, data, load } from './profileData.ts'
import type { View, Views } from './view.ts'

/** Why a window did not open. It outlives the list, which every change draws anew. */
const openError = errorLine()

const findQuestion = () => document.querySelector('.profile-dialog .corv-sd-confirm')

function confirmDelete(views: Views, row: HTMLElement, profile: ProfileEntry): void {
  const error = errorLine()
  const cancel = keyedButton('cancel-delete', 'button', takeBack, 'Cancel')
  const confirm = keyedButton('confirm-delete', 'button danger', remove, 'Delete')
  const text = `Delete "${nameOf(profile)}" and all of its data? This cannot be undone.`
  const box = confirmBox('Confirm delete', text, cancel, confirm, error)

  function takeBack(): void {
    box.remove()
    // What has changed while the question stood.
    views.redraw()
    views.focus('done')
    views.focus(`delete ${profile.id}`)
  }

  function setBusy(isBusy: boolean): void {
    if (document.activeElement === confirm) cancel.focus()
    confirm.disabled = isBusy
    confirm.textContent = isBusy ? 'Deleting...' : 'Delete'
  }

  async function remove(): Promise<void> {
    setBusy(true)
    error.textContent = ''
    const answer = await answerTo(ipc.invoke('profiles:delete', profile.id))
    if (!answer.ok) {
      setBusy(false)
      error.textContent = answer.error
      return
    }
    const wasShown = box.isConnected
    box.remove()
    if (wasShown) views.focus('done')
    await load()
  }

  findQuestion()?.remove()
  row.after(box)
  cancel.focus()
}

async function open({ id }: ProfileEntry): Promise<void> {
  openError.textContent = ''
  const answer = await answerTo(ipc.invoke('profiles:open', id))
  if (!answer.ok) openError.textContent = answer.error
}

function drawRow(views: Views, profile: ProfileEntry): HTMLElement {
  const isOwn = profile.id === data.current.id
  const tags = [...(isOwn ? ['This window'] : []), ...(profile.isDefault ? ['Default'] : [])]
  const whyNotDelete = isOwn
    ? 'You cannot delete the profile this window is using'
    : profile.isDefault && 'The default profile cannot be deleted'

  function action(verb: string, picture: IconName, tooltip: string, run: () => void): HTMLButtonElement {
    const button = keyedButton(`${verb.toLowerCase()} ${profile.id}`, 'icon-button', run, icon(picture))
    button.title = tooltip
    button.ariaLabel = `${verb} ${nameOf(profile)}`
    return button
  }

  const remove = action('Delete', 'carbon:trash-can', whyNotDelete || 'Delete', () =>
    confirmDelete(views, row, profile),
  )
  remove.disabled = Boolean(whyNotDelete)
  const row = make(
    'div',
    'profile-entry',
    avatarNode(profile),
    twoLines(nameOf(profile), addressOf(profile), ...tags.map(tag => make('span', 'chip is-accent', tag))),
    action('Open', 'carbon:launch', 'Open in a new window', () => open(profile)),
    action('Edit', 'carbon:edit', 'Rename, change color or avatar', () => views.showEdit(profile)),
    remove,
  )
  return row
}

export function drawManageList(views: Views): View {
  if (!openError.isConnected) openError.textContent = ''
  return {
    title: 'Manage profiles',
    sub: 'Rename, recolor or remove profiles. Deleting a profile removes its history, bookmarks and logins from this computer.',
    body: [...data.profiles.map(profile => drawRow(views, profile)), openError],
    footer: [
      keyedButton('add', 'button', views.showAdd, icon('carbon:add'), 'Add profile'),
      keyedButton('done', 'button primary', views.close, 'Done'),
    ],
    followsChanges: () => findQuestion() === null,
  }
}
