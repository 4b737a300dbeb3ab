import { keysFor, type PermissionKey, type PermissionRecord } from '../../messages/sites/permissions.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { neighbours } from '../neighbours.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'

const ASKED: Partial<Record<PermissionKey, { icon: IconName; name: string }>> = {
  notifications: { icon: 'carbon:chat', name: 'notifications' },
  camera: { icon: 'carbon:video', name: 'camera' },
  microphone: { icon: 'carbon:microphone', name: 'microphone' },
  pointerLock: { icon: 'carbon:cursor-1', name: 'mouse lock' },
}

let requests: PermissionRecord[] = []
const listeners: ((tabId: string) => void)[] = []

/** A tab is drawn anew with each change of its title; a button replaced while it is pressed would miss the click. */
const buttons = new WeakMap<PermissionRecord, HTMLElement[]>()

const ofTab = (tabId: string) => requests.filter(request => request.tabId === tabId)

function makeButton(tabId: string, { permissionId, origin, permission, details, granted }: PermissionRecord) {
  const asked = keysFor(permission, details).flatMap(key => ASKED[key] ?? [])
  if (asked.length === 0) return []
  const button = make('button', 'tab-icon permission-request-icon', ...asked.map(each => icon(each.icon)))
  const what = `${asked.map(({ name }) => name).join(' and ')} for ${origin || 'this page'}`
  button.type = 'button'
  button.title = granted ? `Allowed: ${what}. Click to reload.` : `Allow ${what}`
  button.ariaLabel = button.title
  button.classList.toggle('active', granted === true)
  button.addEventListener('click', event => {
    event.stopPropagation()
    // The second click of a double one would end the call that the first has allowed.
    if (event.detail > 1) return
    if (granted) return webviews.call(tabId, 'reload')
    ipc.send('permissionGranted', permissionId)
    button.classList.add('active')
    webviews.focus()
  })
  return [button]
}

function update(received: PermissionRecord[]): void {
  const concerned = new Set([...requests, ...received].flatMap(({ tabId }) => tabId ?? []))
  requests = received
  for (const tabId of concerned) for (const listener of listeners) listener(tabId)
}

/** A page's question for a permission is a button on its tab; a click grants it. */
export const permissionRequests = {
  getButtons: (tabId: string): HTMLElement[] =>
    ofTab(tabId).flatMap(request => {
      const made = buttons.get(request) ?? makeButton(tabId, request)
      buttons.set(request, made)
      return made
    }),

  /** What the tab's page waits for, or was granted. */
  keysOfTab: (tabId: string): PermissionKey[] =>
    ofTab(tabId).flatMap(({ permission, details }) => keysFor(permission, details)),

  onChange: (listener: (tabId: string) => void): void => void listeners.push(listener),

  initialize(): void {
    ipc.on('updatePermissions', update)
    ipc.invoke('getPermissions').then(update, swallow)
  },
}

neighbours.permissionRequests = permissionRequests
