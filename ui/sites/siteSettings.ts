import { hostOf, withoutWww } from '../../ext/addresses.ts'
import type { Json } from '../../messages/define.ts'
import { focusKey, textButton } from '../elements/dialogParts.ts'
import type { IconName } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { cookiesPanel } from './cookiesPanel.ts'
import { permissionsPanel } from './permissionsPanel.ts'

type Tab = 'permissions' | 'cookies'

const TABS: [name: Tab, label: string, icon: IconName][] = [
  ['permissions', 'Permissions', 'carbon:security'],
  ['cookies', 'Cookies and site data', 'carbon:cookie'],
]
const PANEL_ID = 'corv-sd-panel'

const ov = makeOverlay({
  id: 'corv-site-settings',
  title: 'Site settings',
  icon: 'carbon:settings-adjust',
  sub: 'What sites may use, and the cookies and data they keep in your normal tabs.',
  wide: true,
  className: 'is-tall corv-sd-card',
})

/** What is typed into each tab's search box lasts for one opening. */
const searches = { permissions: { text: '' }, cookies: { text: '' } }

function tabBar(selected: Tab): HTMLElement {
  const buttons = TABS.map(([name, label, icon]) => {
    const isSelected = name === selected
    const className = `corv-sd-tab${isSelected ? ' is-active' : ''}`
    const button = textButton(name, label, () => isSelected || switchTab(name), { icon, className })
    Object.assign(button, { id: `corv-sd-tab-${name}`, role: 'tab', ariaSelected: String(isSelected) })
    button.tabIndex = isSelected ? 0 : -1
    button.setAttribute('aria-controls', PANEL_ID)
    return button
  })
  const bar = make('div', 'corv-sd-tabs', ...buttons)
  bar.role = 'tablist'
  bar.addEventListener('keydown', event => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return
    event.preventDefault()
    switchTab(selected === 'cookies' ? 'permissions' : 'cookies')
  })
  return bar
}

function showCookiesOf(origin: string): void {
  searches.cookies.text = withoutWww(hostOf(origin))
  switchTab('cookies')
}

/** A panel that has left the dialog may go on drawing its late answers: nobody sees it. */
function render(tab: Tab, origin?: string): void {
  const panel = make('div', 'corv-sd-panel')
  Object.assign(panel, { id: PANEL_ID, role: 'tabpanel', tabIndex: -1 })
  panel.setAttribute('aria-labelledby', `corv-sd-tab-${tab}`)
  ov.confirming = undefined
  ov.body.replaceChildren(tabBar(tab), panel)
  if (tab === 'cookies') cookiesPanel(panel, searches.cookies, ov)
  else permissionsPanel(panel, searches.permissions, { origin, showCookiesOf })
}

function switchTab(tab: Tab): void {
  if (ov.busy) return
  render(tab)
  focusKey(ov.body, tab)
}

/** The dialog with every site's permissions, cookies and stored data. */
export const siteSettings = {
  open({ tab, origin, search }: Readonly<Record<string, Json>>): void {
    ov.show()
    searches.permissions.text = ''
    searches.cookies.text = typeof search === 'string' ? search : ''
    render(tab === 'cookies' ? 'cookies' : 'permissions', typeof origin === 'string' ? origin : undefined)
    ov.focusFirst()
  },
}
