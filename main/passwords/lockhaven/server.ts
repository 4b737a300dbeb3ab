import { setImmediate as nextTurn } from 'node:timers/promises'
import { isRecord } from '../../../messages/define.ts'
import type { Login } from '../../../messages/passwords.ts'
import { swallow } from '../../../platform/debug.ts'
import type { SiteClient } from '../../../platform/pages/siteClient.ts'
import { domainOfAddress } from '../hosts.ts'
import { parseSecretJson } from '../secretJson.ts'
import { lhArgon, lhCheckKdf, lhHkdf, lhOpen, useOnce } from './cryptography.ts'

export interface LockhavenLogin extends Login {
  host: string
}

/** What signs in and opens the vault without the master password. The server only ever sees `authHash`. */
export interface Account {
  email: string
  authHash: string
  wrapKey: Buffer
}

/** Gives the code that the user has typed, nothing after a cancel. `refusal` is the server's word on the last one. */
export type AskForCode = (refusal?: string) => Promise<string | undefined>

type Api = (method: 'GET' | 'POST', path: string, body?: object) => Promise<Record<string, unknown>>

class ServerError extends Error {
  readonly status: number

  constructor(status: number, { message, errors }: Record<string, unknown>) {
    const [first] = isRecord(errors) ? Object.values(errors) : []
    const sentence = [message, Array.isArray(first) && first[0]].find(
      text => typeof text === 'string' && text,
    )
    super(sentence ?? `Lockhaven request failed (${status}).`)
    this.status = status
  }
}

const WRONG_CODE = 422
/** All pages wait while items are decrypted. */
const ITEMS_AT_ONCE = 100

function dataOf(text: string): Record<string, unknown> {
  try {
    const data: unknown = JSON.parse(text)
    return isRecord(data) ? data : {}
  } catch {
    return {}
  }
}

/** A session on the server lasts as long as the work, however that ends. */
async function inServerSession<Result>(
  request: SiteClient,
  work: (api: Api) => Promise<Result>,
): Promise<Result> {
  const page = await request('/')
  let csrf = /<meta name="csrf-token" content="([^"]+)"/.exec(page.text)?.[1] ?? ''
  if (!csrf) throw new Error('Could not reach Lockhaven.')

  const lhApi: Api = async (method, path, body) => {
    const headers = {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      'X-CSRF-TOKEN': csrf,
      'X-Requested-With': 'XMLHttpRequest',
    }
    const { status, text } = await request(path, { method, headers, body: body && JSON.stringify(body) })
    const data = dataOf(text)
    if (typeof data.csrf === 'string' && data.csrf) csrf = data.csrf
    if (status < 200 || status > 299) throw new ServerError(status, data)
    return data
  }

  try {
    return await work(lhApi)
  } finally {
    await lhApi('POST', '/api/logout', {}).catch(swallow)
  }
}

/** Nothing for an item that is damaged, or is no login for a site. */
function openItem(vaultKey: Buffer, item: { id: unknown; data: unknown }): LockhavenLogin | undefined {
  try {
    const entry = parseSecretJson(lhOpen(vaultKey, item.data, `lockhaven/item/${item.id}`).toString())
    if (!isRecord(entry) || entry.type !== 'login') return undefined
    const { url, username, password } = entry
    const host = domainOfAddress(url)
    if (!host || typeof password !== 'string' || !password) return undefined
    return { host, username: typeof username === 'string' ? username : '', password }
  } catch (error) {
    return swallow(error)
  }
}

function openVaultKey(wrapKey: Buffer, envelope: unknown): Buffer {
  try {
    return lhOpen(wrapKey, envelope, 'lockhaven/key/v1')
  } catch {
    throw new Error('Master password is incorrect.')
  }
}

async function lhLoadLogins(api: Api, wrapKey: Buffer): Promise<LockhavenLogin[]> {
  const { protected_key, items } = await api('GET', '/api/vault')
  const vaultKey = openVaultKey(wrapKey, protected_key)
  const logins: LockhavenLogin[] = []
  for (const [index, item] of (Array.isArray(items) ? items : []).entries()) {
    if (index % ITEMS_AT_ONCE === 0) await nextTurn()
    const login = openItem(vaultKey, item)
    if (login) logins.push(login)
  }
  vaultKey.fill(0)
  return logins
}

async function needsCodeAfterLogin(api: Api, { email, authHash }: Account): Promise<boolean> {
  return (await api('POST', '/api/login', { email, auth_hash: authHash })).two_factor_required === true
}

/** No code is ever sent twice: the server locks an account after a few wrong tries. */
async function passSecondStep(api: Api, askForCode: AskForCode): Promise<boolean> {
  for (let refusal: string | undefined; ; ) {
    const code = await askForCode(refusal)
    if (!code) return false
    try {
      await api('POST', '/api/login/2fa', { code })
      return true
    } catch (error) {
      if (!(error instanceof ServerError) || error.status !== WRONG_CODE) throw error
      refusal = error.message
    }
  }
}

/** Signs in and fetches the logins; nothing when the user gives no code. */
export const signIn = (
  request: SiteClient,
  { email, password }: { email: string; password: string },
  askForCode: AskForCode,
): Promise<{ account: Account; logins: LockhavenLogin[] } | undefined> =>
  inServerSession(request, async api => {
    const { salt, kdf } = await api('POST', '/api/prelogin', { email })
    const account = useOnce(await lhArgon(password, salt, lhCheckKdf(kdf)), masterKey => ({
      email,
      authHash: lhHkdf(masterKey, 'lockhaven/auth/v1').toString('base64'),
      wrapKey: lhHkdf(masterKey, 'lockhaven/wrap/v1'),
    }))
    try {
      if ((await needsCodeAfterLogin(api, account)) && !(await passSecondStep(api, askForCode)))
        return undefined
      const logins = await lhLoadLogins(api, account.wrapKey)
      return { account: { ...account, wrapKey: Buffer.from(account.wrapKey) }, logins }
    } finally {
      account.wrapKey.fill(0)
    }
  })

/** Fetches the logins again; nothing for an account that wants a code. */
export const fetchLogins = (request: SiteClient, account: Account): Promise<LockhavenLogin[] | undefined> =>
  inServerSession(request, async api =>
    (await needsCodeAfterLogin(api, account)) ? undefined : lhLoadLogins(api, account.wrapKey),
  )
