import type { ExtensionMenuItem } from '../../../messages/extensions.ts'
import type { ContextMenuFacts } from '../../../messages/tabs/pageEvents.ts'
import { asRecord } from '../../util/json.ts'
import { CrxError, type Extension, extensions, perExtension } from '../extension.ts'
import { manifestIcon } from '../icons.ts'
import { keptBy } from '../kept.ts'
import { grantActiveTab, hasPermission, isSecret, require_ } from './access.ts'
import { inNamespace, pick } from './caller.ts'
import { deliver } from './events.ts'
import { choose, isShown, type MenuEntry, type RightClick } from './menuModel.ts'
import { describeTab, type Tab, tabs } from './tabList.ts'

const STORED = [
  'type',
  'title',
  'checked',
  'contexts',
  'visible',
  'parentId',
  'documentUrlPatterns',
  'targetUrlPatterns',
  'enabled',
]
const SELECTION_LENGTH = 60

/** A worker makes its items once, when it is installed; a background page makes them at each start. */
const menuOf = perExtension(ext => ({ items: ext.hasWorker ? keptBy(ext.id).value.menuItems : [] }))

/** What the items of the menu that was shown last do. */
let clicks = new Map<number, () => Promise<void>>()
let lastKey = 0

function keep(ext: Extension, items = menuOf(ext).items): void {
  menuOf(ext).items = items
  if (!ext.hasWorker) return
  const kept = keptBy(ext.id)
  kept.value.menuItems = items
  kept.save()
}

function itemOrThrow(ext: Extension, id: unknown): MenuEntry {
  const item = menuOf(ext).items.find(each => each.id === id)
  if (!item) throw new CrxError(`Cannot find menu item with id ${id}`)
  return item
}

export const contextMenuMethods = inNamespace('contextMenus', {
  create({ ext }, properties) {
    if (!hasPermission(ext, 'menus')) require_(ext, 'contextMenus')
    const item = pick(asRecord(properties), ['id', ...STORED])
    const { items } = menuOf(ext)
    if (item.id == null) throw new CrxError('A menu item needs an id.')
    if (items.some(({ id }) => id === item.id))
      throw new CrxError(`Cannot create item with duplicate id ${item.id}`)
    if (item.parentId != null) itemOrThrow(ext, item.parentId)
    if (item.type !== 'separator' && !item.title) {
      throw new CrxError('Title is required for menu items that are not separators.')
    }
    keep(ext, [...items, item])
  },
  update({ ext }, id, properties) {
    Object.assign(itemOrThrow(ext, id), pick(asRecord(properties), STORED))
    keep(ext)
  },
  remove({ ext }, id) {
    const { items } = menuOf(ext)
    // A set that grows while it is walked.
    const removed = new Set([itemOrThrow(ext, id)])
    for (const parent of removed) for (const item of items) if (item.parentId === parent.id) removed.add(item)
    keep(
      ext,
      items.filter(item => !removed.has(item)),
    )
  },
  removeAll: ({ ext }) => keep(ext, []),
})

async function menuClicked(ext: Extension, item: MenuEntry, tab: Tab, click: RightClick): Promise<void> {
  if (!tabs.has(tab.id)) return
  const info = choose(item, menuOf(ext).items, click)
  keep(ext)
  ext.mayAskUser = true
  // The user has opened the page that they clicked in, not one that the tab has gone to since.
  if (tab.page.url === click.pageURL) grantActiveTab(ext, tab.id)
  const described = await describeTab(ext, tab)
  deliver(ext, 'contextMenus.onClicked', info, described)
  deliver(ext, 'contextMenus.__onclick', item.id, info, described)
}

async function itemsOf(ext: Extension, tab: Tab, click: RightClick): Promise<ExtensionMenuItem[]> {
  const shown = menuOf(ext).items.filter(item => isShown(item, click))
  function build(item: MenuEntry): ExtensionMenuItem {
    const { type, title, enabled, checked } = item
    const label = String(title || ext.name).replaceAll('%s', () =>
      click.selectionText.slice(0, SELECTION_LENGTH),
    )
    const built = { label, enabled: enabled !== false, key: ++lastKey }
    clicks.set(built.key, () => menuClicked(ext, item, tab, click))
    if (type === 'separator') return { ...built, type }
    if (type === 'checkbox' || type === 'radio') return { ...built, type, checked: checked === true }
    const submenu = shown.filter(({ parentId }) => parentId === item.id).map(build)
    return submenu.length > 0 ? { ...built, type: 'submenu', submenu } : { ...built, type: 'normal' }
  }
  const top = shown.filter(({ parentId }) => !shown.some(({ id }) => id === parentId)).map(build)
  if (top.length === 0) return []
  const icon = (await manifestIcon(ext, 16)) ?? undefined
  return [
    top.length === 1
      ? { ...top[0]!, icon }
      : { label: ext.name, type: 'submenu', enabled: true, submenu: top, icon, key: 0 },
  ]
}

export async function getContextMenuItems(
  tab: Tab | undefined,
  facts: ContextMenuFacts,
): Promise<ExtensionMenuItem[]> {
  // A click would tell the extension the address and the selection.
  if (!tab || isSecret(tab.page.url)) return []
  const pageURL = tab.page.url
  const isEditable = facts.editFlags.canPaste
  const click = { ...facts, pageURL, isEditable, frameURL: facts.frameURL === pageURL ? '' : facts.frameURL }
  clicks = new Map()
  return (await Promise.all([...extensions.values()].map(ext => itemsOf(ext, tab, click)))).flat()
}

export const chooseMenuItem = async (key: number): Promise<void> => clicks.get(key)?.()
