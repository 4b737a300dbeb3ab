import type { PublicApp } from '../../messages/apps.ts'
import { focusKey, iconButton, listNote, PRIMARY, reported, textButton } from '../elements/dialogParts.ts'
import { redrawKeepingFocus } from '../elements/focusTrap.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { appIcon, appList } from './appList.ts'
import { openApp, scheduleCheck } from './apps.ts'

const EMPTY =
  'No apps yet. On a site you use often, open the menu and choose "Install this site as an app...".'

const ov = makeOverlay({
  id: 'corv-apps',
  title: 'Apps',
  icon: 'carbon:apps',
  sub: 'Sites installed as apps in this profile.',
})

/** The app that the user is asked about. */
let confirmed: string | undefined

const removeKey = (id: string) => `remove ${id}`

function cancel(): void {
  const id = confirmed
  confirmed = undefined
  render()
  if (id) focusKey(ov.body, removeKey(id))
}

function confirmation({ id, name }: PublicApp): HTMLElement {
  const text = `Uninstall ${name}? Its window, icon and shortcuts are removed. Logins and site data stay.`
  const remove = textButton('confirm', 'Uninstall', () => uninstall(id), { className: PRIMARY })
  return confirmBox(text, text, textButton('cancel', 'Cancel', cancel), remove)
}

function row(app: PublicApp): HTMLElement {
  const { id, name, icon, scopeLabel, shortcuts } = app
  const count = shortcuts > 0 ? ` \u00b7 ${plural(shortcuts, 'shortcut')}` : ''
  const lines = make('div', 'app-lines', make('span', 'app-title', name))
  lines.append(make('span', 'corv-sd-muted', scopeLabel + count))
  const item = make('li', 'app-row', appIcon(icon, name, ''), lines)
  item.dataset.app = id
  if (confirmed === id) {
    item.append(confirmation(app))
    return item
  }
  const open = textButton(
    `open ${id}`,
    'Open',
    () => {
      ov.close()
      openApp(id)
    },
    { icon: 'carbon:launch' },
  )
  open.ariaLabel = `Open ${name}`
  const remove = iconButton(
    removeKey(id),
    'carbon:trash-can',
    `Uninstall ${name}`,
    () => {
      confirmed = id
      render()
      focusKey(ov.body, 'confirm')
    },
    'Uninstall',
  )
  item.append(open, remove)
  return item
}

function render(): void {
  ov.confirming = confirmed ? cancel : undefined
  const { apps } = appList
  const list = make('ul', 'app-list', ...(apps.length > 0 ? apps.map(row) : [listNote(EMPTY)]))
  list.ariaLabel = 'Installed apps'
  redrawKeepingFocus(ov.body, () => ov.body.replaceChildren(list))
}

async function uninstall(id: string): Promise<void> {
  const name = appList.apps.find(app => app.id === id)?.name ?? 'the app'
  confirmed = undefined
  const answer = await reported(ipc.invoke('apps:uninstall', id), 'Could not uninstall the app.')
  if (answer.ok) {
    const { shortcutsLeft } = answer
    const left = shortcutsLeft > 0 ? `. ${shortcutsLeft} shortcut could not be removed.` : ''
    toast(`Uninstalled ${name}${left}`, shortcutsLeft > 0)
  }
  await appList.refresh()
  if (ov.isOpen()) ov.focusFirst()
  scheduleCheck()
}

appList.onChange(() => ov.isOpen() && render())

/** The list of installed apps. */
export const appsDialog = {
  async open(): Promise<void> {
    confirmed = undefined
    ov.show()
    await appList.refresh()
    if (ov.isOpen()) ov.focusFirst()
  },
}
