import type { PageDialogAnswer, PageDialogRequest } from '../../messages/page/pageDialogs.ts'
import { button, buttonRow, openDialog } from '../elements/dialog.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

const refused: PageDialogAnswer = { isAccepted: false }

/** One layer for each tab that waits for an answer. */
const areas = new Map<string, HTMLElement>()

function place(): void {
  const isCovered = webviews.placeholderRequests.length > 0
  const { x, y, width, height } = webviews.getViewBounds()
  for (const [tabId, area] of areas) {
    const wasHidden = area.hidden
    area.hidden = isCovered || tabId !== webviews.selectedId
    area.style.cssText = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`
    if (wasHidden && !area.hidden) focusFirst(area)
  }
}

function focusFirst(area: HTMLElement): void {
  const first = area.querySelector<HTMLElement>('[autofocus]')
  first?.focus()
  if (first instanceof HTMLInputElement) first.select()
}

function areaOf(tabId: string): HTMLElement {
  const area = document.createElement('div')
  area.className = 'page-dialog-area'
  area.hidden = true
  document.body.append(area)
  areas.set(tabId, area)
  webviews.waitingTabs.add(tabId)
  return area
}

const captions: Record<PageDialogRequest['type'], [accept: string, refuse?: string]> = {
  alert: ['OK'],
  confirm: ['OK', 'Cancel'],
  prompt: ['OK', 'Cancel'],
  leave: ['Leave', 'Stay'],
}

async function show(request: PageDialogRequest): Promise<PageDialogAnswer> {
  const { tabId, type, message, defaultText, site, canSilence } = request
  const host = areaOf(tabId)
  const answered = openDialog<PageDialogAnswer>({
    host,
    title: type === 'leave' ? 'Leave this page?' : `${site} says`,
    description: type === 'leave' ? 'Changes that you made may not be saved.' : message,
    className: 'page-dialog',
    dismissed: refused,
    draw(panel, answer) {
      const field = type === 'prompt' ? textField(defaultText) : undefined
      const silence = canSilence ? silenceBox() : undefined
      const end = (isAccepted: boolean) =>
        answer({ isAccepted, text: field?.value, isSilenced: silence?.querySelector('input')?.checked })
      field?.addEventListener('keydown', event => {
        if (event.key === 'Enter' && !event.isComposing) end(true)
      })
      const [accept, refuse] = captions[type]
      const ok = button(accept, () => end(true))
      ok.classList.add('primary')
      const first = field ?? ok
      first.autofocus = true
      if (field) panel.append(field)
      if (silence) panel.append(silence)
      panel.append(buttonRow(ok, ...(refuse ? [button(refuse, () => end(false))] : [])))
    },
  })
  place()
  const answer = await answered
  host.remove()
  // The page may have the next question already.
  if (areas.get(tabId) !== host) return answer
  areas.delete(tabId)
  webviews.waitingTabs.delete(tabId)
  if (tabId === webviews.selectedId) webviews.focus()
  return answer
}

function textField(value: string): HTMLInputElement {
  const field = document.createElement('input')
  field.className = 'field'
  field.value = value
  return field
}

function silenceBox(): HTMLLabelElement {
  const label = document.createElement('label')
  label.className = 'page-dialog-silence'
  const box = document.createElement('input')
  box.type = 'checkbox'
  label.append(box, 'Prevent this page from creating additional dialogs')
  return label
}

/** A page that asks something waits in its own tab; all others go on. */
export const pageDialogs = {
  initialize(): void {
    ipc.handle('showPageDialog', show)
    webviews.bindEvent('view-shown', place)
    webviews.bindEvent('view-hidden', place)
    addEventListener('resize', place)
    ipc.on('endPageDialog', tabId => areas.get(tabId)?.querySelector('dialog')?.close())
  },
}
