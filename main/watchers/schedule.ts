import { windows } from '../windows/windows.ts'

const fastSeconds = /^\d+$/.exec(process.env.CORVELLA_WATCH_FAST_SECONDS ?? '')?.[0]
/** What a minute of a watcher's interval lasts. */
const MINUTE = fastSeconds ? Number(fastSeconds) * 1000 : 60_000
const FIRST_PASS = fastSeconds ? 2000 : 20_000
const PASS_INTERVAL = fastSeconds ? 2000 : 60_000

let isPassing = false

/** One check after the other, each of a watcher as it is when its turn comes. */
async function checkDueWatchers(): Promise<void> {
  const { watchers } = await import('./watcherList.ts')
  for (const { id } of watchers.all()) {
    const watcher = watchers.find(id)
    // A page lives in a window; what is due waits for the next.
    if (!watcher?.active || !windows.getCurrent()) continue
    if (watcher.lastCheck && Date.now() - watcher.lastCheck < watcher.every * MINUTE) continue
    await (await import('./check.ts')).checkWatcher(id, { manual: false })
  }
}

async function tick(): Promise<void> {
  if (isPassing) return
  isPassing = true
  try {
    await checkDueWatchers()
  } finally {
    isPassing = false
  }
}

export function startSchedule(): void {
  setTimeout(tick, FIRST_PASS).unref()
  setInterval(tick, PASS_INTERVAL).unref()
}
