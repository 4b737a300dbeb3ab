import { cleanColor } from '../../ext/profiles/colors.ts'
import { MAX_NAME, nextDefaultName } from '../../ext/profiles/names.ts'
import type { Outcome } from '../../messages/define.ts'
import type { ProfileEntry, ProfileLook } from '../../messages/profiles.ts'
import { keyedButton, make } from '../elements/make.ts'
import { onEnter, textField } from '../elements/textField.ts'
import { ipc } from '../util/ipc.ts'
import { avatarNode, safeAvatarFile } from './avatar.ts'
import { asRadio, errorLine, radioGroup, swatches } from './parts.ts'
import { answerTo, data, load } from './profileData.ts'
import type { View, Views } from './view.ts'

const label = (text: string) => make('span', 'profile-heading', text)

function firstLook(profile: ProfileEntry | undefined): ProfileLook {
  if (profile)
    return { name: profile.name, color: cleanColor(profile.color), avatar: safeAvatarFile(profile.avatar) }
  const { profiles, colors } = data
  return {
    name: nextDefaultName(profiles),
    color: cleanColor(colors[profiles.length % colors.length]?.value),
    avatar: null,
  }
}

function nameField(name: string): HTMLInputElement {
  const field = textField({ maxLength: MAX_NAME, value: name })
  field.addEventListener('focus', () => field.select(), { once: true })
  return field
}

/** The controls that change `look`, under a picture of it. */
function lookControls(look: ProfileLook, field: HTMLInputElement): Node[] {
  const preview = make('span')
  const offered = data.avatars.filter(({ file }) => safeAvatarFile(file))
  const choices = [{ file: null, name: 'Letter' }, ...offered].map(choice => ({
    ...choice,
    disc: make('span'),
  }))

  function repaint(change: Partial<ProfileLook>): void {
    Object.assign(look, change)
    avatarNode(look, 'xl', preview)
    for (const { file, disc } of choices)
      avatarNode({ ...look, name: look.name || 'A', avatar: file }, 'md', disc)
  }

  const radios = choices.map(({ file, name, disc }) => {
    const caption = file ? [] : [name]
    const button = keyedButton(
      `avatar ${file}`,
      'profile-avatar-choice',
      () => repaint({ avatar: file }),
      disc,
      ...caption,
    )
    return asRadio(button, name || String(file), file === look.avatar)
  })
  const note = 'Avatar images are not installed yet, so the first letter of the name is used.'
  field.addEventListener('input', () => repaint({ name: field.value.trim() }))
  repaint({})

  return [
    make('div', 'profile-identity', preview, make('label', '', label('Name'), field)),
    label('Color'),
    swatches(look.color, color => repaint({ color })),
    label('Avatar'),
    ...(offered.length === 0 ? [make('p', 'profile-empty', note)] : []),
    radioGroup('Avatar', 'profile-avatar-choices', radios),
  ]
}

/** The form that changes a profile, or without one makes a new one. */
export function drawForm(views: Views, profile?: ProfileEntry): View {
  const first = firstLook(profile)
  const look = { ...first }
  const field = nameField(look.name)
  const signIn = make('input')
  signIn.type = 'checkbox'
  signIn.checked = true
  const error = errorLine()
  const leave = profile ? views.showManage : views.close
  const [caption, busyCaption] = profile ? ['Save', 'Saving...'] : ['Create', 'Creating...']
  const primary = keyedButton('submit', 'button primary', submit, caption)

  function send(): Promise<Outcome> {
    if (!profile) return ipc.invoke('profiles:create', { ...look, signIn: signIn.checked })
    const { name, color, avatar } = look
    // An avatar that is no longer offered would be refused, and the new name with it.
    return ipc.invoke('profiles:update', {
      id: profile.id,
      name,
      color,
      ...(avatar !== first.avatar && { avatar }),
    })
  }

  function setBusy(isBusy: boolean): void {
    // A disabled button drops the focus, and Escape would no longer come here.
    if (document.activeElement === primary) field.focus()
    primary.disabled = isBusy
    primary.ariaBusy = String(isBusy)
    primary.textContent = isBusy ? busyCaption : caption
  }

  async function submit(): Promise<void> {
    if (primary.disabled) return
    error.textContent = look.name ? '' : 'Give the profile a name.'
    if (!look.name) return field.focus()
    setBusy(true)
    const answer = await answerTo(send())
    if (!answer.ok) {
      setBusy(false)
      error.textContent = answer.error
      error.scrollIntoView({ block: 'nearest' })
      return
    }
    await load()
    // The user may have gone on to something else meanwhile.
    if (field.isConnected) leave()
  }

  onEnter(field, submit)

  const controls = lookControls(look, field)
  const footer = [keyedButton('leave', 'button', leave, profile ? 'Back' : 'Cancel'), primary]
  if (profile) return { title: 'Edit profile', body: [...controls, error], footer, back: leave }
  return {
    title: 'Add a profile',
    sub: 'Each profile has its own history, bookmarks, logins and colors, and opens in its own window.',
    body: [
      ...controls,
      make('label', 'profile-tick', signIn, 'Sign in with Quillpost after creating'),
      error,
    ],
    footer,
  }
}
