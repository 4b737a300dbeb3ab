import { type DarkMode, darkModeOf } from '../../ext/appearance/darkMode.ts'
import { cleanColor } from '../../ext/profiles/colors.ts'
import type { Outcome } from '../../messages/define.ts'
import type { ProfileEntry } from '../../messages/profiles.ts'
import { corvTheme } from '../appearance/corvTheme.ts'
import { betweenPresses } from '../elements/betweenPresses.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { keyedButton, make } from '../elements/make.ts'
import { neighbours } from '../neighbours.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { makePopover } from '../windows/popover.ts'
import { avatarNode } from './avatar.ts'
import { addressOf, nameOf, swatches, twoLines } from './parts.ts'
import { answerTo, data, load, onLoad, previewColor } from './profileData.ts'
import { profileDialog } from './profileDialog.ts'

const DARK_OPTIONS: [value: DarkMode, label: string, icon: IconName][] = [
  [2, 'System', 'carbon:screen'],
  [-1, 'Light', 'carbon:sun'],
  [1, 'Dark', 'carbon:moon'],
  [0, 'Night', 'carbon:time'],
]

/** A sign-in is waiting for the user. */
let busy = false
/** Colours that are still on their way to the main process, and the last of them. */
let unsavedColors = 0
let pickedColor = ''

/** It outlives the drawings, as screen readers tell only what changes in an element that they know. */
const status = make('p', 'profile-status')
status.role = 'status'

function say(text: string, isError = false): void {
  status.textContent = text
  status.classList.toggle('is-error', isError)
}

const card = makePopover({
  anchor: document.getElementById('corv-profile-button')!,
  label: 'Profile',
  className: 'corv-profile-popover',
  staysOpen: () => busy,
  draw() {
    if (data.current.isGuest) return [header(), guestNote(), status, appearance(), otherProfiles(), actions()]
    const syncRow = neighbours.syncPanel?.profileMenuRow(() => card.close())
    const account = [header(), signInButton(), status, ...(syncRow ? [syncRow] : [])]
    return [...account, colors(), appearance(), otherProfiles(), actions()]
  },
})

const heading = (text: string) => make('h3', 'profile-heading', text)

const section = (...content: Node[]) => make('section', 'profile-section', ...content)

function header(): HTMLElement {
  const { current } = data
  const content = current.isGuest
    ? [
        make('span', 'corv-avatar lg is-neutral', icon('carbon:user')),
        twoLines('Guest', 'Browsing as a guest'),
      ]
    : [avatarNode(current, 'lg'), twoLines(current.name || 'Profile', addressOf(current))]
  return make('header', 'profile-header', ...content)
}

const guestNote = () =>
  make('p', 'profile-note', 'History, cookies and sign-ins in this window are deleted when you close it.')

function signInButton(): HTMLElement {
  const isSignedIn = data.current.email !== null
  const [picture, caption]: [IconName, string] = busy
    ? ['carbon:circle-dash', 'Waiting for Quillpost...']
    : isSignedIn
      ? ['carbon:logout', 'Sign out']
      : ['carbon:email', 'Sign in with Quillpost']
  const button = keyedButton(
    'sign-in',
    'button profile-sign-in',
    isSignedIn ? signOut : signIn,
    icon(picture),
    caption,
  )
  button.dataset.state = isSignedIn ? 'signed-in' : 'signed-out'
  button.disabled = busy
  button.ariaBusy = String(busy)
  return button
}

async function signIn(): Promise<void> {
  busy = true
  say('Finish signing in in the Quillpost window.')
  card.redraw()
  const answer = await answerTo(ipc.invoke('profiles:signIn'))
  busy = false
  if (answer.ok) say(`Signed in as ${answer.email}.`)
  else say(answer.error, true)
  await load()
}

async function signOut(): Promise<void> {
  const answer = await answerTo(ipc.invoke('profiles:signOut'))
  if (answer.ok) say('Signed out of Quillpost.')
  else say(answer.error, true)
  await load()
}

const colors = () => section(heading('Profile color'), swatches(cleanColor(data.current.color), recolor))

async function recolor(color: string): Promise<void> {
  pickedColor = color
  unsavedColors++
  previewColor(color)
  const answer = await answerTo(ipc.invoke('profiles:update', { id: data.current.id, color }))
  unsavedColors--
  if (answer.ok) return
  say(answer.error, true)
  await load()
}

function choices(
  label: string,
  className: string,
  buttons: [HTMLElement, isPressed: boolean][],
): HTMLElement {
  const group = make('div', className, ...buttons.map(([button]) => button))
  group.role = 'group'
  group.ariaLabel = label
  for (const [button, isPressed] of buttons) button.ariaPressed = String(isPressed)
  return group
}

function appearance(): HTMLElement {
  const darkMode = darkModeOf(settings.get('darkMode'))
  const modes = DARK_OPTIONS.map(([value, label, picture]): [HTMLElement, boolean] => [
    keyedButton(`dark ${value}`, '', () => settings.set('darkMode', value), icon(picture), label),
    value === darkMode,
  ])
  const styles = corvTheme.STYLES.map(({ id, name, swatch }): [HTMLElement, boolean] => {
    const dot = make('span', 'profile-style-dot')
    dot.style.background = swatch
    const button = keyedButton(`style ${id}`, 'profile-style', () => corvTheme.setStyle(id), dot, name)
    button.title = name
    return [button, id === corvTheme.getStyle()]
  })
  return section(
    heading('Dark mode'),
    choices('Dark mode', 'segments', modes),
    heading('Style'),
    choices('Style', 'profile-styles', styles),
  )
}

/** The card goes at once, and comes back only to tell why no window came. */
async function openWindow(request: Promise<Outcome>): Promise<void> {
  card.dismiss()
  const answer = await answerTo(request)
  if (answer.ok) return
  say(answer.error, true)
  if (!document.querySelector('dialog:modal')) card.open()
}

function profileRow(profile: ProfileEntry): HTMLElement {
  const row = keyedButton(
    `profile ${profile.id}`,
    'profile-row',
    () => openWindow(ipc.invoke('profiles:open', profile.id)),
    avatarNode(profile),
    twoLines(nameOf(profile), data.current.isGuest ? 'Open in a new window' : addressOf(profile)),
    icon('carbon:launch'),
  )
  row.title = `Open ${nameOf(profile)} in a new window`
  return row
}

function otherProfiles(): HTMLElement {
  const rows = data.profiles.filter(({ id }) => id !== data.current.id).map(profileRow)
  const none = make('p', 'profile-empty', 'No other profiles yet.')
  return section(heading('Other profiles'), ...(rows.length > 0 ? rows : [none]))
}

function actions(): HTMLElement {
  const action = (key: string, picture: IconName, label: string, run: () => void) =>
    keyedButton(key, 'profile-action', run, icon(picture), label)
  const openGuest = () => openWindow(ipc.invoke('profiles:openGuest'))
  if (data.current.isGuest)
    return section(action('guest', 'carbon:user', 'Open another guest window', openGuest))
  return section(
    action('add', 'carbon:add', 'Add profile', profileDialog.showAdd),
    action('guest', 'carbon:user', 'Guest', openGuest),
    action('manage', 'carbon:settings', 'Manage profiles', profileDialog.showManage),
  )
}

const redrawBetweenPresses = betweenPresses(card.element, card.redraw)
onLoad(() => {
  // With an arrow key held, the notice of one colour comes while the next is being saved.
  if (unsavedColors > 0 && data.current.color !== pickedColor) previewColor(pickedColor)
  else redrawBetweenPresses()
})
settings.listen('darkMode', redrawBetweenPresses)
settings.listen('corvStyle', redrawBetweenPresses)

/** The card under the profile button: the account, the look, and the way to other profiles. */
export const profileCard = {
  toggle(): void {
    if (!card.isOpen()) {
      say('')
      load()
    }
    card.toggle()
  },
}
