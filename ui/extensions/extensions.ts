import type { ToolbarAction } from '../../messages/extensions.ts'
import { make } from '../elements/make.ts'
import { placeChildren } from '../elements/placeChildren.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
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

/** The Extensions button, and the buttons of pinned extensions beside it. */
export const extensions = {
  initialize(): void {
    button.hidden = false
    button.addEventListener('click', togglePopover)
    onRender(renderActions)
    settings.listen('extPinned', renderAll)
    ipc.on('extensions:changed', scheduleRefresh)
    popup.initialize()
    load()
  },
}
