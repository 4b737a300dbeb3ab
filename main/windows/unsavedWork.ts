import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { showMessageBox } from './dialogs.ts'

const MAX_NAMES = 3
const MAX_TITLE = 60

const inWords = new Intl.ListFormat('en')

function nameOf({ title, url }: PageView): string {
  const name = title || url
  return `"${name.length > MAX_TITLE ? `${name.slice(0, MAX_TITLE)}…` : name}"`
}

/** Says what would be lost with these pages; nothing if none of them would ask before it is left. */
export async function describeUnsavedWork(pages: readonly PageView[]): Promise<string | undefined> {
  const wouldAsk = await Promise.all(pages.map(page => page.hasUnsavedWork().catch(swallow)))
  const names = pages.filter((_, index) => wouldAsk[index]).map(nameOf)
  if (names.length === 0) return undefined
  const others = names.splice(MAX_NAMES).length
  if (others > 0) names.push(others === 1 ? 'another page' : `${others} other pages`)
  return `Changes on ${inWords.format(names)} may not be saved.`
}

async function mayClose(what: 'tab' | 'window', pages: PageView[], parent: NativeWindow): Promise<boolean> {
  const detail = await describeUnsavedWork(pages)
  if (detail === undefined) return true
  // The desktop's own list of windows closes one behind others, too.
  if (!parent.isFocused) parent.focus().catch(swallow)
  const choice = await showMessageBox({
    parent,
    type: 'question',
    message: `Close this ${what}?`,
    detail,
    buttons: ['Close', 'Cancel'],
  })
  return choice === 0
}

/** The user is closing the window, and with it all pages that live there. */
export const mayCloseWindow = (window: NativeWindow): Promise<boolean> =>
  mayClose(
    'window',
    platform.pages.all().filter(page => page.livesIn(window)),
    window,
  )

export const mayCloseTab = (page: PageView, window: NativeWindow): Promise<boolean> =>
  mayClose('tab', [page], window)
