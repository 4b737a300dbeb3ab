import { addressFor } from '../../ext/history/steps.ts'
import {
  type InboxRequest,
  KINDS,
  MARKDOWN_SCRIPT,
  MAX_SENT_TEXT,
  type PageMarkdown,
  PRIVATE_TAB,
} from '../../messages/tools.ts'
import { fromEngineAddress } from '../../platform/internalPages.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { consoleLogs } from '../agent/consoleLogs.ts'
import { callInPage } from '../util/pageScript.ts'
import { corvProfile } from '../util/program.ts'
import type { NewItem } from './inbox.ts'
import { forModel, tabContentsById } from './screenshots.ts'

const MARKDOWN_WORLD = 1850
const MARKDOWN_LIMIT = 20_000
const CONSOLE_LINES = 50

async function pageMarkdown(page: PageView): Promise<PageMarkdown> {
  const code = callInPage('tools', MARKDOWN_SCRIPT)
  const answer = await page.remote.runIsolated(MARKDOWN_WORLD, code, MARKDOWN_LIMIT)
  const { markdown, truncated } = answer as PageMarkdown
  // A local file or a page of the browser knows its links by the engine's addresses.
  return { markdown: markdown.replace(/(?<=\]\()https?:[^)\s]+/g, fromEngineAddress), truncated }
}

function consoleText(page: PageView): string {
  const lines = consoleLogs(page)
    .filter(({ level }) => level === 'error' || level === 'warning')
    .slice(-CONSOLE_LINES)
    .map(({ level, message, source }) => `[${level}] ${message}${source && ` (${source})`}`)
  return lines.join('\n') || 'No console errors or warnings captured for this page.'
}

function required(text: string, whenEmpty: string): string {
  if (!text) throw new Error(whenEmpty)
  return text
}

async function contentOf(
  request: InboxRequest,
  page: PageView,
  window: NativeWindow,
): Promise<Partial<NewItem>> {
  const cut = (text: string) => text.slice(0, MAX_SENT_TEXT)
  switch (request.kind) {
    case 'selection':
      return { text: required(cut(request.data.selectionText).trim(), 'Nothing is selected.') }
    case 'link': {
      const { linkURL, linkText } = request.data
      return { text: required(cut(linkURL), 'No link here.') + (linkText && `\n${linkText.slice(0, 2000)}`) }
    }
    case 'image': {
      const imageUrl = required(cut(request.data.srcURL), 'No image here.')
      return { imageUrl, text: imageUrl, alt: request.data.alt }
    }
    case 'page': {
      const { markdown, truncated } = await pageMarkdown(page)
      const note = truncated ? 'Truncated at 60 000 characters.' : ''
      return { markdown: markdown || '(the page has no readable text)', note }
    }
    case 'url-console':
      return { text: consoleText(page) }
    case 'screenshot':
      return forModel(page, request.data.id, window)
  }
}

/** Nothing is masked: the user has chosen to send it. */
export async function buildItem(request: InboxRequest, window: NativeWindow): Promise<NewItem> {
  const { kind, tabId } = request
  if (!KINDS.includes(kind)) throw new Error('Unknown item kind.')
  if (!corvProfile.isDefault) throw new Error('Claude Code reads the inbox of the Main profile only.')
  const page = tabContentsById(tabId)
  if (page.isPrivate) throw new Error(PRIVATE_TAB)
  return { kind, url: addressFor(page.url), title: page.title, ...(await contentOf(request, page, window)) }
}
