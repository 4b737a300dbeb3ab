import { cleanColor, contrastFor } from '../../ext/profiles/colors.ts'
import { neighbours } from '../neighbours.ts'
import { colorBorder } from '../util/border.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { focusMode } from '../windows/focusMode.ts'
import { keybindings } from '../windows/keybindings.ts'
import { windowTitle } from '../windows/windowTitle.ts'
import { avatarNode } from './avatar.ts'
import { data, load, onLoad } from './profileData.ts'

const button = document.getElementById('corv-profile-button') as HTMLButtonElement
const badge = document.getElementById('corv-profile-badge')!
const avatar = document.getElementById('corv-profile-avatar')!

function paintWindow(): void {
  const { color, isGuest } = data.current
  const { style } = document.documentElement
  style.setProperty('--corv-profile', cleanColor(color))
  style.setProperty('--corv-profile-contrast', contrastFor(color))
  document.body.classList.add('corv-has-profile')
  document.body.classList.toggle('corv-profile-guest', isGuest)
  colorBorder()
}

function paintButton(): void {
  const { name, email, isGuest } = data.current
  badge.hidden = !isGuest
  avatar.hidden = isGuest
  avatarNode(data.current, 'sm', avatar)
  const lines = isGuest ? ['Guest'] : [name || 'Profile', email ?? 'Not signed in']
  const needsAttention = button.dataset.syncAlert === '1'
  button.title = [...lines, ...(needsAttention ? ['Sync needs attention'] : [])].join('\n')
  button.ariaLabel = `Profile: ${lines.join(', ')}${needsAttention ? ' - sync needs attention' : ''}`
}

async function togglePopover(): Promise<void> {
  // Its button is hidden then, and with it the card's place.
  if (focusMode.refuses()) return
  const { profileCard } = await import('./profileCard.ts')
  // A dialog has the window to itself.
  if (!document.querySelector('dialog:modal')) profileCard.toggle()
}

/** Shows whose window this is: in the toolbar, in the frame's colour and in the title. */
export const profileMenu = {
  owner: () => data.current,

  paintButton,

  initialize(): void {
    paintWindow()
    paintButton()
    button.addEventListener('click', togglePopover)
    keybindings.defineShortcut('openProfileMenu', togglePopover)
    commandBus.handle('openProfileMenu', togglePopover)
    onLoad(() => {
      paintWindow()
      paintButton()
      windowTitle.update()
    })
    ipc.on('profiles:changed', load)
    load()
  },
}

neighbours.profileMenu = profileMenu
