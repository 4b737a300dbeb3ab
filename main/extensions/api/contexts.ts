import { randomUUID } from 'node:crypto'
import type { Line } from '../../../platform/extensions/line.ts'
import { asRecord } from '../../util/json.ts'
import { CrxError, type Extension, perExtension } from '../extension.ts'
import { openOffscreen, ownSurface } from '../surfaces.ts'
import { inNamespace, type Methods, needing } from './caller.ts'
import { tabs, windowIdOf } from './tabList.ts'

/** The places where an extension's own code runs, and the page of its own that nobody sees. */

const TYPES = { popup: 'POPUP', tab: 'TAB', window: 'TAB', frame: 'TAB', offscreen: 'OFFSCREEN_DOCUMENT' }

const ids = new WeakMap<Line, string>()

function idOf(line: Line): string {
  if (!ids.has(line)) ids.set(line, randomUUID())
  return ids.get(line)!
}

function describe(ext: Extension, line: Line): Record<string, unknown>[] {
  const common = { contextId: idOf(line), incognito: false }
  if (line.kind === 'worker')
    return [{ ...common, contextType: 'BACKGROUND', frameId: -1, tabId: -1, windowId: -1 }]
  const surface = ownSurface(line)
  if (!surface) return []
  const tab = tabs.get(surface.page?.id ?? 0)
  return [
    {
      ...common,
      contextType: TYPES[surface.kind],
      documentUrl: line.url,
      documentOrigin: ext.url.slice(0, -1),
      frameId: 0,
      tabId: tab?.id ?? -1,
      windowId: tab ? windowIdOf(tab) : (surface.win?.id ?? -1),
    },
  ]
}

/** Each list of the filter stands under the plural of the member that it is about. */
const fits = (context: Record<string, unknown>, filter: Record<string, unknown>) =>
  Object.entries(filter).every(
    ([name, list]) => !Array.isArray(list) || list.includes(context[name.slice(0, -1)]),
  )

const offscreen = perExtension(() => ({ page: undefined as ReturnType<typeof openOffscreen> | undefined }))

async function createDocument(ext: Extension, url: unknown): Promise<void> {
  const own = offscreen(ext)
  if (own.page) throw new CrxError('Only a single offscreen document may be created.')
  const forget = () => {
    own.page = undefined
  }
  own.page = openOffscreen(ext, String(url), forget)
  own.page.catch(forget)
  await own.page
}

export const contextMethods: Methods = {
  'runtime.getContexts': ({ ext }, filter) =>
    [...ext.lines].flatMap(line => describe(ext, line)).filter(context => fits(context, asRecord(filter))),
  ...inNamespace(
    'offscreen',
    needing('offscreen', {
      createDocument: ({ ext }, parameters) => createDocument(ext, asRecord(parameters).url),
      hasDocument: ({ ext }) => offscreen(ext).page !== undefined,
      async closeDocument({ ext }) {
        const { page } = offscreen(ext)
        if (!page) throw new CrxError('No current offscreen document.')
        ;(await page).close()
      },
    }),
  ),
}
