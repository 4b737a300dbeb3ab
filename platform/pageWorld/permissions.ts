import { ask, isForeignFrame, isPrivate, newId, send } from './line.ts'
import { CHECKED, type CheckedPermission, type MediaType } from './wire.ts'
import { standIn, wrapGetter, wrapMethod } from './wrap.ts'

/** The engine holds what a site may use for its private pages too, and for the frames of others in it. */
const isExcluded = isPrivate || isForeignFrame

/** These are decided anew at each request, so the engine does not know the answer beforehand. */
const UNKNOWN_TO_ENGINE: CheckedPermission[] = ['geolocation', 'clipboard-read', 'pointer-lock']

const refuse = () => Promise.reject(new DOMException('Permission denied', 'NotAllowedError'))

/** The engine's question for devices does not say for which. Gives the way to report the request's end. */
function reportRequest(constraints: unknown): () => void {
  const id = newId()
  const wanted = Object(constraints) as MediaStreamConstraints
  const mediaTypes = (['video', 'audio'] satisfies MediaType[]).filter(type => wanted[type])
  send({ type: 'media', id, mediaTypes })
  return () => send({ type: 'media', id })
}

function reportMediaTypes(): void {
  wrapMethod<MediaDevices, Promise<MediaStream>>(
    globalThis.MediaDevices?.prototype,
    'getUserMedia',
    (original, _devices, [constraints]) => {
      const end = reportRequest(constraints)
      return original().finally(end)
    },
  )
  // Taken now: a page may put one in its place that is built on the older calls.
  const getUserMedia = globalThis.MediaDevices?.prototype.getUserMedia
  for (const name of ['getUserMedia', 'webkitGetUserMedia']) {
    wrapMethod<Navigator, void>(
      Navigator.prototype,
      name,
      (original, navigator, [constraints, onStream, onError]) => {
        if (typeof onStream !== 'function' || typeof onError !== 'function') return original()
        getUserMedia.call(navigator.mediaDevices, constraints as MediaStreamConstraints).then(
          stream => onStream(stream),
          error => onError(error),
        )
      },
    )
  }
}

function correctQueries(): void {
  const states = new WeakMap<PermissionStatus, PermissionState>()
  wrapGetter<PermissionStatus, PermissionState>(
    globalThis.PermissionStatus?.prototype,
    'state',
    (original, status) => states.get(status) ?? original(),
  )
  wrapMethod<Permissions, Promise<PermissionStatus>>(
    globalThis.Permissions?.prototype,
    'query',
    async (original, _permissions, [descriptor]) => {
      const status = await original()
      const corrected: readonly CheckedPermission[] = isExcluded ? CHECKED : UNKNOWN_TO_ENGINE
      const name = corrected.find(each => each === (descriptor as { name: string }).name)
      if (name) states.set(status, ((await ask({ kind: 'check', name })) as PermissionState) ?? 'denied')
      return status
    },
  )
}

/** Stands for a notification that may not be shown: all that it does is fail. */
function failedNotification(): object {
  const failed = Object.assign(new EventTarget(), { close() {}, onerror: null as EventListener | null })
  failed.addEventListener('error', event => failed.onerror?.(event))
  setTimeout(() => failed.dispatchEvent(new Event('error')))
  return failed
}

/** The engine refuses a request for notifications without asking anybody. */
function askForNotifications(): void {
  const Native = globalThis.Notification
  if (!Native) return
  let isOwnGrant = false

  wrapMethod(Native, 'requestPermission', async (_original, _self, [callback]) => {
    if (Native.permission === 'default') isOwnGrant ||= (await ask({ kind: 'notifications' })) === true
    const { permission } = Native
    if (typeof callback === 'function') callback(permission)
    return permission
  })
  if (!isExcluded) return

  wrapGetter(Native, 'permission', original => {
    if (isForeignFrame || !isSecureContext) return 'denied'
    return isOwnGrant ? original() : 'default'
  })
  globalThis.Notification = standIn(Native, {
    construct: (...args) => (isOwnGrant ? Reflect.construct(...args) : failedNotification()),
  })
  Native.prototype.constructor = Notification
  wrapMethod(globalThis.ServiceWorkerRegistration?.prototype, 'showNotification', original =>
    isOwnGrant ? original() : Promise.reject(new TypeError('No notification permission has been granted.')),
  )
}

/** The engine asks in the name of the page for a frame that the page has opened the location to. */
function refuseLocation(): void {
  const denied = {
    code: 1,
    message: 'User denied Geolocation',
    PERMISSION_DENIED: 1,
    POSITION_UNAVAILABLE: 2,
    TIMEOUT: 3,
  }
  for (const name of ['getCurrentPosition', 'watchPosition']) {
    wrapMethod(globalThis.Geolocation?.prototype, name, (_original, _self, [, onError]) => {
      if (typeof onError === 'function') setTimeout(() => onError(denied))
      return name === 'watchPosition' ? 0 : undefined
    })
  }
}

/** While a page watches the position, a request after a withdrawal would get no answer at all. */
function reportLocationRequests(): void {
  wrapMethod<Geolocation, void>(globalThis.Geolocation?.prototype, 'getCurrentPosition', original => {
    original()
    send({ type: 'location' })
  })
}

/** Lets a page ask for permissions, and read them, as in a browser that the engine would ask by itself. */
export function mendPermissions(): void {
  reportMediaTypes()
  correctQueries()
  askForNotifications()
  if (isForeignFrame) refuseLocation()
  else reportLocationRequests()
  if (!isExcluded) return
  wrapMethod(Navigator.prototype, 'requestMIDIAccess', refuse)
  for (const name of ['read', 'readText']) wrapMethod(globalThis.Clipboard?.prototype, name, refuse)
}
