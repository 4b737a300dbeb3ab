import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SyncStatus } from '../messages/sync.ts'
import { type Browser, keepTrying, startBrowser } from '../test/support/browser.ts'
import { invoke } from '../test/support/ipc.ts'
import { MAILBOX_PASSWORD, startSyncServer } from '../test/support/syncServer.ts'
import { fillProfile } from './places/history.ts'
import { report } from './support/figures.ts'
import { watchPauses } from './support/pauses.ts'

const PLACES = 20_000
const BOOKMARK_SHARE = 0.1
const PASSPHRASE = 'four words that nobody guesses'

const folder = mkdtempSync(join(tmpdir(), 'corvella-sync-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
const server = await startSyncServer()

console.log(`Filling a profile with ${PLACES} places, of which one in ${1 / BOOKMARK_SHARE} is a bookmark …`)
const full = join(folder, 'full')
const empty = join(folder, 'empty')

async function start(userDataPath: string) {
  const pauses = watchPauses(userDataPath)
  const environment = { ...pauses.environment, CORVELLA_SYNC_URL: server.address }
  const browser = await startBrowser({ userDataPath, environment })
  const credentials = { email: 'ada@quillpost.example', password: MAILBOX_PASSWORD }
  await invoke(browser, 'sync:signIn', credentials)
  return { browser, pauses }
}

/** Until a run has ended that began after this. */
async function reportRun(
  what: string,
  aim: number,
  { browser, pauses }: { browser: Browser; pauses: ReturnType<typeof watchPauses> },
  begin: () => Promise<unknown>,
): Promise<void> {
  await pauses.longest(browser)
  const requests = server.requests.length
  const began = Date.now()
  await begin()
  const { lastSync, counts } = await keepTrying(what, async () => {
    const status = await invoke<SyncStatus>(browser, 'sync:getStatus')
    return status.state === 'idle' && Number(status.lastSync) > began ? status : undefined
  })
  report(what, lastSync! - began, aim, ' ms')
  report('  longest stall of the main process', await pauses.longest(browser), 50, ' ms')
  console.log(
    `  ${counts.pushed} sent, ${counts.pulled} taken, ${server.requests.length - requests} requests`,
  )
}

mkdirSync(full)
fillProfile(full, PLACES, BOOKMARK_SHARE)
const first = await start(full)
await reportRun('first upload', 20_000, first, () =>
  invoke(first.browser, 'sync:setupPassphrase', { passphrase: PASSPHRASE }),
)
// The first run after an upload still reads that back.
await invoke(first.browser, 'sync:syncNow')
await reportRun('quiet run', 1000, first, () => invoke(first.browser, 'sync:syncNow'))
await first.browser.close()
const second = await start(empty)
await reportRun('first download', 20_000, second, () =>
  invoke(second.browser, 'sync:unlock', { passphrase: PASSPHRASE }),
)
await second.browser.close()
server.close()
