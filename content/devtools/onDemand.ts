import { DEV_PAGE_SCRIPT, type DevPageScript } from '../../messages/devtools.ts'
import { auditForms, auditHeadings, auditImages, auditNames } from './accessibility.ts'
import { auditContrast } from './contrast.ts'
import { highlight } from './highlight.ts'
import { auditMeta, auditMixedContent } from './metaTags.ts'

/** The audit only reads. Its last section stays the last when the tab's log adds its own. */
const script: DevPageScript = {
  audit: pageUrl => ({
    title: document.title,
    sections: [
      auditImages(),
      auditNames(),
      auditForms(),
      auditHeadings(),
      auditContrast(),
      auditMeta(pageUrl),
      auditMixedContent(pageUrl),
    ],
  }),
  highlight,
  innerSize: () => ({ innerWidth, innerHeight }),
}

const names = globalThis as unknown as Record<string, unknown>
// A document keeps the first one, which knows what it has outlined.
names[DEV_PAGE_SCRIPT] ??= script
