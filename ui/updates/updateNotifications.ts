import { l } from '../../localization/index.ts'
import type { Update } from '../../messages/updates.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { commandBus } from '../util/commandBus.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { tabRecord } from '../webviews/webviews.ts'

const NAME = 'updateNotifications'
/** The first tab of a new window is left in peace. */
const QUIET_START = 5000
/** From this age on, a release is mentioned on every new tab. */
const THREE_WEEKS = 21 * 86_400_000

const pill = document.getElementById('update-button')!
let stored: Update | null = null
let isAsking = false

function showButton(update: Update | null): void {
  stored = update
  pill.hidden = !update
  if (!update) return
  pill.classList.toggle('critical', update.critical)
  pill.title = `${update.critical ? 'Security update: ' : ''}Corvella ${update.version} is ready to download`
}

async function ask(name: 'updates:checkNow' | 'updates:offer'): Promise<void> {
  if (isAsking) return
  isAsking = true
  const url = await ipc.invoke(name).catch(swallow)
  isAsking = false
  if (url) browserUI.addTab(tabs.add({ url }), { enterEditMode: false })
}

function showUpdateNotification(): void {
  if (!stored || tabRecord(tabs.getSelected())?.url) return
  if (Date.now() - stored.releaseTime < THREE_WEEKS && tabs.get().length > 1) return
  const item = {
    title: l('updateNotificationTitle'),
    descriptionBlock: stored.releaseHeadline || 'View release notes',
    url: stored.releaseNotes ?? stored.downloadPage ?? undefined,
    icon: 'carbon:renew',
  } as const
  searchbarPlugins.addResult(NAME, item, { allowDuplicates: true })
}

/** Shows that a newer version is out: with a pill in the toolbar, and a notice on a new tab. */
export const updateNotifications = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: text => text === '' && performance.now() > QUIET_START,
      showResults: () => showUpdateNotification,
    })
    pill.addEventListener('click', () => ask('updates:offer'))
    commandBus.handle('checkForUpdates', () => ask('updates:checkNow'))
    ipc.on('updates:changed', showButton)
    ipc.invoke('updates:stored').then(showButton, swallow)
  },
}
