import { swallow } from '../../platform/debug.ts'
import { settings } from '../settings/settings.ts'
import { corvProfile } from '../util/program.ts'
import { secrets } from '../util/secrets.ts'
import { warn } from '../windows/dialogs.ts'

/** The window is there first, and in use. */
const DELAY = 5000

/** Says once in a profile's life that no keyring guards its secrets. Each guest would hear it anew, and keeps none. */
export function initialize(): void {
  if (corvProfile.isGuest) return
  const isDone = () => process.platform !== 'linux' || settings.get('keyringWarningShown') === true
  if (isDone()) return
  setTimeout(async () => {
    if (isDone()) return
    const backend = await secrets().backend().catch(swallow)
    if (backend !== 'basic_text') return
    settings.set('keyringWarningShown', true)
    await warn({
      title: 'Corvella',
      message: 'No password keyring was found',
      detail:
        'Corvella keeps saved passwords, API keys and your Sync sign-in encrypted with your system keyring ' +
        '(GNOME Keyring or KWallet). None is running, so they are stored with weaker protection that other ' +
        'programs on this computer could read.\n\nInstall and unlock GNOME Keyring or KWallet, then restart Corvella.',
    })
  }, DELAY).unref()
}
