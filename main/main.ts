import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findChromium } from '../platform/engine/executable.ts'
import { platform, StartError, startPlatform } from '../platform/index.ts'
import { saveBookmarksBackup } from './bookmarksBackup.ts'
import { importFromBrowsers } from './browserImport/index.ts'
import { showOpenDialog } from './dialogs.ts'
import { saveDownloads } from './downloads.ts'
import { handleDroppedFiles } from './droppedFiles.ts'
import { servePictures } from './favicons.ts'
import { handleFocusModeMessages } from './focusMode.ts'
import { keepHistory } from './history.ts'
import { warnWithoutKeyring } from './keyringWarning.ts'
import { bindKeysInPages, handleMenuMessages } from './menu.ts'
import { handleNewTabBackground } from './newTabBackground.ts'
import { answerPages } from './pageHooks.ts'
import {
  appVersion,
  corvProfile,
  isDevelopmentMode,
  language,
  runProfile,
  speak,
  userDataPath,
} from './program.ts'
import { followProxySetting } from './proxy.ts'
import { quit } from './quit.ts'
import { serveInstaller } from './registration.ts'
import { serveSearches } from './searchServices.ts'
import { settings } from './settings.ts'
import { shareSettings } from './settingsSharing.ts'
import { handleSiteData } from './siteData.ts'
import { handleSleepingTabs } from './sleepingTabs.ts'
import { checkSpelling } from './spelling/index.ts'
import { handleSplitView } from './splitView.ts'
import { addressesFrom } from './startup/commandLine.ts'
import { debuggingPort, extendSearchPath } from './startup/environment.ts'
import { chooseProfile, defaultUserDataFolder, sweepGuestFolders } from './startup/profile.ts'
import { type Launch, takeSingleInstanceLock } from './startup/singleInstance.ts'
import { removeUnfinishedFiles } from './store.ts'
import { handleTextFiles } from './textFile.ts'
import { followThemeSetting } from './theme.ts'
import { chosenUserAgent, enableGoogleUASwitcher } from './userAgent.ts'
import { handleViewMessages } from './viewManager.ts'
import { handleWindowActions } from './windowActions.ts'
import { shareTabState } from './windowStart.ts'
import { createWindow, onLastWindowClosed, openTabInWindow, sendIPCToWindow, windows } from './windows.ts'

const here = dirname(fileURLToPath(import.meta.url))
const args = process.argv.slice(2)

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
  sweepGuestFolders(userDataPath)
}

/** Reports of crashes stay on this computer. A fault in one feature must not take everybody's tabs with it. */
function keepCrashReports(): void {
  process.report.directory = userDataPath
  process.report.compact = true
  process.report.reportOnFatalError = true
  process.on('unhandledRejection', error => console.error(error))
  process.on('uncaughtException', error => {
    console.error(error)
    process.report.writeReport(error)
  })
}

/** Launches that come while the first window is still starting wait for it. */
function launchQueue(): { add(launch: Launch): void; open(): void } {
  let waiting: Launch[] | undefined = []
  const act = ({ args, folder }: Launch) => {
    const current = windows.getCurrent() ?? createWindow()
    current.focus().catch(() => {})
    addressesFrom(args, folder).forEach(openTabInWindow)
  }
  return {
    add: launch => (waiting ? waiting.push(launch) : act(launch)),
    open() {
      const held = waiting ?? []
      waiting = undefined
      for (const launch of held) act(launch)
    },
  }
}

async function start(): Promise<void> {
  if (args.includes('-v') || args.includes('--version')) return printVersions()
  if (await serveInstaller(args, [process.execPath, fileURLToPath(import.meta.url)])) return
  if (process.platform !== 'win32') process.env.PATH = extendSearchPath(process.env.PATH)
  openProfile()
  keepCrashReports()
  settings.initialize(userDataPath)
  speak(settings.get('userSelectedLanguage') as string | undefined)

  const launch = { args, folder: process.cwd() }
  const launches = launchQueue()
  if (!(await takeSingleInstanceLock(userDataPath, launch, launches.add))) return
  removeUnfinishedFiles(userDataPath)

  shareSettings()
  handleWindowActions()
  handleFocusModeMessages()
  handleMenuMessages()
  checkSpelling(new URL('spellingWorker.js', import.meta.url))
  handleViewMessages()
  keepHistory(new URL('placesWorker.js', import.meta.url))
  saveBookmarksBackup()
  importFromBrowsers(new URL('browserImportWorker.js', import.meta.url))
  handleSplitView()
  handleSleepingTabs()
  serveSearches()
  servePictures()
  handleDroppedFiles()
  handleNewTabBackground()
  handleTextFiles()
  handleSiteData()
  shareTabState()
  onLastWindowClosed(quit)

  const userAgent = chosenUserAgent(settings)
  await startPlatform({
    userDataPath,
    userAgent,
    appFolder: join(here, 'app'),
    chooseFiles: (parent, wanted) => showOpenDialog({ ...wanted, parent }),
    scriptFolder: here,
    contentScript: readFileSync(join(here, 'content.js'), 'utf8'),
    language,
    autoplay: Boolean(settings.get('enableAutoplay')),
    hasTitleBar: settings.get('useSeparateTitlebar') === true,
    debuggingPort: debuggingPort({
      environment: process.env.CORVELLA_PLAYWRIGHT_PORT,
      setting: settings.get('playwrightPort'),
      isDefaultProfile: corvProfile.isDefault,
      args,
    }),
  })
  platform.engine.on('lost', reason => {
    console.error(reason)
    quit()
  })
  followThemeSetting(settings, platform.theme)
  followProxySetting(settings, platform.helper)
  if (!userAgent) enableGoogleUASwitcher(platform.requests)
  bindKeysInPages()
  answerPages()
  await saveDownloads()
  settings.set('restartNow', false)

  const first = createWindow()
  for (const url of addressesFrom(args, launch.folder)) sendIPCToWindow(first, 'addTab', { url })
  first.once('loaded', launches.open)
  warnWithoutKeyring()
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

start().catch(error => {
  if (error instanceof StartError) console.error(error.message)
  else console.error(error)
  process.exit(1)
})
