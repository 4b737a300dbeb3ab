import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { isRecord } from '../../messages/define.ts'
import { swallow } from '../../platform/debug.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { builtFile, isDevelopmentMode } from '../util/program.ts'

/** A program that is still starting by then has not failed. */
const START_LIMIT = 60_000

/** These ports are this process's, as long as it runs. */
function withoutPorts(): NodeJS.ProcessEnv {
  const { CORVELLA_PLAYWRIGHT_PORT: _port, CORVELLA_PLAYWRIGHT_TABS_PORT: _tabsPort, ...env } = process.env
  return env
}

/** Starts this program once more, as a process that outlives this one. */
export function startCopy(
  args: readonly string[],
  stdio: StdioOptions = 'ignore',
  env = withoutPorts(),
  cwd?: string,
): ChildProcess {
  const program = fileURLToPath(builtFile('main.js'))
  const child = spawn(process.execPath, [program, ...args], {
    env,
    cwd,
    stdio,
    detached: true,
    windowsHide: true,
  })
  child.on('error', swallow).unref()
  return child
}

/** Starts another browser. Settles when it runs or has handed over to a running one; else fails with its reason. */
export async function launch(args: readonly string[]): Promise<void> {
  const child = startCopy(
    [
      ...(isDevelopmentMode ? ['--development-mode'] : []),
      ...args,
      ...(process.env.CORVELLA_TEST_CHILD_CDP === '1' ? ['--remote-debugging-port=0'] : []),
    ],
    ['ignore', 'ignore', 'ignore', 'ipc'],
  )
  const started = new Promise<void>((resolve, reject) => {
    child.once('message', report =>
      isRecord(report) && report.failure ? reject(new Error(`${report.failure}`)) : resolve(),
    )
    child.once('error', reject)
    child.once('close', code => (code === 0 ? resolve() : reject(new Error('It ended while it started.'))))
  })
  try {
    await withinLimit(started, START_LIMIT)
  } finally {
    if (child.connected) child.disconnect()
  }
}

/** Tells the browser that launched this one, if one did, how the start went. */
export function reportStart(failure?: string): Promise<void> {
  return new Promise(resolve => {
    if (process.connected) process.send?.({ failure }, undefined, undefined, () => resolve())
    else resolve()
  })
}
