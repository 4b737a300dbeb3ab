import type { ExtensionSummary } from '../../messages/extensions.ts'
import { betweenPresses } from '../elements/betweenPresses.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { keyedButton, make } from '../elements/make.ts'
import { makePopover } from '../windows/popover.ts'
import { clickAction, data, onRender, pinned, setPinned } from './extensionData.ts'
import { openStore } from './openStore.ts'
import { badgeOf, extIcon } from './parts.ts'

const anchor = document.getElementById('extensions-button')!

const afterClosing = (act: () => void) => () => {
  extensionsPopover.close()
  act()
}

function drawPin({ id, name }: ExtensionSummary, hasButton: boolean): HTMLElement {
  const isPinned = hasButton && pinned().includes(id)
  const pin = keyedButton(
    `pin ${id}`,
    'icon-button',
    () => setPinned(id, !isPinned),
    icon(isPinned ? 'carbon:pin-filled' : 'carbon:pin'),
  )
  pin.ariaPressed = String(isPinned)
  if (!hasButton) {
    const ariaLabel = `No toolbar button for ${name || 'this extension'}`
    return Object.assign(pin, { disabled: true, title: 'No toolbar button', ariaLabel })
  }
  pin.title = isPinned ? 'Unpin from toolbar' : 'Pin to toolbar'
  pin.ariaLabel = isPinned
    ? `Unpin ${name || 'extension'} from the toolbar`
    : `Pin ${name || 'extension'} to the toolbar`
  return pin
}

const manager = async () => (await import('./manager.ts')).extensionManager
const openManager = async (focusId?: string) => (await manager()).open(focusId)
const loadUnpacked = async () => (await manager()).loadUnpacked()

function drawRow(extension: ExtensionSummary): HTMLElement {
  const { id, name } = extension
  const action = data.actions.find(each => each.id === id)
  const choose = afterClosing(() => (action ? clickAction(id, anchor) : openManager(id)))
  const label = make('span', 'ext-name', name || id)
  const main = keyedButton(
    `row ${id}`,
    'ext-entry',
    choose,
    extIcon(action ?? extension, 20),
    label,
    ...badgeOf(action),
  )
  main.title = action ? action.title || name : 'This extension has no toolbar button. Open its details.'
  return make('div', 'ext-row', main, drawPin(extension, action !== undefined))
}

function drawList(): HTMLElement[] {
  const enabled = data.extensions.filter(extension => extension.enabled)
  if (!data.loaded) return [make('p', 'ext-note', 'Loading...')]
  if (enabled.length > 0) return enabled.map(drawRow)
  const note =
    data.extensions.length > 0
      ? 'All your extensions are turned off. Turn them on in Manage extensions.'
      : 'No extensions yet. Find some in the Chrome Web Store.'
  return [make('p', 'ext-note', note)]
}

function drawFooter(): HTMLElement {
  const entry = (label: string, name: IconName, act: () => void) =>
    keyedButton(label, 'ext-entry', afterClosing(act), icon(name), label)
  return make(
    'footer',
    '',
    entry('Manage extensions', 'carbon:settings', () => openManager()),
    entry('Chrome Web Store', 'carbon:store', openStore),
    ...(data.developerMode ? [entry('Load unpacked', 'carbon:folder', loadUnpacked)] : []),
  )
}

function draw(): Node[] {
  const close = keyedButton('close', 'icon-button', extensionsPopover.dismiss, icon('carbon:close'))
  Object.assign(close, { title: 'Close', ariaLabel: 'Close' })
  return [
    make('header', '', make('h2', '', 'Extensions'), close),
    make('div', 'ext-list', ...drawList()),
    drawFooter(),
  ]
}

/** The list of the extensions that are on, under the Extensions button. */
export const extensionsPopover = makePopover({ anchor, label: 'Extensions', className: 'ext-popover', draw })

extensionsPopover.element.addEventListener('keydown', event => {
  if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
  event.preventDefault()
  const entries = [...extensionsPopover.element.querySelectorAll<HTMLElement>('.ext-entry')]
  const at = entries.indexOf(document.activeElement as HTMLElement)
  entries.at(event.key === 'ArrowDown' ? (at + 1) % entries.length : Math.max(at, 0) - 1)?.focus()
})
onRender(betweenPresses(extensionsPopover.element, extensionsPopover.redraw))
