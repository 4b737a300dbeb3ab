import type { DevServer } from '../../messages/tools.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { onEnter, textField } from '../elements/textField.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { readExtraPorts } from './extraPorts.ts'
import { hostOrPage, row, statusLine } from './parts.ts'

function detailOf({ status, error, redirect, server, ms, host }: DevServer): string {
  const outcome = status ? `HTTP ${status}` : error || 'no HTTP answer'
  return [outcome, redirect && `redirects to ${redirect}`, server, `${ms} ms`, host]
    .filter(Boolean)
    .join(' · ')
}

function serverRow(server: DevServer, open: () => void): HTMLElement {
  const { port, url, status, title } = server
  const detail = detailOf(server)
  const dot = make('span', status >= 200 && status < 400 ? 'tools-dot is-fine' : 'tools-dot')
  dot.ariaHidden = 'true'
  const words = make(
    'span',
    'tools-words',
    make('span', 'tools-name', title || hostOrPage(url)),
    make('span', 'tools-name corv-sd-muted', detail),
  )
  const element = make(
    'button',
    'tools-item',
    dot,
    make('b', 'tools-port', String(port)),
    words,
    icon('carbon:launch'),
  )
  element.title = `Open ${url} in a new tab`
  element.ariaLabel = [`Open port ${port}`, title, detail].filter(Boolean).join(', ')
  element.addEventListener('click', open)
  return make('li', '', element)
}

export function serversSection(closeDialog: () => void) {
  const status = statusLine()
  const progress = make('span', 'corv-sd-muted')
  progress.ariaLive = 'polite'
  const list = make('ul', 'tools-list')
  const field = textField({ id: 'tools-extra-ports', placeholder: 'e.g. 3333, 7000' })
  const label = Object.assign(make('label', '', 'Extra ports'), { htmlFor: field.id })
  const save = smallButton('Save', saveExtraPorts)
  save.ariaLabel = 'Save extra ports'
  const disclosure = make(
    'details',
    '',
    make('summary', '', 'Find servers on this computer (localhost)'),
    row(
      smallButton('Refresh', () => loadServers(true), { icon: 'carbon:renew' }),
      progress,
    ),
    list,
    row(label, field, save),
  )

  function open({ url }: DevServer): void {
    closeDialog()
    browserUI.addTab(tabs.add({ url }), { enterEditMode: false })
  }

  async function loadServers(refresh: boolean): Promise<void> {
    progress.textContent = 'Checking localhost ports...'
    const servers = await ipc.invoke('tools:dev-servers', { refresh }).catch(swallow)
    if (!servers) {
      progress.textContent = 'The check failed.'
      return
    }
    progress.textContent = servers.length > 0 ? `${servers.length} found` : ''
    list.replaceChildren(...servers.map(server => serverRow(server, () => open(server))))
    if (servers.length === 0)
      list.append(make('li', 'tools-item corv-sd-muted', 'No dev servers found on the usual ports'))
  }

  function showExtraPorts(): void {
    field.value = [settings.get('devServerExtraPorts') ?? []].flat().join(', ')
  }

  function saveExtraPorts(): void {
    const ports = readExtraPorts(field.value)
    if (typeof ports === 'string') {
      status.say(ports, true)
      return
    }
    settings.set('devServerExtraPorts', ports)
    field.value = ports.join(', ')
    status.say(ports.length > 0 ? 'Saved. Refresh to check them.' : 'Extra ports cleared.')
  }

  disclosure.addEventListener('toggle', () => disclosure.open && loadServers(false))
  onEnter(field, saveExtraPorts)

  return {
    content: [disclosure, status.element],
    showExtraPorts,
    expand(): void {
      disclosure.open = true
    },
  }
}
