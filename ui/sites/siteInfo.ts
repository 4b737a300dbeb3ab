import { withoutWww } from '../../ext/addresses.ts'
import type { Json, Outcome } from '../../messages/define.ts'
import { KEYS } from '../../messages/sites/permissions.ts'
import { originOf, type PermissionList, type SiteInfo } from '../../messages/sites/siteData.ts'
import {
  errorLine,
  focusKey,
  iconButton,
  LINK,
  muted,
  PRIMARY,
  reported,
  textButton,
} from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { webviews } from '../webviews/webviews.ts'
import { closeAll } from '../windows/houseOverlay.ts'
import { makePopover } from '../windows/popover.ts'
import { permissionRequests } from './permissionRequests.ts'
import { decisionsIn, permissionRow, resetPermissions } from './permissionRows.ts'

/** Of one opening. An answer that belongs to an earlier one is not drawn. */
interface State {
  tabId: string
  /** Absent while it is on its way. */
  info?: Outcome<SiteInfo | { origin: null }>
  footer: 'actions' | 'confirming' | 'clearing'
  /** A permission was changed, which the page may not notice by itself. */
  changed?: boolean
}

let state: State = { tabId: '', footer: 'actions' }

const popover = makePopover({
  anchor: document.getElementById('omnibox-icon') as HTMLElement,
  label: 'Site information',
  className: 'corv-si-pop small-buttons',
  align: 'start',
  draw,
  onEscape: () => (state.footer === 'confirming' ? showFooter('actions') : popover.dismiss()),
})
popover.element.id = 'corv-site-info'

function showFooter(footer: State['footer']): void {
  state.footer = footer
  popover.redraw()
  focusKey(popover.element, footer === 'confirming' ? 'confirm' : 'clear')
}

function row(className: string, name: IconName, strong: string | undefined, text: string): HTMLElement {
  const lines = make('div', 'corv-si-text', ...(strong ? [make('strong', '', strong)] : []), muted(text))
  return make('div', `corv-si-row ${className}`, icon(name), lines)
}

const connectionRow = ({ secure }: SiteInfo) =>
  secure
    ? row(
        'corv-si-conn is-secure',
        'carbon:locked',
        'Connection is secure',
        'Information you send to this site (passwords, card numbers) is encrypted on the way.',
      )
    : row(
        'corv-si-conn is-insecure',
        'carbon:warning-alt',
        'Connection is not secure',
        'This site does not use HTTPS. Do not enter passwords or payment details here.',
      )

const privateRow = () =>
  row(
    'corv-si-private',
    'carbon:view-off',
    undefined,
    "Private tab: permissions are not remembered, and this tab's cookies are deleted when it closes.",
  )

const inPrivate = (info: SiteInfo) => (info.private ? ' in this private tab' : '')

function reloadLine(tabId: string): HTMLElement {
  const reload = () => {
    popover.dismiss()
    webviews.call(tabId, 'reload')
  }
  const button = textButton('reload', 'Reload', reload, { icon: 'carbon:renew' })
  const line = make(
    'div',
    'corv-si-reload',
    make('p', '', 'Reload the page to apply the new settings.'),
    button,
  )
  line.role = 'status'
  return line
}

function permissionsSection(info: SiteInfo): HTMLElement {
  const shown = state
  const { origin, host, defaults } = info
  const perms = info.perms ?? {}
  const onStored = (list?: PermissionList) => {
    if (!list) return
    info.perms = decisionsIn(list, origin)
    shown.changed = true
    popover.redraw()
  }
  const asked = permissionRequests.keysOfTab(shown.tabId)
  const rows = KEYS.filter(key => perms[key] || asked.includes(key)).map(key =>
    permissionRow(key, { name: 'corv-si-perm', origin, perms, defaults, onStored }),
  )
  const section = make('section', 'corv-si-section', make('h3', '', 'Permissions'), ...rows)
  if (rows.length === 0) section.append(muted('This site has not asked for any permissions.'))
  if (Object.keys(perms).length > 0) {
    const reset = () => resetPermissions(origin, host).then(onStored)
    section.append(textButton('reset', 'Reset permissions', reset, { icon: 'carbon:reset', className: LINK }))
  }
  if (shown.changed) section.append(reloadLine(shown.tabId))
  return section
}

const openSettings = (options: Record<string, Json>) => () => commandBus.send('site-settings', options)

function cookiesRow(info: SiteInfo): HTMLElement {
  const { site, cookies } = info
  const count = `${plural(cookies, 'cookie')} in use`
  const element = row('corv-si-cookies', 'carbon:cookie', count, `Set by ${site}${inPrivate(info)}`)
  if (info.private) return element
  const manage = textButton('manage', 'Manage', openSettings({ tab: 'cookies', search: site }), {
    className: LINK,
  })
  manage.ariaLabel = `Manage cookies of ${site}`
  element.append(manage)
  return element
}

async function clearSite(): Promise<void> {
  const shown = state
  showFooter('clearing')
  const cleared = await reported(ipc.invoke('site:clearForTab', shown.tabId), 'Could not clear the data.')
  if (cleared.ok)
    toast(`Cleared ${plural(cleared.cookies, 'cookie')} and the stored data of ${cleared.site}.`)
  if (state !== shown || !popover.isOpen()) return
  if (cleared.ok) await siteInfo.open(shown.tabId)
  else showFooter('actions')
}

function footer(info: SiteInfo): HTMLElement {
  if (state.footer === 'actions') {
    const toSettings = openSettings({ tab: 'permissions', origin: info.origin })
    const settings = textButton('settings', 'Site settings', toSettings, { icon: 'carbon:settings-adjust' })
    const ask = () => showFooter('confirming')
    const clear = textButton('clear', 'Clear data for this site', ask, { icon: 'carbon:trash-can' })
    return make('div', 'corv-si-foot', ...(info.private ? [] : [settings]), clear)
  }
  const question = `Delete the cookies and stored data of ${info.site}${inPrivate(info)}? You may be signed out.`
  const buttons = [
    textButton('cancel', 'Cancel', () => showFooter('actions')),
    textButton('confirm', 'Clear data', clearSite, { className: PRIMARY }),
  ]
  for (const button of buttons) button.disabled = state.footer === 'clearing'
  return make('div', 'corv-si-foot is-confirm', make('p', 'corv-si-confirm', question), ...buttons)
}

function head(title: string): HTMLElement {
  popover.element.ariaLabel = title
  const close = iconButton('close', 'carbon:close', 'Close site information', popover.dismiss, 'Close (Esc)')
  return make('div', 'corv-si-head', make('h2', 'corv-si-title', title), close)
}

function draw(): Node[] {
  const { info } = state
  if (!info) return [make('p', 'corv-sd-loading', 'Loading site information...')]
  if (!info.ok) return [head('This page'), errorLine(info.error || 'Could not read this page.')]
  if (info.origin === null) return [head('This page'), muted('This page has no site settings.')]
  return [
    head(withoutWww(info.host)),
    connectionRow(info),
    info.private ? privateRow() : permissionsSection(info),
    cookiesRow(info),
    footer(info),
  ]
}

/** What the site of a tab may use and has stored, under the address pill's icon. */
export const siteInfo = {
  async open(tabId: string | null): Promise<void> {
    if (tabId === null || !tabs.get(tabId)) return
    const shown: State = { tabId, footer: 'actions' }
    state = shown
    if (popover.isOpen()) popover.redraw()
    else closeAll()
    popover.open()
    shown.info = await ipc.invoke('site:info', tabId).catch(refusal)
    if (state !== shown || !popover.isOpen()) return
    popover.redraw()
    focusKey(popover.element, 'close')
  },

  toggle: (): unknown => (popover.isOpen() ? popover.dismiss() : siteInfo.open(tabs.getSelected())),
}

tasks.on('tab-selected', () => popover.close())
// Its buttons act on the site that the tab shows when they are pressed, which must be the one that they name.
webviews.bindEvent('did-navigate', (tabId, url) => {
  const { info } = state
  if (tabId === state.tabId && info?.ok && info.origin !== originOf(url)) popover.close()
})
