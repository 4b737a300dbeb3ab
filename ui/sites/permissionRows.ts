import type { Decisions, Defaults, PermissionKey, Setting } from '../../messages/sites/permissions.ts'
import type { PermissionList } from '../../messages/sites/siteData.ts'
import { reported } from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { ipc } from '../util/ipc.ts'

export const PERMS: Record<PermissionKey, { label: string; icon: IconName }> = {
  notifications: { label: 'Notifications', icon: 'carbon:notification' },
  camera: { label: 'Camera', icon: 'carbon:video' },
  microphone: { label: 'Microphone', icon: 'carbon:microphone' },
  geolocation: { label: 'Location', icon: 'carbon:location' },
  clipboard: { label: 'Clipboard (read)', icon: 'carbon:copy' },
  midi: { label: 'MIDI devices', icon: 'carbon:music' },
  pointerLock: { label: 'Mouse lock', icon: 'carbon:cursor-1' },
  popups: { label: 'Pop-ups', icon: 'carbon:popup' },
}

const DEFAULT_TEXT = { ask: 'Ask (default)', block: 'Block (default)', allow: 'Allow (default)' }

export const decisionsIn = ({ sites }: PermissionList, origin: string): Decisions =>
  sites.find(site => site.origin === origin)?.perms ?? {}

interface RowOptions {
  /** The row's class, and the start of its label's id. */
  name: string
  origin: string
  perms: Decisions
  defaults: Defaults
  onStored(list: PermissionList, setting: Setting | 'default'): void
}

/** One permission of a site, with the choice that stores a decision. */
export function permissionRow(key: PermissionKey, options: RowOptions): HTMLElement {
  const { name, origin, perms, defaults, onStored } = options
  const label = make('span', '', PERMS[key].label)
  label.id = `${name}-${key}`

  const select = make('select', 'field corv-sd-select')
  select.add(new Option(DEFAULT_TEXT[defaults[key]], 'default'))
  select.add(new Option('Allow', 'allow'))
  select.add(new Option('Block', 'block'))
  const stored = perms[key]?.setting ?? 'default'
  select.value = stored
  select.dataset.key = key
  select.setAttribute('aria-labelledby', label.id)
  select.addEventListener('change', async () => {
    const setting = select.value as typeof stored
    const request = ipc.invoke('site:setPermission', { origin, key, setting })
    const list = await reported(request, 'Could not change the permission.')
    if (list.ok) onStored(list, setting)
    else select.value = stored
  })
  return make('div', name, icon(PERMS[key].icon), label, select)
}

/** Gives the decisions of all sites afterwards; nothing when it has failed. */
export async function resetPermissions(origin: string, host: string): Promise<PermissionList | undefined> {
  const list = await reported(ipc.invoke('site:resetPermissions', origin), 'Could not reset.')
  if (!list.ok) return undefined
  toast(`Permissions reset for ${host}. It will ask again.`)
  return list
}
