import { randomInt } from 'node:crypto'
import { l } from '../../../localization/index.ts'
import type { Login } from '../../../messages/passwords.ts'
import { swallow } from '../../../platform/debug.ts'
import { settings } from '../../settings/settings.ts'
import { sharedRuns } from '../../util/overlap.ts'
import { compareVersions, ProcessSpawner } from '../../util/processRunner.ts'
import { domainOf, domainOfAddress } from '../hosts.ts'
import { parseSecretJson } from '../secretJson.ts'
import {
  askForCredentials,
  findTool,
  localPathOf,
  logToolError,
  TOOL_LIMIT,
  type ToolManager,
  unlockWithMasterPassword,
} from './tool.ts'

interface ListedItem {
  id: string
  urls?: { primary?: boolean; href?: string }[]
}

interface Item {
  fields?: { label?: string; value?: string }[]
}

const OLDEST_VERSION = '2.2.0'
const PACKAGES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'op_apple_universal_v2.2.0.pkg',
  win32: 'op_windows_amd64_v2.2.0.zip',
}
const SIGN_IN_ADDRESS = 'my.1password.com'
/** The tool keeps the browser's account under this name. */
const SHORTHAND = 'zuli-autofill'
const SESSION_KEY_LIFETIME = 1_800_000
/** The tool may be waiting for somebody at a terminal. */
const PROBE_LIMIT = 1000
const SIGN_IN_LIMIT = 5000
const INTEGRATION_QUESTION = 'Would you like to turn on the 1Password app integration?'
const DEVICE_ID_ALPHABET = 'abcdefghijklmnopqrstuvwxyz1234567890'

let path: string | undefined
let session: { key: string; created: number } | undefined
const listings = sharedRuns<string, Login[]>()

/** Made once for a profile. */
function deviceID(): string {
  const stored = settings.get('1passwordDeviceID')
  if (typeof stored === 'string' && stored) return stored
  const id = Array.from({ length: 26 }, () => DEVICE_ID_ALPHABET[randomInt(DEVICE_ID_ALPHABET.length)]).join(
    '',
  )
  settings.set('1passwordDeviceID', id)
  return id
}

const run = (
  args: string[],
  options: { input?: string; limit?: number; env?: Record<string, string> } = {},
) =>
  new ProcessSpawner(
    path ?? 'op',
    args,
    { OP_DEVICE: deviceID(), ...options.env },
    options.limit ?? TOOL_LIMIT,
  ).executeInLine(options.input)

async function checkVersion(command: string): Promise<boolean> {
  const version = await new ProcessSpawner(command, ['--version'], {}, TOOL_LIMIT).executeInLine()
  return compareVersions(OLDEST_VERSION, version) >= 0
}

/** Declines the desktop app's integration if the tool asks about it. */
async function completeIntegrationPrompt(command: string): Promise<void> {
  const whoami = new ProcessSpawner(command, ['whoami'], {}, PROBE_LIMIT)
  await whoami.executeInLine().catch(async (error: Error) => {
    if (error.message.includes(INTEGRATION_QUESTION)) await whoami.executeInLine('n\n').catch(swallow)
  })
}

async function loadSuggestions(domain: string, key: string): Promise<Login[]> {
  const read = async (...args: string[]) =>
    parseSecretJson(await run(['item', ...args, `--session=${key}`, '--format=json']))
  try {
    const logins: Login[] = []
    for (const { id, urls } of (await read('list', '--categories', 'login')) as ListedItem[]) {
      if (domainOfAddress(urls?.find(({ primary }) => primary)?.href) !== domain) continue
      const { fields } = (await read('get', id)) as Item
      const [username, password] = ['username', 'password'].map(name =>
        fields?.find(({ label }) => label === name),
      )
      if (username && password?.value)
        logins.push({ username: username.value ?? '', password: password.value })
    }
    return logins
  } catch (error) {
    logToolError('1Password', error)
    return []
  }
}

async function unlockStore(password: string): Promise<void> {
  const key = await run(['signin', '--raw', '--account', SHORTHAND], {
    input: password,
    limit: SIGN_IN_LIMIT,
  })
  if (!key) throw new Error('The tool gave no session key.')
  session = { key, created: Date.now() }
}

const validKey = () =>
  session && Date.now() - session.created < SESSION_KEY_LIFETIME ? session.key : undefined

export const onePassword: ToolManager = {
  name: '1Password',
  setupMode: process.platform === 'darwin' ? 'installer' : 'dragdrop',
  downloadLink: `https://cache.agilebits.com/dist/1P/op2/pkg/v2.2.0/${PACKAGES[process.platform] ?? 'op_linux_amd64_v2.2.0.zip'}`,
  localPath: localPathOf('op'),
  unsuitable: `The tool is older than version ${OLDEST_VERSION}.`,

  async checkIfConfigured() {
    const found = await findTool('op')
    path = found
    if (!found || !(await checkVersion(found))) return false
    await completeIntegrationPrompt(found)
    return true
  },

  isUnlocked: () => validKey() !== undefined,

  unlock: (window, isUnexpected) =>
    unlockWithMasterPassword(onePassword, window, {
      unlockStore,
      isUnexpected,
      // Without an account it may wait for one to be added, until the limit ends it.
      needsSignIn: ({ message }) => /etimedout|no account/i.test(message),
    }),

  async getSuggestions(hostname) {
    const key = validKey()
    const domain = domainOf(hostname)
    return key === undefined ? undefined : listings(domain, () => loadSuggestions(domain, key))
  },

  async signInAndSave(window) {
    // It may be signed in to another account, and fails when it is not.
    await run(['signout'], { limit: SIGN_IN_LIMIT }).catch(swallow)
    session = undefined
    const typed = await askForCredentials(window, {
      text: l('passwordManagerSetupSignIn'),
      values: [
        { id: 'email', type: 'text', placeholder: l('email') },
        { id: 'password', type: 'password', placeholder: l('password') },
        { id: 'secretKey', type: 'password', placeholder: l('secretKey') },
      ],
    })
    const account = ['--address', SIGN_IN_ADDRESS, '--email', typed('email'), '--shorthand', SHORTHAND]
    const output = await run(['account', 'add', ...account, '--signin', '--raw'], {
      input: typed('password'),
      env: { OP_SECRET_KEY: typed('secretKey') },
    })
    if (!output) throw new Error('The tool did not sign in.')
  },
}
