import type { ExtensionSummary } from '../../messages/extensions.ts'
import { betweenPresses } from '../elements/betweenPresses.ts'
import { focusKey } from '../elements/dialogParts.ts'
import { redrawKeepingFocus } from '../elements/focusTrap.ts'
import { make } from '../elements/make.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { type Act, drawCard } from './card.ts'
import { cardActions } from './cardActions.ts'
import { data, load, onRender, renderAll } from './extensionData.ts'
import { message, view } from './managerState.ts'
import { closeForm, installField, loadUnpacked, toolsOf, updateTools } from './managerTools.ts'
import { openStore } from './openStore.ts'

const list = make('ul', 'corv-sd-list ext-cards')
list.ariaLabel = 'Installed extensions'
list.tabIndex = -1
const tools = toolsOf(() => leaveFor(openStore))

const overlay = makeOverlay({
  id: 'ext-manager',
  icon: 'carbon:plug',
  title: 'Extensions',
  sub: 'Extensions add features to Corvella. They belong to this profile only.',
  closeLabel: 'Close',
  wide: true,
  className: 'ext-manager',
  onClose() {
    view.confirmRemove = undefined
    view.isNewFormOpen = false
  },
})

function leaveFor(act: () => void): void {
  overlay.close()
  act()
}

/** What goes on in the manager itself. All else is between the card's extension and the main process. */
const act: Act = async (action, id) => {
  switch (action) {
    case 'remove':
      cardActions.askToRemove(id)
      focusKey(list, `removeNo:${id}`)
      break
    case 'removeNo':
      cardActions.keep()
      focusKey(list, `remove:${id}`)
      break
    case 'removeYes':
      if (await cardActions.remove(id)) installField.focus()
      break
    case 'clearErrors':
      cardActions.clearErrors(id)
      // The pressed button goes with the errors, and in developer mode only that one.
      focusKey(list, `${data.developerMode ? 'errors' : 'details'}:${id}`)
      break
    case 'options':
      if (await cardActions.options(id)) overlay.close()
      break
    case 'storePage':
      leaveFor(() => openStore(`/detail/${id}`))
      break
    default:
      cardActions[action](id)
  }
}

function note(text: string, more = ''): HTMLElement {
  return make('li', 'corv-sd-empty', make('p', '', text), ...(more ? [make('p', 'corv-sd-muted', more)] : []))
}

function drawList(): HTMLElement[] {
  const { loaded, extensions, developerMode } = data
  if (!loaded) return [note('Loading...')]
  if (extensions.length === 0) {
    const advice = developerMode
      ? 'Get one from the Chrome Web Store, paste a store link above, or start your own with New extension.'
      : 'Get one from the Chrome Web Store (open a store page and press "Add to Corvella"), or paste a store link above.'
    return [note('No extensions yet.', advice)]
  }
  const byName = (a: ExtensionSummary, b: ExtensionSummary) => a.name.localeCompare(b.name)
  return extensions.toSorted(byName).map(extension => drawCard(extension, act))
}

/** What Escape takes back before it closes the manager. */
function nextToCancel(): (() => void) | undefined {
  const { confirmRemove, isNewFormOpen } = view
  if (confirmRemove !== undefined) return () => act('removeNo', confirmRemove)
  return isNewFormOpen && data.developerMode ? closeForm : undefined
}

function draw(): void {
  if (!overlay.isOpen()) return
  updateTools()
  redrawKeepingFocus(list, () => list.replaceChildren(...drawList()))
  overlay.confirming = nextToCancel()
}
onRender(betweenPresses(list, draw))

/** All that the user can do with the profile's extensions. */
export const extensionManager = {
  /** With an id, that extension's details are shown. */
  open(focusId?: string): void {
    const isNew = !overlay.isOpen()
    if (isNew) {
      overlay.show()
      message.say('')
      overlay.body.append(tools, message.element, list)
    }
    if (focusId) view.openDetails.add(focusId)
    renderAll()
    const card = focusId && list.querySelector(`[data-id="${CSS.escape(focusId)}"]`)
    if (card) {
      card.scrollIntoView({ block: 'nearest' })
      focusKey(list, `toggle:${focusId}`)
    } else if (isNew) installField.focus()
    load()
  },

  loadUnpacked: () => loadUnpacked(() => extensionManager.open()),

  /** One sentence under the tools. */
  say: message.say,
}
