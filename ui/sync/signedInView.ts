import type { Collection } from '../../messages/sync.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { type Block, section } from './block.ts'
import { botSetup } from './botSetup.ts'
import { changePassphrase } from './changePassphrase.ts'
import { deleteBlock } from './deleteBlock.ts'
import { deviceList } from './devices.ts'
import { type View, viewElement } from './frame.ts'
import { offers } from './offers.ts'
import { hint } from './parts.ts'
import { remoteTabs } from './remoteTabs.ts'
import { signOutBlock } from './signOut.ts'
import { stateBlock } from './stateBlock.ts'
import { status } from './syncStatus.ts'
import { keepCurrent } from './times.ts'
import { typeSwitches } from './typeSwitches.ts'

const DELETES =
  'Deletes everything stored on the sync server for all your devices and signs every device out. Data on this PC stays.'

/** The lists of the view that was drawn last, which others change. */
let lists: Partial<Record<Collection, Block>> = {}

function lastRun(): string {
  const { pushed, pulled, skipped, tooLarge } = status.counts
  if (!status.lastSync) return 'No run yet'
  return [
    `Sent ${pushed}`,
    `received ${pulled}`,
    ...(skipped > 0 ? [`skipped ${skipped}`] : []),
    ...(tooLarge > 0 ? [`${tooLarge} too large to sync`] : []),
  ].join(', ')
}

function facts(): Block {
  const [server, device, run] = [make('dd', 'is-code'), make('dd'), make('dd')]
  const rows = [
    ['Sync server', server],
    ['This device', device],
    ['Last run', run],
  ] as const
  return {
    element: section(
      'sync-sec-advanced',
      'Advanced',
      'carbon:settings',
      make('dl', 'sync-facts', ...rows.flatMap(([name, value]) => [make('dt', '', name), value])),
      hint('The server can be changed only while signed out.'),
    ),
    update() {
      server.textContent = `${status.serverUrl}${status.serverUrlIsDefault ? ' (default)' : ''}`
      device.textContent = status.deviceName || 'This PC'
      run.textContent = lastRun()
    },
  }
}

function deleteData(): Block {
  const { element, update } = deleteBlock(
    'Delete synced data',
    'Your synced data was deleted from the server. Data on this PC stays.',
  )
  const about = make('p', '', DELETES)
  return {
    element: section('sync-sec-delete', 'Delete synced data on server', 'carbon:trash-can', about, element),
    update,
  }
}

/** All that the user can see and do while sync is on. `reopen` opens the panel once more. */
export function signedInView(reopen: () => void): View {
  const state = stateBlock(load)
  lists = { tabs: remoteTabs(), extensions: offers(reopen), pagebot: botSetup() }
  const blocks: Block[] = [
    state,
    typeSwitches(reload),
    lists.pagebot!,
    lists.tabs!,
    lists.extensions!,
    deviceList(),
    changePassphrase(),
    facts(),
    deleteData(),
    signOutBlock(),
  ]

  function load(): void {
    for (const block of blocks) block.load?.()
  }
  function update(): void {
    for (const block of blocks) block.update?.()
  }

  load()
  const element = viewElement('on', ...blocks.map(block => block.element))
  keepCurrent(element, update)
  return { element, update, say: state.say }
}

function reload(type: Collection): void {
  const list = lists[type]
  if (list?.element.isConnected) list.load?.()
}

/** Takes the user to the setup that waits, which is below the window's edge where that is low. */
export async function reviewBotSetup(): Promise<void> {
  await lists.pagebot?.load?.()
  const box = lists.pagebot?.element.querySelector<HTMLElement>('.sync-box')
  box?.focus()
  box?.parentElement?.scrollIntoView()
}

ipc.on('sync:remoteTabsChanged', () => reload('tabs'))
ipc.on('sync:offersChanged', () => reload('extensions'))
ipc.on('extensions:changed', () => reload('extensions'))
