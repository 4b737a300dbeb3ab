import type { RemoteTabs } from '../../messages/sync.ts'
import { errorLine } from '../elements/dialogParts.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { isForNewTab } from '../util/newTabPress.ts'
import { plural } from '../util/plural.ts'
import { webviews } from '../webviews/webviews.ts'
import { type Block, makeBox, section } from './block.ts'
import { overlay } from './frame.ts'
import { hint } from './parts.ts'
import { ask, status } from './syncStatus.ts'
import { relativeTime } from './times.ts'

const SWITCHED_OFF = 'Open tabs are not synced. Turn on "Open tabs" above to see tabs from your other PCs.'

/** Another computer could name any address, a script too. */
function webAddress(text: string): URL | undefined {
  const url = URL.parse(text)
  return url && /^https?:$/.test(url.protocol) ? url : undefined
}

function open({ href }: URL, background: boolean): void {
  if (!background) overlay.close()
  searchbar.events.emit('url-selected', { url: href, background })
  if (!background) webviews.focus()
}

function tabButton(url: URL, title: string, key: string): HTMLElement {
  const button = make('button', 'sync-tab', make('span', '', title || url.href), make('small', '', url.host))
  Object.assign(button, { type: 'button', title: url.href })
  button.dataset.key = key
  button.addEventListener('click', event => open(url, isForNewTab(event)))
  button.addEventListener('auxclick', event => {
    if (event.button !== 1) return
    event.preventDefault()
    open(url, true)
  })
  return make('li', '', button)
}

function drawDevice({ deviceId, deviceName, updated, tasks }: RemoteTabs, index: number): HTMLElement {
  const key = `tabs:${deviceId}`
  const groups = tasks.map(({ name, tabs }, taskIndex) => {
    const buttons = tabs.flatMap(({ url, title }, tabIndex) => {
      const address = webAddress(url)
      return address ? [tabButton(address, title, `${key}:${taskIndex}:${tabIndex}`)] : []
    })
    return { name: name || (tasks.length > 1 ? `Task ${taskIndex + 1}` : ''), buttons }
  })
  const total = groups.reduce((sum, { buttons }) => sum + buttons.length, 0)
  const summary = make(
    'summary',
    '',
    icon('carbon:laptop'),
    make('span', '', deviceName || 'Another device'),
    make('small', '', `${plural(total, 'tab')} - ${relativeTime(updated)}`),
    icon('carbon:chevron-down'),
  )
  summary.dataset.key = key
  const lists = groups
    .filter(({ buttons }) => buttons.length > 0)
    .flatMap(({ name, buttons }) => [
      ...(name ? [make('h4', '', name)] : []),
      make('ul', 'sync-list', ...buttons),
    ])
  const element = make('details', 'sync-device-tabs', summary, ...lists)
  element.open = index === 0
  return element
}

/** What is open on the user's other computers. */
export function remoteTabs(): Block {
  let devices: RemoteTabs[] | undefined
  let error = ''
  const box = makeBox(() => {
    if (!status.types.tabs) return [hint(SWITCHED_OFF)]
    if (error) return [errorLine(error)]
    if (!devices) return [hint('Loading...')]
    return devices.length > 0 ? devices.map(drawDevice) : [hint('No tabs from other devices yet.')]
  })
  box.redraw()
  return {
    element: section('sync-sec-remote-tabs', 'Tabs from other devices', 'carbon:application', box.element),
    async load() {
      const answer = await ask('sync:getRemoteTabs')
      devices = 'devices' in answer ? answer.devices : []
      error = answer.error ?? ''
      box.redrawBetweenPresses()
    },
  }
}
