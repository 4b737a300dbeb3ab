import { isRecord } from '../../messages/define.ts'
import { WORLD } from '../inPage/wire.ts'
import { namesReservedHost } from '../internalPages.ts'

export type Params = Record<string, unknown>

export const NO_TARGET = 'No target with given id found'

export const notAvailable = (method: string): Error =>
  new Error(`'${method}' is not available on the tabs-only port`)

/** The browser's own pages and local files have https addresses too, inside the engine. */
export const isOpenToClients = (url: unknown): boolean =>
  typeof url === 'string' && /^(https?:|about:blank|data:|blob:)/i.test(url) && !namesReservedHost(url)

/** The browser's scripts in a page report the user's keys to the interface: who runs code there can make up any. */
export const isOwnWorld = (name: unknown): boolean => name === WORLD

/** Those that stay within one page. A list of what to refuse would miss the engine's next domain. */
const PAGE_DOMAINS = new Set(
  `Accessibility Animation Audits CacheStorage Console CSS Debugger DeviceOrientation DOM DOMDebugger DOMSnapshot
  DOMStorage Emulation EventBreakpoints Fetch HeapProfiler IndexedDB Input Inspector IO LayerTree Log Media Network
  Overlay Page Performance PerformanceTimeline Preload Profiler Runtime Schema Security ServiceWorker Storage WebAudio
  WebAuthn WebMCP`.split(/\s+/),
)

const REFUSED = new Set([
  // They name files of this computer.
  'DOM.setFileInputFiles',
  'DOM.getFileInfo',
  'Page.setDownloadBehavior',
  // They take requests in a way that is not watched here.
  'Network.setRequestInterception',
  'Network.continueInterceptedRequest',
  // The browser's own scripts in a page are passed over by this.
  'Debugger.setBlackboxExecutionContexts',
  // The engine applies them to the whole window, with its interface.
  'Emulation.setEmitTouchEventsForMouse',
  'Input.synthesizeTapGesture',
  'Input.synthesizeScrollGesture',
  'Input.synthesizePinchGesture',
])

const LOADING = new Set(['Page.navigate', 'Fetch.continueRequest', 'Network.loadNetworkResource'])

/** Where calls name the site whose data they read or write. */
const SITE_FIELDS = ['origin', 'securityOrigin', 'storageKey', 'scopeURL']

const namesReservedSite = (fields: unknown) =>
  isRecord(fields) && SITE_FIELDS.some(field => namesReservedHost(String(fields[field])))

/** Fails for a call that would lead a client out of its web page. */
export function checkPageCall(method: string, params: Params): void {
  if (!PAGE_DOMAINS.has(method.split('.')[0] ?? '') || REFUSED.has(method)) throw notAvailable(method)
  const { url, data, storageId, storageBucket } = params
  // By its content, or by having no address, it would be found in the browser's own scripts.
  if (method === 'Debugger.setBreakpointByUrl' && !url && !params.urlRegex)
    throw notAvailable(`${method} without an address`)
  if (isRecord(data) && Array.isArray(data.files) && data.files.length > 0)
    throw notAvailable(`${method} with files`)
  const loadsOther = LOADING.has(method) && url !== undefined && !isOpenToClients(url)
  if (loadsOther || [params, storageId, storageBucket].some(namesReservedSite))
    throw new Error('Only web addresses are allowed on the tabs-only port')
}
