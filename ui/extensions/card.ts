import { describePermissions } from '../../ext/extensions/permissionWords.ts'
import type { ExtensionSummary } from '../../messages/extensions.ts'
import { textButton } from '../elements/dialogParts.ts'
import type { IconName } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { switchButton } from '../elements/switchButton.ts'
import { plural } from '../util/plural.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import { errorList } from './errorList.ts'
import { data, pinned } from './extensionData.ts'
import { view, visibleErrors, visibleUnverified } from './managerState.ts'
import { extIcon } from './parts.ts'

type CardAction =
  | 'toggle'
  | 'details'
  | 'options'
  | 'errors'
  | 'clearErrors'
  | 'reload'
  | 'autoReload'
  | 'inspectBackground'
  | 'inspectPopup'
  | 'pin'
  | 'remove'
  | 'removeYes'
  | 'removeNo'
  | 'storePage'

export type Act = (action: CardAction, id: string) => void

const pair = (name: string, value: string) => [make('dt', '', name), make('dd', '', value)]

const SOURCES: Record<string, string> = { webstore: 'Chrome Web Store', unpacked: 'Unpacked folder' }

const NEEDS_NETWORKING =
  'Filters network requests, which needs "Let extensions filter network requests" (above) and a restart.'
const NO_ERRORS =
  'No errors. Uncaught errors and console errors from the background, popup and options pages show up here.'
const UNVERIFIED =
  "Content-script errors as web pages reported them. A page can put any text here under this extension's name, so these may be fake."

/** One extension in the manager, with all that can be done to it. It is drawn anew at every change. */
export function drawCard(extension: ExtensionSummary, act: Act): HTMLElement {
  const { id, enabled, source, path, warnings, hasPopup, hasOptions } = extension
  const { developerMode } = data
  const name = extension.name || id
  const isUnpacked = source === 'unpacked'
  const errors = visibleErrors(extension)
  const unverified = visibleUnverified(extension)
  const isBusy = (action: CardAction) => view.busy.has(`${action}:${id}`)

  function control(action: CardAction, label: string, iconName?: IconName, className = 'button small') {
    const button = textButton(`${action}:${id}`, label, () => act(action, id), { icon: iconName, className })
    button.disabled = isBusy(action)
    button.ariaBusy = String(isBusy(action))
    return button
  }

  /** Its panel opens and closes with it. */
  function opener(action: 'details' | 'errors', label: string, iconName: IconName, opened: Set<string>) {
    const button = control(action, label, iconName)
    button.ariaExpanded = String(opened.has(id))
    return button
  }

  function smallSwitch(action: 'autoReload' | 'pin', label: string, isOn: boolean, title = '') {
    const element = switchButton(`${action}:${id}`, isOn, () => act(action, id))
    element.classList.add('small')
    element.disabled = isBusy(action)
    return Object.assign(make('label', 'ext-small-switch', element, label), { title })
  }

  function whenOn(button: HTMLButtonElement, title = '') {
    button.disabled ||= !enabled
    if (!enabled) button.title = title
    return button
  }

  function drawHead(): HTMLElement {
    const title = make('h3', 'ext-title', make('span', '', name))
    const tags = [extension.version, isUnpacked ? 'Unpacked' : '']
    title.append(...tags.filter(Boolean).map(tag => make('span', 'chip', tag)))
    if (errors.length > 0) title.append(make('span', 'chip is-error', plural(errors.length, 'error')))
    const lines = make('div', 'ext-lines', title)
    if (extension.description) lines.append(make('p', 'corv-sd-muted', extension.description))
    if (extension.needsNetworking && enabled && !data.networkingActive)
      lines.append(make('p', 'ext-warning', NEEDS_NETWORKING))
    if (developerMode) lines.append(make('dl', 'ext-facts', ...pair('ID', id), ...pair('Path', path)))
    const toggle = switchButton(`toggle:${id}`, enabled, () => act('toggle', id), name)
    Object.assign(toggle, { title: enabled ? 'On' : 'Off', disabled: isBusy('toggle') })
    return make('header', '', extIcon({ ...extension, name }, 40), lines, toggle)
  }

  function drawActions(): HTMLElement {
    const row = make('div', 'ext-actions-row')
    row.append(opener('details', 'Details', 'carbon:information', view.openDetails))
    if (hasOptions && enabled) row.append(control('options', 'Options', 'carbon:settings'))
    if (developerMode || errors.length + unverified.length > 0) {
      const button = opener('errors', `Errors (${errors.length})`, 'carbon:warning-alt', view.openErrors)
      button.classList.toggle('is-error', errors.length > 0)
      row.append(button)
    }
    if (developerMode) {
      const label = isBusy('reload') ? 'Reloading...' : 'Reload'
      row.append(whenOn(control('reload', label, 'carbon:renew'), 'Turn the extension on first'))
    }
    if (developerMode && isUnpacked) {
      const title = 'Reload automatically when a file in the folder changes'
      row.append(smallSwitch('autoReload', 'Auto-reload', extension.devAutoReload, title))
    }
    if (developerMode) row.append(whenOn(control('inspectBackground', 'Inspect background', 'carbon:debug')))
    if (developerMode && hasPopup)
      row.append(whenOn(control('inspectPopup', 'Inspect popup', 'carbon:debug')))
    if (enabled && data.actions.some(action => action.id === id))
      row.append(smallSwitch('pin', 'Pin to toolbar', pinned().includes(id)))
    const remove = control('remove', 'Remove', 'carbon:trash-can', 'button small ext-remove')
    remove.ariaLabel = `Remove ${extension.name || 'extension'}`
    row.append(remove)
    return row
  }

  function drawQuestion(): HTMLElement {
    const consequence = isUnpacked
      ? 'Corvella forgets it. Your folder is not deleted.'
      : 'Its files are deleted. Settings it saved stay in this profile and come back if you add it again.'
    const text = `Remove "${name}"? ${consequence}`
    const yes = control(
      'removeYes',
      isBusy('removeYes') ? 'Removing...' : 'Remove',
      undefined,
      'button danger',
    )
    return confirmBox(text, text, control('removeNo', 'Cancel', undefined, 'button'), yes)
  }

  function drawDetails(): HTMLElement {
    const words = describePermissions(extension.permissions, extension.hostPermissions)
    const listOf = (lines: string[]) => make('ul', '', ...lines.map(line => make('li', '', line)))
    const panel = make(
      'section',
      'ext-panel',
      make('h4', '', 'Permissions'),
      words.warnings.length > 0
        ? listOf(words.warnings)
        : make('p', '', 'This extension does not need any special permissions.'),
      ...words.others.map(line => make('p', '', line)),
    )
    const facts = [
      ...pair('Source', SOURCES[source] ?? (source || 'Unknown')),
      ...pair('Version', extension.version),
      ...pair('ID', id),
      ...pair('Path', path),
    ]
    panel.append(make('dl', 'ext-facts', ...facts))
    if (warnings.length > 0) panel.append(make('h4', '', 'Load warnings'), listOf(warnings))
    if (source === 'webstore') panel.append(control('storePage', 'View in Chrome Web Store', 'carbon:launch'))
    return panel
  }

  function drawErrors(): HTMLElement {
    const head = make('header', '', make('h4', '', 'Errors'))
    const panel = make('section', 'ext-panel', head)
    if (errors.length + unverified.length > 0) {
      const clear = control('clearErrors', 'Clear', 'carbon:trash-can')
      clear.ariaLabel = `Clear errors of ${extension.name || 'extension'}`
      head.append(clear)
    }
    panel.append(errors.length > 0 ? errorList(errors, 50) : make('p', 'corv-sd-muted', NO_ERRORS))
    if (unverified.length > 0) {
      panel.append(
        make('h4', '', 'Reported by web pages (unverified)'),
        make('p', 'corv-sd-muted', UNVERIFIED),
        errorList(unverified, 20, 'is-unverified'),
      )
    }
    return panel
  }

  const card = make('li', 'ext-card', drawHead(), drawActions())
  card.dataset.id = id
  card.classList.toggle('is-off', !enabled)
  if (view.confirmRemove === id) card.append(drawQuestion())
  if (view.openDetails.has(id)) card.append(drawDetails())
  if (view.openErrors.has(id)) card.append(drawErrors())
  return card
}
