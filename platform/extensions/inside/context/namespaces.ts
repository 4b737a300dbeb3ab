import { WITHHELD } from '../../shared/withheld.ts'
import {
  attempt,
  events,
  makeEvent,
  makeListeners,
  method,
  methods,
  withCallback,
  withLastError,
} from '../api.ts'
import { type Callback, call, handle, type Names, send } from '../line.ts'
import { openPort } from '../messaging.ts'
import { CONSTANTS } from './enums.ts'
import { type Chrome, fix } from './runtime.ts'
import { urlFilterOk } from './urlFilter.ts'

const words = (text: string) => text.trim().split(/\s+/)

const namespace = (name: string, methodNames: string, eventNames = ''): Names => ({
  ...methods(name, words(methodNames)),
  ...(eventNames && events(name, words(eventNames))),
})

function tabs(isOld: boolean): Names {
  const getSelected = withCallback(async windowId => {
    const [tab] = (await call('tabs.query', { active: true, windowId: windowId ?? -2 })) as unknown[]
    return tab
  })
  return {
    ...namespace(
      'tabs',
      `query get getCurrent create update remove reload duplicate highlight move goBack goForward captureVisibleTab
      detectLanguage discard sendMessage getZoom setZoom getZoomSettings setZoomSettings`,
      `onCreated onUpdated onActivated onRemoved onHighlighted onMoved onAttached onDetached onReplaced onActiveChanged
      onHighlightChanged onSelectionChanged onZoomChange`,
    ),
    connect: (tabId: unknown, info: unknown) => openPort(info, tabId),
    ...(isOld && { ...namespace('tabs', 'executeScript insertCSS removeCSS'), getSelected }),
  }
}

async function imageToDataUrl(image: ImageData | undefined): Promise<string | undefined> {
  if (typeof image?.width !== 'number') return undefined
  const canvas = new OffscreenCanvas(image.width, image.height)
  canvas.getContext('2d')!.putImageData(image, 0, 0)
  const bytes = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  return `data:image/png;base64,${btoa(Array.from(bytes, byte => String.fromCharCode(byte)).join(''))}`
}

async function prepareIcon(details: unknown): Promise<unknown> {
  const { imageData } = details as { imageData?: ImageData | Record<string, ImageData> }
  if (!imageData) return details
  const bySize = typeof imageData.width === 'number' ? { [imageData.width]: imageData } : imageData
  const encoded = Object.entries(bySize).map(async ([size, image]) => [size, await imageToDataUrl(image)])
  return { ...(details as object), imageData: Object.fromEntries(await Promise.all(encoded)) }
}

const action = (name: string): Names => ({
  ...namespace(
    name,
    `setTitle getTitle setBadgeText getBadgeText setBadgeBackgroundColor getBadgeBackgroundColor setPopup getPopup
    enable disable openPopup ${name === 'action' ? 'setBadgeTextColor getBadgeTextColor isEnabled getUserSettings' : ''}`,
    name === 'action' ? 'onClicked onUserSettingsChanged' : 'onClicked',
  ),
  setIcon: withCallback(async details => call(`${name}.setIcon`, await prepareIcon(details))),
})

/** A button that is always there: showing and hiding it only turn it on and off. */
const pageAction = (): Names => ({
  ...action('browserAction'),
  show: method('action.enable'),
  hide: method('action.disable'),
})

function contextMenus(): Names {
  const clicks = new Map<unknown, Callback>()
  let lastId = 0
  function remember(id: unknown, { onclick }: Names): void {
    if (typeof onclick !== 'function') return
    clicks.set(id, onclick as Callback)
    send({ type: 'listen', name: 'contextMenus.__onclick' })
  }
  handle('contextMenus.__onclick', (id, ...args) => clicks.get(id)?.(...args))
  return {
    ...namespace('contextMenus', 'remove removeAll', 'onClicked'),
    create(properties: Names, callback?: Callback) {
      const id = properties.id ?? ++lastId
      remember(id, properties)
      call('contextMenus.create', { ...properties, id }).then(
        () => callback?.(),
        ({ message }: Error) =>
          callback
            ? withLastError(message, callback)
            : console.error(`Unchecked runtime.lastError: ${message}`),
      )
      return id
    },
    update: withCallback((id, properties) => {
      remember(id, (properties ?? {}) as Names)
      return call('contextMenus.update', id, properties)
    }),
  }
}

const notifications = (): Names => ({
  ...namespace(
    'notifications',
    'update clear getAll getPermissionLevel',
    'onClicked onClosed onButtonClicked onPermissionLevelChanged onShowSettings',
  ),
  create: withCallback((...args) =>
    call('notifications.create', ...(typeof args[0] === 'object' && args[0] ? ['', args[0]] : args)),
  ),
})

const webNavigation = (): Names => ({
  ...namespace('webNavigation', 'getFrame getAllFrames'),
  ...events(
    'webNavigation',
    words(`onBeforeNavigate onCommitted onDOMContentLoaded onCompleted onErrorOccurred onCreatedNavigationTarget
      onReferenceFragmentUpdated onHistoryStateUpdated onTabReplaced`),
    (filter, details) => urlFilterOk(filter, (details as { url: string }).url),
  ),
})

const scripting = (): Names => ({
  ...namespace(
    'scripting',
    'insertCSS removeCSS registerContentScripts getRegisteredContentScripts unregisterContentScripts updateContentScripts',
  ),
  executeScript: withCallback(injection => {
    const { func, function: older, ...rest } = injection as Names
    return call('scripting.executeScript', { ...rest, func: (func ?? older)?.toString() })
  }),
})

/** The host must know whether the user has just clicked in the page. The page can't say so itself. */
function permissions(): Names {
  const activation = globalThis.navigator?.userActivation
  const isActive = activation && Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')!.get!
  return {
    ...namespace('permissions', 'getAll contains remove', 'onAdded onRemoved'),
    request: withCallback(wanted => call('permissions.request', wanted, isActive?.call(activation))),
  }
}

/** A request's body comes as text. */
function restoreBytes(details: unknown): void {
  const { requestBody } = details as { requestBody?: { raw?: { bytes?: unknown }[] } }
  for (const piece of requestBody?.raw ?? []) {
    if (typeof piece.bytes === 'string')
      piece.bytes = Uint8Array.from(atob(piece.bytes), character => character.charCodeAt(0)).buffer
  }
}

/** The host knows each listener's filter, and so need not come here for a request that none wants. */
function requestEvent(name: string) {
  const ids = new WeakMap<Callback, number>()
  let lastId = 0
  const { event, listeners } = makeListeners(() => {
    for (const listener of listeners.keys()) if (!ids.has(listener)) ids.set(listener, ++lastId)
    const all = [...listeners].map(([listener, [filter, extra]]) => ({
      id: ids.get(listener)!,
      filter,
      extra,
    }))
    send({ type: 'listen', name, listeners: all })
  })
  handle(name, (details: unknown, id: number) => {
    const [listener, [, extra]] = [...listeners].find(([each]) => ids.get(each) === id) ?? [undefined, []]
    if (!listener) return undefined
    restoreBytes(details)
    if ([extra].flat().includes('asyncBlocking'))
      return new Promise(resolve => attempt(listener, [details, resolve]))
    const answer = attempt(listener, [details])
    return answer instanceof Promise ? undefined : answer
  })
  return event
}

function webRequest(): Names {
  const names = words(`onBeforeRequest onBeforeSendHeaders onSendHeaders onHeadersReceived onAuthRequired
    onResponseStarted onBeforeRedirect onCompleted onErrorOccurred`)
  return {
    ...namespace('webRequest', 'handlerBehaviorChanged'),
    ...Object.fromEntries(names.map(name => [name, requestEvent(`webRequest.${name}`)])),
  }
}

/**
 * An API that Corvella lacks: the host refuses its methods, and its events never come. Without it a worker that only
 * wants to listen would end there and then. `kept` is what needs no permission.
 */
function lacking(name: string, kept: Names = {}): unknown {
  const members = new Map<string, unknown>(Object.entries(kept))
  return new Proxy(method(name), {
    get(target, member) {
      if (typeof member === 'symbol' || member === 'then' || member in target)
        return Reflect.get(target, member)
      const full = `${name}.${member}`
      if (!members.has(member)) members.set(member, /^on[A-Z]/.test(member) ? makeEvent(full) : lacking(full))
      return members.get(member)
    },
  })
}

export function addNamespaces(chrome: Chrome, manifest: Names): void {
  const isOld = manifest.manifest_version === 2
  const listed = new Set([manifest.permissions, manifest.optional_permissions].flat())
  function define(name: string, members: Names): void {
    const enums = Object.entries(chrome[name] ?? {}).filter(([member]) => /^[A-Z]/.test(member))
    fix(chrome, name, { ...Object.fromEntries(enums), ...CONSTANTS[name], ...members })
  }

  define('tabs', tabs(isOld))
  define(
    'windows',
    namespace(
      'windows',
      'get getCurrent getLastFocused getAll create update remove',
      'onCreated onRemoved onFocusChanged onBoundsChanged',
    ),
  )
  if (isOld || manifest.browser_action) define('browserAction', action('browserAction'))
  if (isOld && manifest.page_action) define('pageAction', pageAction())
  if (!isOld || manifest.action) define('action', action('action'))
  if (listed.has('contextMenus') || listed.has('menus')) define('contextMenus', contextMenus())
  if (listed.has('menus')) fix(chrome, 'menus', chrome.contextMenus)
  if (listed.has('notifications')) define('notifications', notifications())
  if (listed.has('cookies'))
    define('cookies', namespace('cookies', 'get getAll set remove getAllCookieStores', 'onChanged'))
  if (listed.has('webNavigation')) define('webNavigation', webNavigation())
  if (listed.has('scripting')) define('scripting', scripting())
  if (listed.has('webRequest')) define('webRequest', webRequest())
  if (listed.has('offscreen'))
    define('offscreen', namespace('offscreen', 'createDocument closeDocument hasDocument'))
  const withheld = WITHHELD.filter(name => listed.has(name)).map(name => name.split('.')[0]!)
  for (const name of new Set([...withheld, ...(manifest.omnibox ? ['omnibox'] : [])]))
    fix(chrome, name, lacking(name, chrome[name]))
  define('commands', namespace('commands', 'getAll', 'onCommand'))
  define('permissions', permissions())
}
