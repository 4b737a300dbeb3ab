import { writeFileSync } from 'node:fs'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { isMainThread } from 'node:worker_threads'

/** Loaded into the program. At each SIGUSR2 it writes its longest stall since the last one, in ms. */
if (isMainThread) {
  const delays = monitorEventLoopDelay({ resolution: 1 })
  delays.enable()
  process.on('SIGUSR2', () => {
    writeFileSync(process.env.STALL_FILE, String(delays.max / 1e6))
    delays.reset()
  })
}
