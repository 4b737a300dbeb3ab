import { hostAndPortOf, isWebAddress, withoutWww } from '../../ext/addresses.ts'
import { debounce } from '../../ext/timing.ts'
import type { AppAnswer, PageCheck } from '../../messages/apps.ts'
import { reported } from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { connectPillButton, onShownPage } from '../navbar/pillButton.ts'
import { tabs } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { appIcon, appList } from './appList.ts'

const CHECK_DELAY = 350

type SiteCheck = Extract<PageCheck, { web: true }>

const button = document.getElementById('corv-app-btn') as HTMLButtonElement
/** What the main process said of the selected tab's page. */
let check: SiteCheck | undefined
let checkedTab: string | null = null
let lastCheck = 0

const installDialog = async () => (await import('./installDialog.ts')).installDialog
const appsDialog = async () => (await import('./appsDialog.ts')).appsDialog

const report = (request: Promise<AppAnswer>) => reported(request, 'Could not open the app.')

export const openApp = (id: string): void => void report(ipc.invoke('apps:open', id))

async function openInstall(tabId: unknown): Promise<void> {
  const wanted = typeof tabId === 'string' ? tabId : tabs.getSelected()
  if (wanted !== null) (await installDialog()).open(wanted)
}

/** What the button offers; nothing where there is nothing to offer. */
function offer(): { mode: 'open' | 'install'; glyph: IconName; label: string } | undefined {
  if (check?.installedId) {
    return { mode: 'open', glyph: 'carbon:launch', label: `Open in ${check.installedName}` }
  }
  if (!check?.manifest || check.private) return undefined
  const host = withoutWww(hostAndPortOf(check.url))
  return { mode: 'install', glyph: 'carbon:application-web', label: `Install ${host} as an app` }
}

function renderButton(): void {
  const offered = offer()
  button.hidden = !offered
  button.dataset.mode = offered?.mode ?? ''
  if (!offered) return
  button.replaceChildren(icon(offered.glyph))
  button.title = offered.label
  button.ariaLabel = offered.label
}

function act(): void {
  const selected = tabs.getSelected()
  if (!check || selected === null) return
  if (check.installedId) report(ipc.invoke('apps:openFromTab', selected))
  else openInstall(selected)
}

async function runCheck(): Promise<void> {
  const own = ++lastCheck
  const tabId = tabs.getSelected()
  const isOfWeb = tabId !== null && isWebAddress(tabs.get(tabId)?.url)
  const answer = isOfWeb ? await ipc.invoke('apps:check', tabId).catch(refusal) : undefined
  if (own !== lastCheck || tabId !== tabs.getSelected()) return
  checkedTab = tabId
  check = answer?.ok && answer.web ? answer : undefined
  renderButton()
}

export const scheduleCheck = debounce(runCheck, CHECK_DELAY)

function tile(plate: HTMLElement, label: string, title: string, run: () => void): HTMLElement {
  const element = make('button', 'ntp-tile', plate, make('span', 'ntp-tile-label', label))
  Object.assign(element, { type: 'button', title })
  element.addEventListener('click', run)
  return element
}

function makeRow(): HTMLElement {
  const row = make('section')
  row.id = 'ntp-apps'
  row.ariaLabel = 'Apps'
  row.addEventListener('click', event => event.stopPropagation())
  // A press in the page area closes the address editor, and one on a button takes the keyboard from it.
  row.addEventListener('mousedown', event => {
    event.preventDefault()
    event.stopPropagation()
  })
  document.getElementById('ntp-shortcuts')?.after(row)
  return row
}

function renderRow(row: HTMLElement): void {
  const { apps } = appList
  row.hidden = apps.length === 0
  const tiles = apps.map(({ id, name, icon: picture, scopeLabel }) =>
    tile(appIcon(picture, name, 'ntp-tile-plate'), name, `${name} - ${scopeLabel}`, () => openApp(id)),
  )
  const plate = make('span', 'ntp-tile-plate', icon('carbon:apps'))
  const manage = tile(plate, 'Manage', 'Manage apps', async () => (await appsDialog()).open())
  row.replaceChildren(make('h2', '', 'Apps'), make('div', '', ...tiles, manage))
}

/** Sites installed as apps: the address pill offers them, and the new tab page lists them. */
export const apps = {
  initialize(): void {
    connectPillButton(button, act)
    onShownPage(() => {
      // What one tab offers must not be there for the next.
      if (check && checkedTab !== tabs.getSelected()) {
        check = undefined
        renderButton()
      }
      scheduleCheck()
    })
    commandBus.handle('app-install', ({ tabId }) => void openInstall(tabId))
    commandBus.handle('apps', async () => (await appsDialog()).open())

    const row = makeRow()
    row.hidden = true
    appList.onChange(() => renderRow(row))
    ipc.on('appsChanged', () => {
      appList.refresh()
      scheduleCheck()
    })
    appList.refresh()
  },
}
