import type { OpenDialogOptions } from '../../messages/windows/windows.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { outwaitTyping } from './attention.ts'
import { showOpenDialog } from './dialogs.ts'

/** Lets the user choose files for a page. One that isn't shown hears of a cancel, as in every browser of the engine. */
export async function chooseFiles(
  wanted: OpenDialogOptions,
  window: NativeWindow,
  page?: PageView,
): Promise<string[]> {
  if (!page) return showOpenDialog({ ...wanted, parent: window })
  const isUnexpected = page.window && (await outwaitTyping(page.window))
  return page.window ? showOpenDialog({ ...wanted, parent: page.window, isUnexpected }) : []
}
