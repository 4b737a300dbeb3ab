import type { ExtensionMenuItem } from '../../messages/extensions.ts'
import type { MenuItem } from '../elements/menu.ts'
import type { PageClick } from '../page/pageMenuSection.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { data } from './extensionData.ts'
import { safeIconUrl } from './parts.ts'

const toMenuItem = ({ key, type, submenu, icon, ...rest }: ExtensionMenuItem): MenuItem => ({
  ...rest,
  type: type === 'submenu' ? 'normal' : type,
  image: safeIconUrl(icon) ?? undefined,
  ...(submenu
    ? { submenu: submenu.map(toMenuItem) }
    : { click: () => ipc.send('extensions:menuClicked', key) }),
})

export async function extensionItems({ tab, ...facts }: PageClick): Promise<MenuItem[]> {
  if (data.extensions.length === 0) return []
  const items = await ipc.invoke('extensions:menuItems', { tabId: tab.id, facts }).catch(swallow)
  return items?.map(toMenuItem) ?? []
}
