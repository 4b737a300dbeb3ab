import { minute } from '../../ext/clock/clock.ts'
import type { InboxKind, InboxRow } from '../../messages/tools.ts'
import { button } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { row, statusLine } from './parts.ts'
import { sendToClaude } from './sendToInbox.ts'

const ABOUT =
  'Puts the item in an inbox your Claude Code sessions read with the get_inbox tool. Right-click a page for selections, links and images.'

const KIND_LABELS: Record<InboxKind, string> = {
  selection: 'Selection',
  link: 'Link',
  image: 'Image',
  page: 'Page (Markdown)',
  'url-console': 'URL + console',
  screenshot: 'Screenshot',
}

function itemRow({ id, kind, url, title, time }: InboxRow): HTMLElement {
  const name = make('span', 'tools-name', title || url || '(untitled)')
  name.title = url
  const remove = make('button', 'icon-button', icon('carbon:close'))
  remove.ariaLabel = `Remove item ${id} from the inbox`
  remove.addEventListener('click', () => ipc.invoke('tools:inbox-remove', { id }).catch(swallow))
  const label = make('span', 'chip', KIND_LABELS[kind])
  return make('li', 'tools-item', label, name, make('span', 'corv-sd-muted', minute(time)), remove)
}

export function inboxSection() {
  const status = statusLine()
  const count = make('span', 'chip')
  count.ariaLive = 'polite'
  const list = make('ul', 'tools-list')
  list.id = 'tools-inbox-list'
  const view = smallButton('View inbox', () => setShown(Boolean(list.hidden)), { icon: 'carbon:list' })
  view.setAttribute('aria-controls', list.id)
  const clear = smallButton('Clear inbox', clearInbox, { icon: 'carbon:trash-can' })
  clear.classList.add('tools-warning')

  function setCount(number: number): void {
    count.textContent = `${plural(number, 'item')} in the inbox`
    // A disabled button drops the focus.
    if (number === 0 && document.activeElement === clear) view.focus()
    clear.disabled = number === 0
  }

  function renderInbox(items: InboxRow[]): void {
    const hadFocus = list.contains(document.activeElement)
    list.replaceChildren(...items.map(itemRow).reverse())
    if (items.length === 0) list.append(make('li', 'tools-item corv-sd-muted', 'The inbox is empty.'))
    if (hadFocus) (list.querySelector('button') ?? view).focus()
  }

  async function refreshCount(): Promise<void> {
    const items = await ipc.invoke('tools:inbox-list').catch(swallow)
    if (!items) return
    setCount(items.length)
    if (!list.hidden) renderInbox(items)
  }

  function setShown(isShown: boolean): void {
    list.hidden = !isShown
    view.ariaExpanded = String(isShown)
    if (isShown) refreshCount()
  }

  function clearInbox(): void {
    ipc.invoke('tools:inbox-clear').then(() => status.say('Inbox cleared.'), swallow)
  }

  setCount(0)
  setShown(false)
  ipc.on('tools:inbox-changed', changed => {
    setCount(changed.count)
    if (list.isConnected && !list.hidden) refreshCount()
  })

  const senders = row(
    button('This page as Markdown', () => sendToClaude('page'), 'carbon:document-export'),
    button('URL + console errors', () => sendToClaude('url-console'), 'carbon:terminal'),
  )
  return {
    content: [make('p', 'corv-sd-muted', ABOUT), senders, row(count, view, clear), list, status.element],
    refreshCount,
    expand: () => setShown(true),
  }
}
