import { throttle } from '../../ext/timing.ts'
import { icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { tasks } from '../tabState/tabState.ts'
import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'
import { auditView } from './auditView.ts'
import { clampHeight, dockHandle } from './dockHandle.ts'
import { networkView } from './networkView.ts'
import { responsiveView } from './responsiveView.ts'

const DEFAULT_HEIGHT = 280

const network = networkView()
const audit = auditView()

function makeTab(name: string, label: string, view: { content: HTMLElement[]; render(): void }) {
  const button = Object.assign(make('button', 'corv-sd-tab', label), {
    id: `corv-dev-tab-${name}`,
    role: 'tab',
  })
  const panel = Object.assign(make('div', '', ...view.content), {
    id: `corv-dev-panel-${name}`,
    role: 'tabpanel',
  })
  button.setAttribute('aria-controls', panel.id)
  panel.setAttribute('aria-labelledby', button.id)
  return { name, button, panel, render: view.render }
}

const tabs = [
  makeTab('network', 'Network', network),
  makeTab('audit', 'Audit', audit),
  makeTab('responsive', 'Responsive', responsiveView()),
]
type Tab = (typeof tabs)[number]

let current = tabs[0]!
/** What the dock has added to the page's bottom margin. */
let appliedHeight = 0
let opener: Element | null = null

const dock = make('section')
const handle = dockHandle(dock, height => {
  setHeight(height)
  settings.set('devPanelHeight', appliedHeight)
})
const tabList = make('div', 'corv-sd-tabs', ...tabs.map(({ button }) => button))
Object.assign(tabList, { role: 'tablist', ariaLabel: 'Developer tools' })
Object.assign(dock, { id: 'corv-dev-dock', ariaLabel: 'Developer panel', lang: 'en', hidden: true })
dock.append(
  handle.element,
  make(
    'header',
    '',
    make('h2', '', icon('carbon:code'), 'Developer'),
    tabList,
    iconButton('carbon:close', 'Close developer panel', close),
  ),
  ...tabs.map(({ panel }) => panel),
)
document.body.append(dock)

function applyMargin(height: number): void {
  const change = height - appliedHeight
  appliedHeight = height
  if (change !== 0) webviews.adjustMargin([0, 0, change, 0])
}

function setHeight(wanted: number): void {
  applyMargin(clampHeight(wanted))
  handle.show(appliedHeight)
}

function showTab(shown: Tab): void {
  current = shown
  for (const tab of tabs) {
    tab.button.ariaSelected = String(tab === shown)
    tab.button.tabIndex = tab === shown ? 0 : -1
    tab.button.classList.toggle('is-active', tab === shown)
    tab.panel.hidden = tab !== shown
  }
  shown.render()
}

function watchTab(): void {
  if (dock.hidden) return
  network.follow(webviews.selectedId)
  current.render()
}

function open(tab: Tab): void {
  showTab(tab)
  if (!dock.hidden) return
  opener = document.activeElement
  dock.hidden = false
  const stored = settings.get('devPanelHeight')
  setHeight(typeof stored === 'number' ? stored : DEFAULT_HEIGHT)
  watchTab()
  tab.button.focus()
}

function close(): void {
  const hadFocus = dock.contains(document.activeElement) || document.activeElement === document.body
  dock.hidden = true
  applyMargin(0)
  network.follow(null)
  if (!hadFocus) return
  const isControl = opener !== document.body && !webviews.isPage(opener)
  if (isControl && opener instanceof HTMLElement && opener.checkVisibility()) opener.focus()
  else webviews.focus()
}

for (const tab of tabs) tab.button.addEventListener('click', () => showTab(tab))
tabList.addEventListener('keydown', event => {
  const at = tabs.indexOf(current)
  const forward = tabList.matches(':dir(rtl)') ? -1 : 1
  const next = { ArrowRight: at + forward, ArrowLeft: at - forward, Home: 0, End: -1 }[event.key]
  if (next === undefined) return
  event.preventDefault()
  showTab(tabs.at(next % tabs.length)!)
  current.button.focus()
})
dock.addEventListener('keydown', event => {
  if (event.key !== 'Escape' || event.defaultPrevented || dock.querySelector('select:open')) return
  event.preventDefault()
  close()
})
addEventListener(
  'resize',
  throttle(() => dock.hidden || setHeight(appliedHeight), 100),
)
tasks.on('tab-selected', () => setTimeout(watchTab))

/** The strip below the page with its requests, its audit and its devices. It follows the selected tab. */
export const devPanel = {
  /** With the name of one of its tabs it only ever opens. */
  toggle(name?: unknown): void {
    const named = tabs.find(tab => tab.name === name)
    if (named || dock.hidden) open(named ?? current)
    else close()
  },

  audit(): void {
    devPanel.toggle('audit')
    audit.run()
  },
}
