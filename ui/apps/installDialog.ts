import type { InstallPreview } from '../../messages/apps.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { textField } from '../elements/textField.ts'
import { toast } from '../elements/toast.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { appIcon } from './appList.ts'
import { openApp, scheduleCheck } from './apps.ts'

const MAX_NAME = 60

/** The tab whose site the dialog shows. */
let tabId = ''

const ov = makeOverlay({
  id: 'corv-app-install',
  title: 'Install app',
  icon: 'carbon:application-web',
  sub: 'Opens the site in its own window, without the tab strip.',
  width: 460,
})

function primary(caption: string, onClick: () => void): HTMLButtonElement {
  const element = button(caption, onClick)
  element.classList.add('primary')
  return element
}

function showLine(text: string, isError = false): void {
  const line = make('p', `app-message${isError ? ' is-error' : ''}`, text)
  line.role = isError ? 'alert' : 'status'
  ov.body.replaceChildren(line)
  if (isError) ov.body.append(buttonRow(primary('Close', ov.close)))
  ov.focusFirst()
}

function noteOn({ fromManifest, manifestError }: InstallPreview): HTMLElement[] {
  if (fromManifest) return []
  const why = manifestError
    ? `The site's app manifest could not be read (${manifestError})`
    : 'This site has no app manifest'
  return [make('p', 'corv-sd-muted', `${why}, so the app uses the page title and icon.`)]
}

function nameField(value: string): HTMLInputElement {
  const field = textField({ id: 'corv-app-name', maxLength: MAX_NAME, value })
  field.dataset.autofocus = ''
  return field
}

function shortcutBox(caption: string, glyph: IconName) {
  const box = make('input')
  box.type = 'checkbox'
  return { box, row: make('label', 'check', box, icon(glyph), caption) }
}

function renderInstalled(form: HTMLElement, id: string): void {
  const line = make('p', 'app-message', 'This app is already installed.')
  line.role = 'status'
  const open = primary('Open app', () => {
    ov.close()
    openApp(id)
  })
  open.prepend(icon('carbon:launch'))
  form.append(line, buttonRow(button('Close', ov.close), open))
}

function renderInstall(preview: InstallPreview): void {
  const { icon: picture, scopeLabel, installedId, canShortcut, token } = preview
  const field = nameField(preview.name)
  const label = make('label', 'app-field', 'Name', field)
  const head = make('div', 'app-head', appIcon(picture, preview.name, 'is-large'), label)
  const form = make('form', '', head, make('p', 'corv-sd-muted', `Opens ${scopeLabel}`), ...noteOn(preview))
  form.noValidate = true
  ov.body.replaceChildren(form)
  if (installedId) {
    renderInstalled(form, installedId)
    return
  }

  const desktop = shortcutBox('Create a desktop shortcut', 'carbon:screen')
  const startMenu = shortcutBox('Add to the Start menu', 'carbon:apps')
  if (canShortcut) {
    const group = make('fieldset', 'app-shortcuts', make('legend', 'corv-sd-unseen', 'Shortcuts'))
    group.append(desktop.row, startMenu.row)
    form.append(group)
  }
  const fault = make('p', 'app-message is-error')
  fault.role = 'alert'
  fault.hidden = true
  const install = make('button', 'button primary', 'Install')
  const update = () => {
    install.disabled = ov.busy || field.value.trim() === ''
    install.textContent = ov.busy ? 'Installing...' : 'Install'
  }
  form.append(fault, buttonRow(button('Cancel', ov.close), install))
  form.addEventListener('input', update)
  update()

  form.addEventListener('submit', async event => {
    event.preventDefault()
    const name = field.value.trim()
    if (ov.busy || !name) return
    ov.busy = true
    update()
    const options = { name, desktop: desktop.box.checked, startMenu: startMenu.box.checked }
    const answer = await ipc.invoke('apps:install', { token, options }).catch(refusal)
    if (!form.isConnected) return
    ov.busy = false
    if (answer.ok) {
      const { app, warnings } = answer
      ov.close()
      toast([`Installed ${app.name}`, warnings.join(' ')].filter(Boolean).join('. '), warnings.length > 0)
      scheduleCheck()
    } else if ('id' in answer && answer.id) {
      renderInstall({ ...preview, installedId: answer.id })
      ov.focusFirst()
    } else if (answer.error.includes('expired')) {
      // What was read is forgotten after a while, and the site may have changed.
      installDialog.open(tabId)
    } else {
      fault.textContent = answer.error || 'Could not install the app.'
      fault.hidden = false
      update()
    }
  })
}

/** Shows what app a tab's site makes, and installs it. */
export const installDialog = {
  async open(wantedTab: string): Promise<void> {
    tabId = wantedTab
    ov.show()
    showLine('Reading the site...')
    const line = ov.body.firstChild
    const answer = await ipc.invoke('apps:prepare', tabId).catch(refusal)
    // Closed meanwhile, or opened for another tab.
    if (!line?.isConnected) return
    if (!answer.ok) return showLine(answer.error || 'This page cannot be installed.', true)
    renderInstall(answer)
    ov.focusFirst()
  },
}
