import { isWebAddress } from '../../ext/addresses.ts'
import { READER } from '../../ext/viewers/addresses.ts'
import { isRecord } from '../../messages/define.ts'
import type { PageName, PickedPart } from '../../messages/watchers.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { selectedPage } from '../agent/tools/selectedTab.ts'
import { textOf } from '../skills/steps.ts'

const PICK_LIMIT = 120_000
/** The picker goes with its document. */
const PAGE_IS_GONE = ['document-gone', 'destroyed'] as const

/** What ends each page's pick. */
const picks = new Map<PageView, (report?: unknown) => void>()

export function currentPage(window: NativeWindow): PageName | null {
  const page = selectedPage({ window })
  return page ? { url: page.url, title: page.title } : null
}

export const takePick = (report: unknown, page: PageView): void => picks.get(page)?.(report)

export async function pick(
  window: NativeWindow,
): Promise<(PickedPart & PageName) | { error: string } | null> {
  const page = selectedPage({ window })
  if (page?.url.startsWith(READER))
    return { error: "In reader view a part can't be picked. Open the original article first." }
  if (!page || !isWebAddress(page.url)) return { error: 'Open the page first.' }
  for (const [other, end] of picks) if (other === page || !other.window) end()

  const report = await new Promise<unknown>(resolve => {
    const cancel = () => end()
    const timer = setTimeout(cancel, PICK_LIMIT)
    const end = (given?: unknown) => {
      if (picks.get(page) !== end) return
      picks.delete(page)
      clearTimeout(timer)
      for (const event of PAGE_IS_GONE) page.off(event, cancel)
      page.send('watchers:picking', false).catch(swallow)
      resolve(given)
    }
    picks.set(page, end)
    for (const event of PAGE_IS_GONE) page.on(event, cancel)
    page.send('watchers:picking', true).catch(cancel)
    // For the Escape key.
    page.focus()
  })
  if (!isRecord(report)) return null
  return {
    selector: textOf(report.selector, 500),
    row: textOf(report.row, 1000),
    width: Number(report.width),
    text: textOf(report.text, 200),
    url: page.url,
    title: page.title,
  }
}
