import { insertMarkup } from '../../localization/bind.ts'
import { fill, l } from '../../localization/index.ts'
import type { SetupResult, ToolSetup } from '../../messages/passwords.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { withDroppedFile } from '../util/droppedFile.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { chosenManager } from './choices.ts'

const INSTALLER_POLL = 2000

/** Closes the dialog that is open and leaves the choice of manager alone. */
let shown: { name: string; hide(): void } | undefined

function createInstructions({ name, mode, downloadLink }: ToolSetup): HTMLElement {
  const isInstaller = mode === 'installer'
  const first = make('p')
  insertMarkup(first, isInstaller ? 'passwordManagerInstallerSetup' : 'passwordManagerSetupStep1')
  const link = first.querySelector('a')!
  link.textContent = fill(l(isInstaller ? 'passwordManagerSetupLinkInstaller' : 'passwordManagerSetupLink'), {
    '%p': name,
  })
  link.role = 'link'
  link.tabIndex = 0
  const download = () =>
    browserUI.addTab(tabs.add({ url: downloadLink }), { enterEditMode: false, openInBackground: true })
  link.addEventListener('click', download)
  link.addEventListener('keydown', ({ key }) => key === 'Enter' && download())
  const instructions = make(
    'div',
    '',
    first,
    isInstaller ? '' : make('p', '', l('passwordManagerSetupStep2')),
  )
  instructions.id = `manager-setup-instructions-${isInstaller ? 'secondary' : 'primary'}`
  return instructions
}

/** A program has no content type; an archive that was not extracted has one. */
const isProgram = ({ type, name }: File, mode: ToolSetup['mode']) =>
  type === '' || name.endsWith('.exe') || (mode === 'installer' && name.endsWith('.pkg'))

function failureText({ step, error }: Extract<SetupResult, { ok: false }>): string {
  const opening =
    step === 'install' ? 'The tool could not be installed: ' : l('passwordManagerSetupUnlockError')
  return `${opening}${error.replace(/\n\s*\n/g, '\n').trim()} ${l('passwordManagerSetupRetry')}`
}

function createDropBox({ name, mode }: ToolSetup): HTMLElement {
  const box = Object.assign(make('div', '', l('passwordManagerSetupDragBox')), {
    id: 'manager-setup-drop-box',
    role: 'status',
  })
  let isInstalling = false

  async function install(file: File): Promise<void> {
    isInstalling = true
    box.textContent = l('passwordManagerSetupInstalling')
    const result = await withDroppedFile(file, () => ipc.invoke('passwordSetup:install', name))
    if (!result.ok) box.textContent = failureText(result)
    isInstalling = false
  }

  box.addEventListener('dragover', event => {
    event.preventDefault()
    box.classList.add('is-target')
  })
  box.addEventListener('dragleave', () => box.classList.remove('is-target'))
  box.addEventListener('drop', event => {
    event.preventDefault()
    box.classList.remove('is-target')
    const file = event.dataTransfer?.files[0]
    if (!file || isInstalling) return
    if (isProgram(file, mode)) install(file)
    else box.textContent = l('passwordManagerSetupRetry')
  })
  return box
}

/** Signs in once the installer has brought the tool, and again after a refusal, until the user cancels. */
async function waitForInstallerComplete({ name }: ToolSetup, box: HTMLElement): Promise<void> {
  do await new Promise(resolve => setTimeout(resolve, INSTALLER_POLL))
  while (box.isConnected && (await ipc.invoke('passwordSetup:check', name)))
  while (box.isConnected) {
    const result = await ipc.invoke('passwordSetup:signIn', name)
    if (result.ok) return
    box.textContent = failureText(result)
    if (result.step === 'cancel') return
  }
}

/** Leads through installing a manager's tool and signing it in. Leaving it goes back to the built-in manager. */
export function showSetupDialog(setup: ToolSetup): void {
  if (shown?.name === setup.name) return
  let keepsChoice = false
  const overlay = makeOverlay({
    id: 'manager-setup-dialog',
    title: fill(l('passwordManagerSetupHeading'), { '%p': setup.name }),
    icon: 'carbon:password',
    onClose() {
      shown = undefined
      if (!keepsChoice) settings.set('passwordManager', null)
    },
  })
  const box = createDropBox(setup)
  const disable = Object.assign(button(l('disableAutofill'), overlay.close), { id: 'manager-setup-disable' })
  overlay.show()
  overlay.body.append(createInstructions(setup), box, buttonRow(disable))
  overlay.focusFirst()
  shown = {
    name: setup.name,
    hide() {
      keepsChoice = true
      overlay.close()
    },
  }
  if (setup.mode === 'installer') waitForInstallerComplete(setup, box).catch(swallow)
}

// Every window shows the dialog. One that stayed behind would take the choice back when it is closed.
ipc.on('passwordSetup:done', () => shown?.hide())
settings.listen('passwordManager', () => {
  if (shown?.name !== chosenManager()) shown?.hide()
})
