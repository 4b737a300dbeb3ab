import { addressFor } from '../../../ext/history/steps.ts'
import { ABORTED } from '../../../messages/tabs/pageEvents.ts'
import type { FrameStep } from '../../../platform/pages/frameSteps.ts'
import type { FrameDocument } from '../../../platform/pages/frames.ts'
import { asRecord } from '../../util/json.ts'
import { canSeeUrl, hasPermission, isSecret, require_ } from './access.ts'
import { type Caller, inNamespace } from './caller.ts'
import { emitEach } from './events.ts'
import { documentIdOf, documentsOf, frameIds } from './frames.ts'
import { leaveDocument, type Tab, tabOrThrow, tellUpdated, whenAnnounced } from './tabList.ts'

/** The engine does not tell a frame's process. */
const NO_PROCESS = -1
const BY_LINK = { transitionType: 'link', transitionQualifiers: [] }

/** The engine names a load that failed by its address alone. */
const started = new WeakMap<Tab, Map<string, string>>()

const aboutDocument = (document: FrameDocument) => ({
  documentId: documentIdOf(document),
  documentLifecycle: 'active',
  frameType: document.isMainFrame ? 'outermost_frame' : 'sub_frame',
})

function navEvent(
  name: string,
  tab: Tab,
  { frameId, url }: { frameId: string; url: string },
  more: object = {},
): void {
  if (isSecret(tab.page.url) && frameIds(tab.page, frameId).frameId !== 0) return
  const details = {
    tabId: tab.id,
    url,
    ...frameIds(tab.page, frameId),
    processId: NO_PROCESS,
    timeStamp: Date.now(),
    ...more,
  }
  whenAnnounced(tab, () =>
    emitEach(
      `webNavigation.${name}`,
      ext => hasPermission(ext, 'webNavigation') && canSeeUrl(ext, tab.id, url) && [details],
    ),
  )
}

function startedIn(tab: Tab): Map<string, string> {
  const known = started.get(tab)
  if (known) return known
  const addresses = new Map<string, string>()
  started.set(tab, addresses)
  tab.page.on('did-fail-load', (code, reason, url, isMainFrame) => {
    const frameId = isMainFrame ? '' : ([...addresses].find(([, address]) => address === url)?.[0] ?? '')
    if (code !== ABORTED)
      navEvent('onErrorOccurred', tab, { frameId, url }, { error: reason.replace(/^(?=ERR)/, 'net::') })
  })
  return addresses
}

export function onTabStep(tab: Tab, step: FrameStep): void {
  if (step.type === 'started') {
    startedIn(tab).set(step.frameId, step.url)
    navEvent('onBeforeNavigate', tab, step)
    return
  }
  const { type, document } = step
  const { isMainFrame, url } = document
  const about = aboutDocument(document)
  if (type === 'left' && isMainFrame) leaveDocument(tab)
  if (type === 'committed') {
    startedIn(tab).delete(document.frameId)
    if (isMainFrame) leaveDocument(tab)
    navEvent('onCommitted', tab, document, { ...about, ...BY_LINK })
  }
  if (type === 'moved') {
    const name = url.includes('#') ? 'onReferenceFragmentUpdated' : 'onHistoryStateUpdated'
    navEvent(name, tab, document, { ...about, ...BY_LINK })
  }
  if (isMainFrame && (type === 'committed' || type === 'moved')) tellUpdated(tab, { url: addressFor(url) })
  if (type === 'parsed') navEvent('onDOMContentLoaded', tab, document, about)
  if (type === 'loaded') navEvent('onCompleted', tab, document, about)
}

function getAllFrames({ ext }: Caller, details: unknown) {
  require_(ext, 'webNavigation')
  const { page } = tabOrThrow(asRecord(details).tabId)
  if (isSecret(page.url)) return []
  return documentsOf(page)
    .filter(({ url }) => !isSecret(url))
    .map(document => ({
      errorOccurred: false,
      url: document.isMainFrame ? page.url : document.url,
      ...frameIds(page, document.frameId),
      processId: NO_PROCESS,
      ...aboutDocument(document),
    }))
}

export const webNavigationMethods = inNamespace('webNavigation', {
  getAllFrames,
  getFrame(caller, details) {
    const found = getAllFrames(caller, details).find(
      ({ frameId }) => frameId === Number(asRecord(details).frameId),
    )
    return found ? { ...found, processId: undefined } : null
  },
})
