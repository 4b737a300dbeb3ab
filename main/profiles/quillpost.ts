import type { Outcome } from '../../messages/define.ts'
import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { Cookie } from '../../platform/pages/partitionData.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { refuse } from '../util/answers.ts'
import { isUnsetAddress, noAddressText, serviceAddress } from '../util/serviceAddress.ts'
import { openSignInWindow } from '../windows/signInWindow.ts'
import { isAddress } from './entries.ts'
import { failure, type ProfileService } from './service.ts'

type SignInResult = Outcome<{ email: string }>

const VARIABLE = 'CORVELLA_QUILLPOST_URL'
const BUILT_IN_ADDRESS = 'https://quillpost.corvella.invalid'
const PARTITION = 'persist:quillpost'
const LOGIN_PATH = '/login'
const READ_ACCOUNT = `document.querySelector('.account-email')?.textContent.trim() ?? ''`
const MAX_ADDRESS = 254
const READ_LIMIT = 10_000

const withoutEndSlashes = (text: string) => text.replace(/\/+$/, '')

const baseAddress = withoutEndSlashes(process.env[VARIABLE] || BUILT_IN_ADDRESS)
const service = serviceAddress(baseAddress)

const isOfService = (url: string) => URL.canParse(url) && new URL(url).origin === service?.origin

let pending: { window: NativeWindow; result: Promise<SignInResult> } | undefined

/** The address that a signed-in page of the service shows. */
async function readAddress(page: PageView): Promise<string | undefined> {
  const { url } = page
  if (!isOfService(url) || withoutEndSlashes(new URL(url).pathname) === LOGIN_PATH) return undefined
  const text = await withinLimit(page.executeJavaScript(READ_ACCOUNT), READ_LIMIT).catch(swallow)
  // The answer may be that of the next page, which could be the login page.
  if (typeof text !== 'string' || page.url !== url) return undefined
  const address = text.trim().toLowerCase()
  return address.length <= MAX_ADDRESS && isAddress(address) ? address : undefined
}

/** Reads one page at a time. What happens during a reading leads to one more. */
function watchForAddress(page: PageView, onAddress: (address: string) => void): void {
  let isReading = false
  let hasNews = false

  async function read(): Promise<void> {
    hasNews = true
    if (isReading) return
    isReading = true
    while (hasNews && !page.isDestroyed) {
      hasNews = false
      const address = await readAddress(page)
      if (address && !page.isDestroyed) return onAddress(address)
    }
    isReading = false
  }

  for (const event of ['did-navigate', 'did-navigate-in-page', 'did-finish-load'] as const)
    page.on(event, read)
}

/** Shows the service's own sign-in page and records the address that follows it. All callers share one window. */
export async function signIn(profiles: ProfileService, parent?: NativeWindow): Promise<SignInResult> {
  if (pending) {
    pending.window.focus().catch(swallow)
    return pending.result
  }
  if (!service) return refuse('The Quillpost address is not valid')
  if (isUnsetAddress(service)) return refuse(noAddressText('Quillpost', VARIABLE))

  const { window, page } = openSignInWindow({
    title: 'Sign in with Quillpost',
    partition: PARTITION,
    width: 480,
    height: 720,
    parent,
    mayLoad: isOfService,
  })
  const result = new Promise<SignInResult>(resolve => {
    // Resolved with the saving, the outcome stands even if the window closes meanwhile.
    watchForAddress(page, email =>
      resolve(
        profiles.saveEmail(email).then(
          () => ({ ok: true, email }),
          error => failure('Could not save the sign-in', error),
        ),
      ),
    )
    page.on('did-fail-load', (code, description, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED) resolve(refuse(`Could not reach Quillpost (${description})`))
    })
    window.once('closed', () => resolve(refuse('Sign-in cancelled')))
  }).finally(() => {
    pending = undefined
    if (!window.isClosed) window.close()
  })
  pending = { window, result }
  page.load(baseAddress + LOGIN_PATH)
  return result
}

/** Forgets the address, and then the cookies of the service's own host. */
export async function signOut(profiles: ProfileService): Promise<Outcome> {
  try {
    await profiles.saveEmail(null)
  } catch (error) {
    return failure('Could not sign out', error)
  }
  if (!service) return { ok: true }
  const { hostname } = service
  const isOfService = ({ domain }: Cookie) => domain.replace(/^\./, '') === hostname
  await platform.pages
    .withHiddenPage(PARTITION, page => page.partitionData.removeCookies(isOfService))
    .catch(swallow)
  return { ok: true }
}
