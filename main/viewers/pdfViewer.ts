import { PDF_VIEWER } from '../../ext/viewers/addresses.ts'
import type { PDFActions } from '../../messages/viewers.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'

const LIMIT = 15_000

/** Has the PDF viewer in a page do something. Gives nothing where there is none, or no answer in time. */
export async function askPDFViewer<Action extends keyof PDFActions>(
  page: PageView,
  action: Action,
  ...args: Parameters<PDFActions[Action]>
): Promise<Awaited<ReturnType<PDFActions[Action]>> | undefined> {
  if (!page.url.startsWith(PDF_VIEWER)) return undefined
  const code = `parentProcessActions.${action}(...${JSON.stringify(args)})`
  const answer = await withinLimit(page.executeJavaScript(code), LIMIT).catch(swallow)
  return answer as Awaited<ReturnType<PDFActions[Action]>> | undefined
}
