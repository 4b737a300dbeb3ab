import { BUILT_IN } from '../../ext/settings/passwords.ts'
import { fill, l } from '../../localization/index.ts'
import type { Credential } from '../../messages/passwords.ts'
import { button } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { showMessageBox } from '../elements/messageBox.ts'
import { showPrompt } from '../elements/prompt.ts'
import { toast } from '../elements/toast.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { chosenManager, neverSave } from './choices.ts'
import { passwordPin } from './passwordPin.ts'
import { revealWith } from './reveal.ts'

const withId = <Element extends HTMLElement>(name: string, element: Element) =>
  Object.assign(element, { id: `password-viewer-${name}` })

const action = (name: string, caption: string, picture: IconName, run: () => Promise<void>): HTMLElement =>
  withId(
    name,
    button(caption, () => attempt(run), picture),
  )

const listContainer = withId('list', make('div'))
const emptyHeading = withId('empty', make('p', '', l('savedPasswordsEmpty')))
const status = Object.assign(withId('status', make('p')), { role: 'status' })
const importButton = action('import', l('importCredentials'), 'carbon:download', importCredentials)
const exportButton = action('export', l('exportCredentials'), 'carbon:export', exportCredentials)
const buttons = withId(
  'import-container',
  make(
    'div',
    '',
    importButton,
    exportButton,
    action('change-pin', 'Change PIN', 'carbon:password', changePin),
  ),
)
listContainer.role = 'list'
listContainer.tabIndex = -1

const overlay = makeOverlay({
  id: 'password-viewer',
  title: l('savedPasswordsHeading'),
  icon: 'carbon:password',
  wide: true,
  className: 'is-tall',
  onClose: () => listContainer.replaceChildren(),
})

function say(text: string, isError = false): void {
  status.textContent = text
  status.classList.toggle('password-error', isError)
}

async function attempt(work: () => Promise<void>): Promise<void> {
  say('')
  await work().catch((error: Error) => say(error.message, true))
}

async function confirm(title: string, text: string): Promise<boolean> {
  const buttons = { ok: l('dialogConfirmButton'), cancel: l('dialogSkipButton') }
  return (await showPrompt({ title, text, ...buttons, width: 400 })) !== ''
}

function updateFooter(): void {
  const isEmpty = listContainer.childElementCount === 0
  emptyHeading.hidden = !isEmpty
  exportButton.hidden = isEmpty
}

/** `remove` answers whether the row may go. */
function createRow(domain: string, cells: HTMLElement[], remove: () => Promise<boolean>): HTMLElement {
  const name = Object.assign(make('span', 'domain-name', domain), { title: domain })
  const trash = make('button', 'icon-button password-delete', icon('carbon:trash-can'))
  const row = Object.assign(make('div', 'password-row', name, ...cells, trash), { role: 'listitem' })
  trash.title = 'Delete'
  trash.ariaLabel = `Delete ${domain}`
  trash.addEventListener('click', () =>
    attempt(async () => {
      if (!(await remove())) return
      const neighbour = row.nextElementSibling ?? row.previousElementSibling
      row.remove()
      updateFooter()
      ;(neighbour?.querySelector<HTMLElement>('.password-delete') ?? importButton).focus()
    }),
  )
  return row
}

const shownField = (label: string, value: string) =>
  Object.assign(make('input', 'field'), { value, disabled: true, ariaLabel: label })

function createCredentialListElement(credential: Credential): HTMLElement {
  const { domain, username, password } = credential
  const secret = shownField(l('password'), password)
  const reveal = make('button', 'icon-button password-reveal')
  revealWith(reveal, secret)
  return createRow(domain, [shownField(l('username'), username), secret, reveal], async () => {
    const message = fill(l('deletePassword'), { '%s': domain })
    const choices = [l('dialogConfirmButton'), l('dialogSkipButton')]
    if ((await showMessageBox({ type: 'question', message, detail: username, buttons: choices })) !== 0)
      return false
    await ipc.invoke('credentialStoreDeletePassword', credential)
    return true
  })
}

const createNeverSaveDomainElement = (domain: string) =>
  createRow(domain, [make('span', 'description', l('savedPasswordsNeverSavedLabel'))], async () => {
    neverSave.remove(domain)
    return true
  })

function renderPasswordList(credentials: Credential[]): void {
  listContainer.replaceChildren(
    ...credentials.map(createCredentialListElement),
    ...neverSave.list().map(createNeverSaveDomainElement),
  )
  updateFooter()
}

async function importCredentials(): Promise<void> {
  const hasLogins = listContainer.querySelector('.password-reveal') !== null
  if (hasLogins && !(await confirm(l('importCredentials'), l('importCredentialsConfirmation')))) return
  const count = await ipc.invoke('credentialStoreImport')
  if (count === undefined) return
  if (count === 0) {
    throw new Error('No logins were found in this file. It needs the columns url, username and password.')
  }
  const credentials = await ipc.invoke('credentialStoreGetCredentials')
  if (credentials && overlay.isOpen()) renderPasswordList(credentials)
  say(`Imported ${plural(count, 'login')}.`)
}

async function exportCredentials(): Promise<void> {
  if (!(await confirm(l('exportCredentials'), l('exportCredentialsConfirmation')))) return
  const count = await ipc.invoke('credentialStoreExport')
  if (count !== undefined) say(count === 0 ? l('savedPasswordsEmpty') : `Exported ${plural(count, 'login')}.`)
}

async function changePin(): Promise<void> {
  overlay.close()
  if (await passwordPin.open('change')) await showUnlocked()
}

async function showUnlocked(): Promise<void> {
  try {
    const credentials = await ipc.invoke('credentialStoreGetCredentials')
    if (!credentials) return
    overlay.show()
    say('')
    renderPasswordList(credentials)
    overlay.body.replaceChildren(emptyHeading, listContainer, status, buttons)
    // Not its first button: a second Enter after the PIN would show a password.
    listContainer.focus()
  } catch (error) {
    const detail = (error as Error).message
    await showMessageBox({ type: 'error', message: l('savedPasswordsHeading'), detail, buttons: ['OK'] })
  }
}

/** Lists the logins of the built-in store, behind its PIN. */
export const passwordViewer = {
  async show(): Promise<void> {
    if (chosenManager() !== BUILT_IN)
      toast('Saved passwords are listed only for the built-in password manager.')
    else if (await passwordPin.open('unlock')) await showUnlocked()
  },
}
