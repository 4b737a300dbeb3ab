import { createHash, randomBytes } from 'node:crypto'
import { cleanText } from '../../ext/cleanText.ts'
import { type AccountResult, finishSignIn, refusal } from './account.ts'
import type { SyncContext } from './context.ts'
import { SyncError } from './errors.ts'
import { errorText } from './errorText.ts'
import { hasServer, serverUrl } from './phase.ts'
import type { SignOn, SignOnRequest } from './signOnWindow.ts'
import { defaultDeviceName, MAX_DEVICE_NAME } from './status.ts'

const SIGNED_IN = 'Already signed in. Sign out first.'

const TOO_LATE = 'The Brimvale sign-in took too long. Try again.'
const OFF = 'Sign in with Brimvale is not available on this sync server. Use your mailbox password instead.'
const SIGN_ON_ERRORS = new Map(
  Object.entries({
    cancelled: 'Sign-in was cancelled.',
    closed: 'The Brimvale sign-in window was closed before you finished.',
    expired: TOO_LATE,
    timeout: TOO_LATE,
    domain: 'This Brimvale account cannot use Corvella Sync. Only accounts with a Quillpost mailbox can.',
    unavailable: 'Brimvale sign-in is not answering right now. Try again in a minute.',
    unreachable: 'Could not reach the sync server.',
    off: OFF,
  }),
)

/** Why nobody can sign in now. */
function obstacle(sync: SyncContext): string | undefined {
  if (!sync.runtime.canEncrypt)
    return 'Secure storage is not available on this PC, so sync cannot remember your sign-in.'
  if (sync.secret.token) return SIGNED_IN
  if (!hasServer(sync)) return 'No sync server is set. Enter the address of yours under Advanced.'
  return undefined
}

const deviceNameFor = async (sync: SyncContext, wanted: unknown): Promise<string> =>
  cleanText(wanted, MAX_DEVICE_NAME) || (sync.state.deviceName ?? (await defaultDeviceName(sync)))

/** `password` is the mailbox's. It goes to the sync server once, and nowhere else. */
export async function signIn(
  sync: SyncContext,
  { email, password, deviceName }: { email: string; password: string; deviceName?: string },
): Promise<AccountResult> {
  const reason = obstacle(sync)
  if (reason) return refusal(reason)
  const address = typeof email === 'string' ? email.trim() : ''
  if (!address) return refusal('Enter the email address of your Quillpost mailbox.')
  if (typeof password !== 'string' || !password) return refusal('Enter your mailbox password.')
  const name = await deviceNameFor(sync, deviceName)
  const client = sync.createClient()
  try {
    const answer = await client.login(address, password, name)
    return await finishSignIn(sync, client, answer, address, name)
  } catch (error) {
    return refusal(errorText(error, 'login'))
  }
}

/** The sign-in that waits for its user. */
let open: SignOn | undefined

/** Waits for minutes, so only its last step takes its turn among what changes the account. */
export async function signInBrimvale(
  sync: SyncContext,
  { deviceName }: { deviceName?: string },
  openSignOnWindow: (request: SignOnRequest) => SignOn,
): Promise<AccountResult> {
  const reason = obstacle(sync)
  if (reason) return refusal(reason)
  const showOpen = () => {
    open?.show()
    return refusal('Finish signing in in the Brimvale window.', 'in-progress')
  }
  if (open) return showOpen()

  const name = await deviceNameFor(sync, deviceName)
  const server = serverUrl(sync)
  const client = sync.createClient()
  try {
    const { brimvale_sso } = await client.info()
    if (brimvale_sso !== true) return refusal(OFF, 'off')
  } catch (error) {
    const isOff = error instanceof SyncError && error.status === 404
    return isOff ? refusal(OFF, 'off') : refusal(errorText(error))
  }
  if (open) return showOpen()

  const verifier = randomBytes(32).toString('base64url')
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  open = openSignOnWindow({ server, deviceName: name, challenge })
  const result = await open.result.finally(() => {
    open = undefined
  })
  if ('error' in result) {
    const text = SIGN_ON_ERRORS.get(result.error) ?? 'Sign in with Brimvale failed. Try again.'
    return refusal(text, result.error === 'closed' ? 'cancelled' : result.error)
  }

  return sync.exclusive(async () => {
    if (sync.secret.token) return refusal(SIGNED_IN)
    if (serverUrl(sync) !== server) return refusal('The sync server was changed during sign-in. Try again.')
    try {
      const answer = await client.handoff(result.handoff, verifier)
      return await finishSignIn(sync, client, answer, answer.account.email ?? '', name)
    } catch (error) {
      return refusal(errorText(error, 'handoff'))
    }
  })
}
