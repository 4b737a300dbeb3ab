import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { openCredentialStore } from '../main/passwords/credentialStore.ts'
import { openSecrets } from '../platform/services/secrets.ts'
import { ACCOUNT, openLockhavenServer } from '../test/passwords/lockhavenServer.ts'
import { answer, focusField, holds, KEY, newFolder, openLoginSite } from '../test/passwords/support.ts'
import { keepTrying, startBrowser, xdotool } from '../test/support/browser.ts'
import { invoke } from '../test/support/ipc.ts'
import { visit } from '../test/support/tabs.ts'
import { median, report } from './support/figures.ts'
import { watchPauses } from './support/pauses.ts'

const LOGINS = 5000
const ROUNDS = 15
const PIN = '1234'

const userDataPath = newFolder()
const pauses = watchPauses(userDataPath)
const logins = Array.from({ length: LOGINS }, (_, index) => ({
  domain: `site${index}.localhost`,
  username: `person${index}@example.com`,
  password: `password-number-${index}`,
}))
const secrets = openSecrets(userDataPath, () => Promise.reject(new Error('No keyring')))
await openCredentialStore(join(userDataPath, 'passwordStore'), secrets).add(logins)
const [site, server] = await Promise.all([openLoginSite(), openLockhavenServer()])
for (const { domain, ...login } of logins) await server.add({ type: 'login', url: domain, ...login })

const browser = await startBrowser({
  userDataPath,
  environment: {
    LOCKHAVEN_URL: server.address,
    ...pauses.environment,
  },
})

async function reportStall(what: string, unlock: () => Promise<unknown>): Promise<void> {
  await pauses.longest(browser)
  await unlock()
  report(`longest stall of the main process, ${what}`, await pauses.longest(browser), 50, ' ms')
}

const { domain, username, password } = logins.at(-1)!
const page = await visit(browser, site.at(domain, 'login'))
await page.evaluate(`pass.oninput = () => (globalThis.filled = Date.now())`)

/** Clicks on the key, answers what is asked, and gives the time to the filled form. The page hears nothing of the click. */
async function fill(answerPrompts = async () => {}): Promise<number> {
  await page.evaluate(`document.forms[0].reset()`)
  await focusField(page)
  await page.hover(KEY)
  const asked = Date.now()
  xdotool('click', 1)
  await answerPrompts()
  await holds(page, username, password)
  return (await page.evaluate<number>('filled')) - asked
}

await reportStall('a new PIN', () => fill(() => answer(browser, 'Create a PIN', PIN, PIN)))
await invoke(browser, 'passwordPin:lock')
await reportStall('the PIN', () => fill(() => answer(browser, 'Enter your PIN', PIN)))
const times: number[] = []
while (times.length < ROUNDS) times.push(await fill())
report(`click on the key to filled form with ${LOGINS} logins`, median(times), 100, ' ms')

await invoke(browser, 'settingChanged', { key: 'passwordManager', value: { name: 'Lockhaven' } })
await reportStall(`Lockhaven's sign-in with ${LOGINS} logins`, async () => {
  await fill(() => answer(browser, 'Sign in to Lockhaven', ACCOUNT.email, ACCOUNT.password.normalize('NFKC')))
  await answer(browser, 'Set a PIN', PIN, PIN)
  await invoke(browser, 'lockhaven:lock')
})
await reportStall("Lockhaven's PIN and the refresh after it", async () => {
  await fill(() => answer(browser, 'Enter your Lockhaven PIN', PIN))
  await keepTrying('the refresh', () => server.log.filter(line => line.includes('logout')).length === 2)
  await invoke(browser, 'lockhaven:lock')
})

await browser.close()
site.close()
server.close()
rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 })
