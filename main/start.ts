import { execFileSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { findChromium } from '../platform/engine/executable.ts'
import { StartError } from '../platform/engine/process.ts'
import { alertWithoutWindow } from '../platform/services/systemAlert.ts'
import { settings } from './settings/settings.ts'
import { keepCrashReports } from './startup/crashReports.ts'
import { extendSearchPath } from './startup/environment.ts'
import { GUEST_CLEANER, runGuestCleaner } from './startup/guestCleaner.ts'
import { reportStart } from './startup/launch.ts'
import { launchEngine } from './startup/launchEngine.ts'
import { chooseProfile, defaultUserDataFolder, sweepGuestFolders } from './startup/profile.ts'
import { serveInstaller } from './startup/registration.ts'
import { takeSingleInstanceLock } from './startup/singleInstance.ts'
import {
  appVersion,
  args,
  builtFile,
  isDevelopmentMode,
  runProfile,
  speak,
  userDataPath,
} from './util/program.ts'
import { removeUnfinishedFiles } from './util/store.ts'

/**
 * The first of the program's two steps: it starts Chromium, and needs only a few modules for it. All the others are
 * loaded while Chromium starts.
 */

const browser = () => import('./main.ts')

function printVersions(): void {
  const chromium = findChromium()
  const answer = chromium ? execFileSync(chromium, ['--version'], { encoding: 'utf8' }) : ''
  console.log(`Corvella: ${appVersion}`)
  console.log(`Chromium: ${/\d+(\.\d+)+/.exec(answer)?.[0] ?? 'not found'}`)
}

function openProfile(): void {
  const base =
    process.env.CORVELLA_USER_DATA ||
    defaultUserDataFolder(`Corvella${isDevelopmentMode ? '-development' : ''}`)
  try {
    runProfile(chooseProfile(args, base))
  } catch (error) {
    throw new StartError(`Corvella can't write in its folder ${base}: ${(error as Error).message}`)
  }
}

/** Gives whether this process runs the browser: another one may do what was asked for, or there is none to run. */
async function start(): Promise<boolean> {
  if (args.includes('-v') || args.includes('--version')) {
    printVersions()
    return false
  }
  if (args[0] === GUEST_CLEANER) process.exit(await runGuestCleaner(args))
  if (await serveInstaller(args, [process.execPath, fileURLToPath(builtFile('main.js'))])) return false
  if (process.platform !== 'win32') process.env.PATH = extendSearchPath(process.env.PATH)
  openProfile()
  keepCrashReports(userDataPath)
  settings.initialize(userDataPath)
  await speak(settings.get('userSelectedLanguage'))

  const launch = { args, folder: process.cwd() }
  const takeLaunch = async (later: typeof launch) => (await browser()).launches.add(later)
  // The program that has the lock may run for weeks, and would not look again.
  if (!(await takeSingleInstanceLock(userDataPath, launch, takeLaunch))) {
    sweepGuestFolders(userDataPath)
    return false
  }
  removeUnfinishedFiles(userDataPath)

  launchEngine()
  await (await browser()).openBrowser(launch)
  return true
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, async () => (await browser()).quitUnasked())
}

export const isBrowser = start().catch(async error => {
  const message = error instanceof Error ? error.message : String(error)
  console.error(error instanceof StartError ? message : error)
  // A browser that has launched this one tells it in its own window.
  await (process.connected ? reportStart(message) : alertWithoutWindow(message))
  return process.exit(1)
})
