import assert from 'node:assert/strict'
import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { type Browser, startBrowser } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'
import { keepTrying, nextEvent } from '../support/wait.ts'
import { answer, dialogSays, HAS_TAB, newFolder } from './support.ts'

const home = newFolder()
const userDataPath = newFolder()
const busSettings = join(home, 'bus.conf')

/** A bus that starts nothing by itself: a locked keyring finds nobody to ask for its password. */
const BUS = `<busconfig><type>session</type><listen>unix:tmpdir=${home}</listen>
  <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy></busconfig>`

async function stop(child: ChildProcess): Promise<void> {
  const ended = once(child, 'exit')
  if (child.kill()) await ended
}

/** One run of the browser on a desktop with the real keyring, locked or not. */
async function onDesktop(
  keyring: 'unlocked' | 'locked',
  use: (browser: Browser) => Promise<void>,
): Promise<void> {
  writeFileSync(busSettings, BUS)
  const bus = spawn('dbus-daemon', [`--config-file=${busSettings}`, '--nofork', '--print-address'])
  const [address] = await nextEvent(bus.stdout, 'data')
  const environment = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  const env = { ...process.env, ...environment, HOME: home, XDG_RUNTIME_DIR: home }
  const args = ['--foreground', '--components=secrets', ...(keyring === 'unlocked' ? ['--unlock'] : [])]
  const daemon = spawn('gnome-keyring-daemon', args, { env, stdio: ['pipe', 'ignore', 'ignore'] })
  daemon.stdin.end('login password')
  try {
    const listNames = [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.DBus',
      '/',
      'org.freedesktop.DBus.ListNames',
    ]
    await keepTrying('the keyring', () =>
      execFileSync('dbus-send', listNames, { env }).includes('org.freedesktop.secrets'),
    )
    const browser = await startBrowser({ userDataPath, environment, isReady: HAS_TAB })
    await use(browser).finally(browser.close)
  } finally {
    await stop(daemon)
    await stop(bus)
  }
}

test('with the keyring locked the saved passwords stay as they are, and the next start has them all', async () => {
  const login = { domain: 'shop.example', username: 'ada', password: 'in-the-keyring' }
  const stored = () => readFileSync(join(userDataPath, 'passwordStore'), 'utf8')
  await onDesktop('unlocked', async browser => {
    await invoke(browser, 'passwordPin:create', '1234')
    await invoke(browser, 'credentialStoreSetPassword', login)
  })
  const before = stored()

  await onDesktop('locked', async browser => {
    await browser.click('#passwords-button')
    await answer(browser, 'Enter your PIN', '1234')
    await dialogSays(browser, 'The saved passwords cannot be opened.')
    await assert.rejects(
      invoke(browser, 'credentialStoreSetPassword', { ...login, username: 'bo' }),
      /cannot be opened/,
    )
  })
  assert.equal(stored(), before)

  await onDesktop('unlocked', async browser => {
    await invoke(browser, 'passwordPin:verify', '1234')
    assert.deepEqual(await invoke(browser, 'credentialStoreGetCredentials'), [login])
  })
})
