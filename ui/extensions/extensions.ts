import type { ExtensionNotices, ToolbarAction } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'
import { placeChildren } from '../elements/placeChildren.ts'
import { toast } from '../elements/toast.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { clickAction, data, load, onRender, pinned, renderAll } from './extensionData.ts'
import { badgeOf, extIcon } from './parts.ts'
import { popup } from './popup.ts'

const REFRESH_DELAY = 150

const button = document.getElementById('extensions-button') as HTMLButtonElement
const actionsBar = document.getElementById('ext-actions')!

let isRefreshDue = false

/** The wait does not begin anew with each notice: a badge that counts all the time would never be drawn. */
function scheduleRefresh(): void {
  if (isRefreshDue) return
  isRefreshDue = true
  setTimeout(() => {
    isRefreshDue = false
    load()
  }, REFRESH_DELAY)
}

function newButton(id: string): HTMLElement {
  const element = Object.assign(make('button', 'icon-button ext-action'), { type: 'button', tabIndex: -1 })
  element.dataset.id = id
  element.addEventListener('click', () => popup.wasClosedByPressOn(element) || clickAction(id, element))
  return element
}

/** A button stays the same element, so that a new badge does not swallow a click that has begun. */
function drawAction(action: ToolbarAction): HTMLElement {
  const { id, title, name, badgeText } = action
  const element = actionsBar.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"]`) ?? newButton(id)
  element.title = title || name || 'Extension'
  element.ariaLabel = badgeText ? `${element.title} (${badgeText})` : element.title
  element.replaceChildren(extIcon(action, 18), ...badgeOf(action))
  return element
}

function renderActions(): void {
  const shown = pinned().flatMap(id => data.actions.find(action => action.id === id) ?? [])
  placeChildren(actionsBar, shown.map(drawAction))
  actionsBar.hidden = shown.length === 0
}

async function togglePopover(): Promise<void> {
  const { extensionsPopover } = await import('./extensionsPopover.ts')
  extensionsPopover.toggle()
  if (extensionsPopover.isOpen()) load()
}

const manager = async () => (await import('./manager.ts')).extensionManager
const questions = async () => (await import('./installQuestion.ts')).installQuestion

const isShown = (id: string) => document.getElementById(id) !== null

/** A question about an extension comes first. */
async function openManager(): Promise<void> {
  if (!isShown('ext-confirm')) (await manager()).open()
}

async function onInstallFailed({ error }: ExtensionNotices['extensions:installFailed']): Promise<void> {
  if (isShown('ext-confirm')) return
  const { open, say } = await manager()
  open()
  say(error || 'Could not install the extension.', true)
}

async function onAutoReloaded(reload: ExtensionNotices['extensions:autoReloaded']): Promise<void> {
  const { name, ok, error = 'unknown error' } = reload
  const text = ok ? `Reloaded ${name}.` : `${name} failed to reload: ${error}`
  if (isShown('ext-manager')) (await manager()).say(text, !ok)
  else if (!ok) toast(`${text} Open Extensions for details.`, true)
}

/** The Extensions button, the buttons of pinned extensions beside it, and the ways to the manager. */
export const extensions = {
  initialize(): void {
    button.title = `Extensions${keybindings.hint('openExtensions')}`
    button.addEventListener('click', togglePopover)
    onRender(renderActions)
    settings.listen('extPinned', renderAll)
    ipc.on('extensions:changed', scheduleRefresh)
    ipc.on('extensions:installFailed', onInstallFailed)
    ipc.on('extensions:autoReloaded', onAutoReloaded)
    ipc.handle('extensions:mayInstall', async question => (await questions()).ask(question))
    ipc.on('extensions:withdrawQuestion', async requestId => (await questions()).withdraw(requestId))
    commandBus.handle('openExtensions', openManager)
    keybindings.defineShortcut('openExtensions', openManager)
    webviews.bindIPC('showExtensions', () => void openManager())
    popup.initialize()
    load()
  },
}
