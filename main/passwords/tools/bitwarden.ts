import { l } from '../../../localization/index.ts'
import type { Login } from '../../../messages/passwords.ts'
import { swallow } from '../../../platform/debug.ts'
import { sharedRuns } from '../../util/overlap.ts'
import { ProcessSpawner } from '../../util/processRunner.ts'
import { domainOf, domainOfAddress } from '../hosts.ts'
import { parseSecretJson } from '../secretJson.ts'
import {
  askForCredentials,
  errorOutputOf,
  findTool,
  localPathOf,
  logToolError,
  TOOL_LIMIT,
  type ToolManager,
  unlockWithMasterPassword,
} from './tool.ts'

interface Item {
  login?: {
    username: string | null
    password: string | null
    uris?: { uri: string | null }[] | null
  } | null
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macos', win32: 'windows' }
/** What the tool takes as a host. Given nothing, it would print the whole vault; a leading hyphen makes an option. */
const PLAIN_HOST = /^[a-z\d][a-z\d.-]*$/i
const KEY_IS_VOID = /vault is locked|not logged in/i

let path: string | undefined
/** One for all windows: a second unlock voids the key of the first. */
let sessionKey: string | undefined
const listings = sharedRuns<string, Item[] | undefined>()

/** Left to itself the tool asks for what is missing, and without an answer it ends as if all were well. */
const run = (args: string[], env: Record<string, string> = {}) =>
  new ProcessSpawner(path ?? 'bw', args, { BW_NOINTERACTION: 'true', ...env }, TOOL_LIMIT).execute()

async function loadItems(hostname: string, key: string): Promise<Item[] | undefined> {
  try {
    const items = parseSecretJson(await run(['list', 'items', '--url', hostname], { BW_SESSION: key }))
    if (!Array.isArray(items)) throw new Error('The answer is no list.')
    return items
  } catch (error) {
    if (KEY_IS_VOID.test(errorOutputOf(error))) {
      if (sessionKey === key) sessionKey = undefined
      return undefined
    }
    logToolError('Bitwarden', error)
    return []
  }
}

/** How often the vault is opened until it stays open. */
const ATTEMPTS = 3

async function unlockStore(password: string): Promise<void> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    const unlocking = run(['unlock', '--raw', '--passwordenv', 'BW_PASSWORD'], { BW_PASSWORD: password })
    const key = (await unlocking).trim()
    if (!key) throw new Error('The tool gave no session key.')
    const environment = { BW_SESSION: key }
    const syncing = run(['sync'], environment).catch(error => logToolError('Bitwarden', error))
    // Once in a while, mostly right after a sign-in, the tool gives a key and has locked the vault again.
    const isOpen = await run(['unlock', '--check'], environment).then(
      () => true,
      error => !KEY_IS_VOID.test(errorOutputOf(error)),
    )
    await syncing
    if (isOpen) {
      sessionKey = key
      return
    }
  }
  throw new Error('The vault does not stay unlocked.')
}

export const bitwarden: ToolManager = {
  name: 'Bitwarden',
  setupMode: 'dragdrop',
  downloadLink: `https://vault.bitwarden.com/download/?app=cli&platform=${SYSTEMS[process.platform] ?? 'linux'}`,
  localPath: localPathOf('bw'),

  async checkIfConfigured() {
    path = await findTool('bw')
    return path !== undefined
  },

  isUnlocked: () => sessionKey !== undefined,

  unlock: (window, isUnexpected) =>
    unlockWithMasterPassword(bitwarden, window, {
      unlockStore,
      isUnexpected,
      needsSignIn: ({ message }) => message.includes('not logged in'),
    }),

  async getSuggestions(hostname, auto) {
    const key = sessionKey
    if (!key) return undefined
    if (!PLAIN_HOST.test(hostname)) return []
    const items = await listings(hostname, () => loadItems(hostname, key))
    return items?.flatMap(({ login }): Login[] => {
      if (!login?.password) return []
      // The tool also matches the other hosts of a domain, which may be strangers'. Those need the user's own request.
      const isOfThisHost = login.uris?.some(({ uri }) => domainOfAddress(uri) === domainOf(hostname))
      return auto && !isOfThisHost ? [] : [{ username: login.username ?? '', password: login.password }]
    })
  },

  async signInAndSave(window) {
    // It may be signed in to another account, and fails when it is not.
    await run(['logout']).catch(swallow)
    sessionKey = undefined
    const typed = await askForCredentials(window, {
      text: l('passwordManagerBitwardenSignIn'),
      values: [
        { id: 'clientID', type: 'password', placeholder: 'Client ID' },
        { id: 'clientSecret', type: 'password', placeholder: 'Client Secret' },
      ],
    })
    await run(['login', '--apikey'], {
      BW_CLIENTID: typed('clientID').trim(),
      BW_CLIENTSECRET: typed('clientSecret').trim(),
    })
  },
}
