import { BUILT_IN } from '../../ext/settings/passwords.ts'
import { fill, l } from '../../localization/index.ts'
import type { Credential } from '../../messages/passwords.ts'
import { showMessageBox } from '../elements/messageBox.ts'
import { onEnter } from '../elements/textField.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { chosenManager, neverSave } from './choices.ts'
import { passwordPin } from './passwordPin.ts'
import { revealWith } from './reveal.ts'

const part = <Element extends HTMLElement>(name: string) =>
  document.getElementById(`password-capture-${name}`) as Element

const bar = part('bar')
const username = part<HTMLInputElement>('username')
const password = part<HTMLInputElement>('password')
const conceal = revealWith(part('reveal-password'), password)

/** What the bar shows now. */
let offer: Credential | undefined
/** By so much the page is pushed down. */
let barHeight = 0

/** The bar's contents wrap in a narrow window. */
function makeRoom(): void {
  const { height } = bar.getBoundingClientRect()
  if (height !== barHeight) webviews.adjustMargin([height - barHeight, 0, 0, 0])
  barHeight = height
}

/** The bar belongs to the window: a newer login of any tab takes the place of the one in it. */
export function showCaptureBar(credential: Credential): void {
  offer = credential
  bar.hidden = false
  part('description').textContent = fill(l('passwordCaptureSavePassword'), { '%s': credential.domain })
  conceal()
  username.value = credential.username
  password.value = credential.password
  makeRoom()
}

function hideCaptureBar(): void {
  if (bar.contains(document.activeElement)) webviews.focus()
  offer = undefined
  bar.hidden = true
  username.value = ''
  password.value = ''
  makeRoom()
}

export function withdrawOffer({ domain, username: name }: Omit<Credential, 'password'>): void {
  if (offer?.domain === domain && offer.username === name) hideCaptureBar()
}

async function save(): Promise<void> {
  const offered = offer
  const empty = [username, password].find(field => !field.validity.valid)
  empty?.focus()
  if (!offered || empty || chosenManager() !== BUILT_IN) return
  try {
    const edited = { domain: offered.domain, username: username.value, password: password.value }
    await ipc.invoke('credentialStoreSetPassword', edited)
  } catch (error) {
    const detail = (error as Error).message
    await showMessageBox({ type: 'error', message: 'The password was not saved', detail, buttons: ['OK'] })
    return
  }
  if (offer === offered) hideCaptureBar()
  await passwordPin.offerFirst()
}

for (const [field, name] of [
  [username, l('username')],
  [password, l('password')],
] as const) {
  field.placeholder = name
  field.ariaLabel = name
  onEnter(field, save)
}
part('save').addEventListener('click', save)
part('ignore').addEventListener('click', hideCaptureBar)
part('never-save').addEventListener('click', () => {
  if (offer) neverSave.add(offer.domain)
  hideCaptureBar()
})
new ResizeObserver(makeRoom).observe(bar)
