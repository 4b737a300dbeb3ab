import { type InboxRequest, MAX_SENT_TEXT } from '../../messages/tools.ts'
import type { MenuItem } from '../elements/menu.ts'
import { imageOf, linkOf } from '../page/pageMenuItems.ts'
import type { PageClick } from '../page/pageMenuSection.ts'
import { sendToInbox } from './sendToInbox.ts'

const cut = (text: string) => text.slice(0, MAX_SENT_TEXT)

export function inboxItems(click: PageClick): MenuItem[] {
  if (click.tab.private) return []
  const tabId = click.tab.id
  const [selectionText, linkURL, srcURL] = [cut(click.selectionText), cut(linkOf(click)), cut(imageOf(click))]
  const offers: [label: string, request: InboxRequest | ''][] = [
    ['Selected text', selectionText && { kind: 'selection', tabId, data: { selectionText } }],
    ['Link', linkURL && { kind: 'link', tabId, data: { linkURL, linkText: cut(click.linkText) } }],
    ['Image', srcURL && { kind: 'image', tabId, data: { srcURL, alt: cut(click.altText) } }],
    ['Page as Markdown', { kind: 'page', tabId }],
    ['URL + console errors', { kind: 'url-console', tabId }],
  ]
  const submenu = offers.flatMap(([label, request]) =>
    request ? [{ label, click: () => sendToInbox(request) }] : [],
  )
  return [{ label: 'Send to Claude Code', submenu }]
}
