import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { neighbours } from '../neighbours.ts'
import { ipc } from '../util/ipc.ts'
import { applyStatus, onStatus, status } from './syncStatus.ts'
import { keepCurrent, relativeTime } from './times.ts'

const profileButton = document.getElementById('corv-profile-button')!

/** Sync's button in the profile card, as it was drawn last. */
let row: HTMLButtonElement | undefined

const panel = async () => (await import('./panel.ts')).panel

function rowLabel(): [icon: IconName, label: string] {
  const { state, reason, passphraseMode, lastSync } = status
  switch (state) {
    case 'unavailable':
      return ['carbon:cloud-offline', 'Sync is not available']
    case 'needs-passphrase':
      if (passphraseMode === 'create') return ['carbon:password', 'Finish turning on sync...']
      if (reason === 'key-changed') return ['carbon:password', 'Passphrase changed - enter it again']
      return ['carbon:password', 'Enter sync passphrase']
    case 'confirm-account':
      return ['carbon:user-avatar', 'Confirm the sync account...']
    case 'idle': {
      const when = lastSync ? `synced ${relativeTime(lastSync)}` : 'not synced yet'
      return ['carbon:checkmark-outline', `Sync is on - ${when}`]
    }
    case 'syncing':
      return ['carbon:renew corv-spin', 'Syncing...']
    case 'paused':
      return ['carbon:pause-outline', 'Sync is paused']
    case 'error':
      return ['carbon:warning-alt', 'Sync error - open sync']
    case 'signed-out':
      if (reason === 'expired') return ['carbon:warning-alt', 'Sync sign-in expired - sign in again']
      return ['carbon:renew', 'Turn on sync...']
  }
}

function fillRow(): void {
  if (!row) return
  const { state, email } = status
  const [picture, label] = rowLabel()
  row.dataset.state = state
  row.title = email && state !== 'signed-out' ? `Sync: ${email}` : 'Sync'
  row.replaceChildren(icon(picture), make('span', 'sync-row-label', label))
}

function profileMenuRow(closeCard: () => void): HTMLElement {
  row = make('button', 'profile-action')
  Object.assign(row, { type: 'button', id: 'corv-profile-sync' })
  row.dataset.key = 'sync'
  row.addEventListener('click', async () => {
    closeCard()
    ;(await panel()).open()
  })
  fillRow()
  keepCurrent(row, fillRow)
  return make('section', 'profile-section', row)
}

function needsAttention(): boolean {
  const { state, reason } = status
  return (
    state === 'error' ||
    (state === 'needs-passphrase' && reason === 'key-changed') ||
    (state === 'signed-out' && reason === 'expired')
  )
}

function markProfileButton(): void {
  if ((profileButton.dataset.syncAlert === '1') === needsAttention()) return
  if (needsAttention()) profileButton.dataset.syncAlert = '1'
  else delete profileButton.dataset.syncAlert
  neighbours.profileMenu?.paintButton()
}

async function announceBotSetup(): Promise<void> {
  if (status.state === 'unavailable' || document.getElementById('sync-panel')) return
  const { showSetupNotice } = await import('./setupNotice.ts')
  showSetupNotice(async () => (await panel()).reviewBotSetup())
}

neighbours.syncPanel = { profileMenuRow }

/** What people see of sync: a row in the profile card, a dot on its button, and the panel, which comes when it is asked for. */
export const syncPanel = {
  initialize(): void {
    onStatus(fillRow)
    onStatus(markProfileButton)
    ipc.on('sync:status', applyStatus)
    ipc.on('sync:pagebotPending', announceBotSetup)
    markProfileButton()
  },
}
