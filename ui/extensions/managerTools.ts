import { type InstallResult, STORE_URL } from '../../messages/extensions.ts'
import { button } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { switchButton } from '../elements/switchButton.ts'
import { onEnter, textField } from '../elements/textField.ts'
import { ipc } from '../util/ipc.ts'
import { data, load, renderAll, unavailable } from './extensionData.ts'
import { message, view, withBusy } from './managerState.ts'
import { looksLikeStoreInput } from './storeInput.ts'

const { say } = message

const EXAMPLE = `${STORE_URL}/detail/name/abcdefghijklmnopabcdefghijklmnop`
const NETWORKING_COSTS =
  "Corvella's own tracker blocking and Google sign-in fix are off in tabs, and PDFs open in Chromium's viewer."

const isCanceled = (result: InstallResult) => !result.ok && result.canceled === true

async function installFromStore(): Promise<void> {
  const text = installField.value.trim()
  if (!looksLikeStoreInput(text)) {
    const error = text
      ? `That does not look like a Chrome Web Store link. It should look like ${EXAMPLE}`
      : 'Paste a Chrome Web Store link or a 32-letter extension ID first.'
    say(error, true)
    installField.focus()
    return
  }
  const result = await withBusy('install:', () => {
    say('Downloading from the Chrome Web Store...')
    return ipc.invoke('extensions:install', text).catch(unavailable)
  })
  if (!result) return
  if (isCanceled(result)) return say('')
  if (result.ok) installField.value = ''
  if (result.ok) say(`Added ${result.extension.name || 'the extension'}.`)
  else say(result.error || 'Could not install the extension.', true)
  await load()
}

/** `reveal` opens the manager for a failure that would not be seen otherwise. */
export async function loadUnpacked(reveal = () => {}): Promise<void> {
  const result = await withBusy('loadUnpacked:', () =>
    ipc.invoke('extensions:loadUnpacked').catch(unavailable),
  )
  if (!result || isCanceled(result)) return
  if (result.ok) say(`Loaded ${result.extension.name || 'the extension'}.`)
  else {
    reveal()
    say(result.error, true)
  }
  await load()
}

async function createExtension(): Promise<void> {
  const name = nameField.value.trim()
  if (!name) {
    say('Give the new extension a name.', true)
    nameField.focus()
    return
  }
  const result = await withBusy('create:', () => {
    say(`Creating ${name}...`)
    return ipc.invoke('extensions:create', { name }).catch(unavailable)
  })
  if (!result) return
  if (isCanceled(result)) return say('')
  if (result.ok) {
    nameField.value = ''
    closeForm()
    view.openDetails.add(result.extension.id)
    const place = result.path ? ` in ${result.path}` : ''
    say(`Created ${name}${place}. Edit the files, then press Reload (or turn on Auto-reload).`)
  } else say(result.error || 'Could not create the extension.', true)
  await load()
}

async function openGuide(): Promise<void> {
  const result = await ipc.invoke('extensions:openGuide').catch(unavailable)
  if (result.ok)
    say('Opened the developer guide. The starter template is in ext/corvella/extension-template.')
  else say(result.error || 'The developer guide is docs/EXTENSIONS.md in the Corvella folder.', true)
}

async function switchDeveloperMode(): Promise<void> {
  const on = !data.developerMode
  data.developerMode = on
  renderAll()
  const result = await ipc.invoke('extensions:setDeveloperMode', on).catch(unavailable)
  if (result.ok) say(on ? 'Developer mode is on.' : 'Developer mode is off.')
  else say(result.error || 'Could not change developer mode.', true)
  await load()
}

async function switchNetworking(): Promise<void> {
  const on = !data.networking
  data.networking = on
  renderAll()
  const result = await ipc.invoke('extensions:setNetworking', on).catch(unavailable)
  if (result.ok) say(result.restartRequired ? 'Saved. Restart Corvella to apply it.' : 'Saved.')
  else say(result.error || 'Could not change this setting.', true)
  await load()
}

function showForm(isOpen: boolean): void {
  view.isNewFormOpen = isOpen
  renderAll()
  if (isOpen) nameField.focus()
  else newButton.focus()
}

export const closeForm = (): void => showForm(false)

function enterField(placeholder: string, act: () => void): HTMLInputElement {
  const field = textField({ placeholder })
  onEnter(field, act)
  return field
}

export const installField = enterField('Paste a Chrome Web Store link or extension ID', installFromStore)
Object.assign(installField, {
  id: 'ext-install-field',
  ariaLabel: 'Chrome Web Store link or extension ID',
})
const installButton = button('Install', installFromStore)

const developerSwitch = switchButton('developer', false, switchDeveloperMode)
const networkSwitch = switchButton('networking', false, switchNetworking)
const networkNote = Object.assign(make('p', 'corv-sd-muted'), { id: 'ext-network-note' })
networkSwitch.setAttribute('aria-describedby', networkNote.id)

const loadButton = button('Load unpacked', () => loadUnpacked(), 'carbon:folder')
const newButton = button('New extension', () => showForm(!view.isNewFormOpen), 'carbon:add')
const guideLink = make('a', 'corv-sd-link', 'Developer guide')
guideLink.href = '#'
guideLink.addEventListener('click', event => {
  event.preventDefault()
  openGuide()
})

const nameField = enterField('e.g. My first extension', createExtension)
nameField.maxLength = 45
const createButton = button('Create', createExtension)
createButton.classList.add('primary')
const newForm = make(
  'div',
  'ext-new-form',
  make('label', '', 'Name of the new extension', nameField),
  createButton,
  button('Cancel', closeForm),
  make(
    'p',
    'corv-sd-muted',
    'Creates a Manifest V3 starter in a folder you pick, loads it, and opens the folder so you can edit it.',
  ),
)

const forDevelopers = make(
  'div',
  'ext-developer',
  make('div', 'ext-tool-row', loadButton, newButton, guideLink),
  newForm,
  make('p', 'corv-sd-muted', 'Errors are collected either way.'),
)

/** What stands above the list. It stays as it is from one opening to the next, texts in its fields included. */
export const toolsOf = (openStore: () => void): HTMLElement =>
  make(
    'div',
    'ext-tools',
    make(
      'div',
      'ext-tool-row',
      button('Chrome Web Store', openStore, 'carbon:store'),
      installField,
      installButton,
    ),
    make('label', 'ext-setting', 'Let extensions filter network requests', networkSwitch),
    networkNote,
    make('label', 'ext-setting', 'Developer mode', developerSwitch),
    forDevelopers,
  )

function noteOnNetworking(): string {
  const { networking, networkingActive } = data
  const text = networking
    ? `On: extensions such as ad blockers filter requests in tabs. ${NETWORKING_COSTS}`
    : `Needed by ad blockers such as uBlock Origin Lite. While on, ${NETWORKING_COSTS}`
  return networking === networkingActive ? text : `${text} Restart Corvella to apply this change.`
}

export function updateTools(): void {
  const { developerMode, networking } = data
  const isFormOpen = developerMode && view.isNewFormOpen
  developerSwitch.ariaChecked = String(developerMode)
  networkSwitch.ariaChecked = String(networking)
  networkNote.textContent = noteOnNetworking()
  forDevelopers.hidden = !developerMode
  newForm.hidden = !isFormOpen
  newButton.ariaExpanded = String(isFormOpen)
  installButton.disabled = view.busy.has('install:')
  installButton.textContent = installButton.disabled ? 'Installing...' : 'Install'
  loadButton.disabled = view.busy.has('loadUnpacked:')
  createButton.disabled = view.busy.has('create:')
}
