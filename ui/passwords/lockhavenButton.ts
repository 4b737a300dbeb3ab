import type { LockhavenState } from '../../messages/passwords.ts'
import { icon } from '../elements/icon.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { chosenManager } from './choices.ts'

const button = document.getElementById('lockhaven-button')!

const requestUnlock = () => ipc.send('lockhaven:requestUnlock')

function render({ unlocked, pinSet }: LockhavenState): void {
  button.replaceChildren(icon(unlocked ? 'carbon:unlocked' : 'carbon:locked'))
  button.classList.toggle('unlocked', unlocked)
  button.title = unlocked ? 'Lockhaven: unlocked' : `Lockhaven: locked${pinSet ? ' (PIN unlocks)' : ''}`
}

function menuFor({ unlocked, pinSet, count, base }: LockhavenState): MenuItem[][] {
  const lock: MenuItem[] = unlocked
    ? [
        { label: `Unlocked — ${count} saved logins`, enabled: false },
        { label: pinSet ? 'Lock (PIN unlocks)' : 'Lock', click: () => ipc.send('lockhaven:lock') },
      ]
    : [{ label: pinSet ? 'Unlock with PIN…' : 'Unlock Lockhaven…', click: requestUnlock }]
  const openSite = () => browserUI.addTab(tabs.add({ url: `${base}/` }), { enterEditMode: false })
  const account: MenuItem[] = [{ label: 'Open Lockhaven site', click: openSite }]
  if (pinSet || unlocked) {
    const label = 'Sign out of Lockhaven (master password needed again)'
    account.push({ label, click: () => ipc.send('lockhaven:forget') })
  }
  return [lock, account]
}

/** Shows whether the vault is locked, while Lockhaven is the chosen manager. */
export const lockhavenButton = {
  initialize(): void {
    settings.listen('passwordManager', () => {
      button.hidden = chosenManager() !== 'Lockhaven'
      if (!button.hidden) ipc.invoke('lockhaven:status').then(render, swallow)
    })
    ipc.on('lockhaven:state', render)
    button.addEventListener('click', async () => {
      const state = await ipc.invoke('lockhaven:status')
      // Without an address there is nothing to choose, and the unlock says why.
      if (state.base) openMenu(menuFor(state), button)
      else requestUnlock()
    })
  },
}
