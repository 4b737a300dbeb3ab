import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findChromium } from '../platform/engine/executable.ts'
import { platform, StartError, startPlatform } from '../platform/index.ts'
import { importFromBrowsers } from './browserImport/index.ts'
import { bindKeysInPages, handleMenuMessages } from './commands/menu.ts'
import { saveDownloads } from './downloads/downloads.ts'
import { handleNewTabBackground } from './newTab/newTabBackground.ts'
import { saveBookmarksBackup } from './places/bookmarksBackup.ts'
import { servePictures } from './places/favicons.ts'
import { keepHistory } from './places/history.ts'
import { serveSearches } from './searchbar/searchServices.ts'
import { followProxySetting } from './settings/proxy.ts'
import { settings } from './settings/settings.ts'
import { shareSettings } from './settings/settingsSharing.ts'
import { followThemeSetting } from './settings/theme.ts'
import { chosenUserAgent, enableGoogleUASwitcher } from './settings/userAgent.ts'
import { handleSiteData } from './sites/siteData.ts'
import { handleSleepingTabs } from './sleepingTabs/sleepingTabs.ts'
import { checkSpelling } from './spelling/index.ts'
import { handleSplitView } from './splitView/splitView.ts'
import { addressesFrom } from './startup/commandLine.ts'
import { debuggingPort, extendSearchPath } from './startup/environment.ts'
import { warnWithoutKeyring } from './startup/keyringWarning.ts'
import { chooseProfile, defaultUserDataFolder, sweepGuestFolders } from './startup/profile.ts'
import { quit } from './startup/quit.ts'
import { serveInstaller } from './startup/registration.ts'
import { type Launch, takeSingleInstanceLock } from './startup/singleInstance.ts'
import { answerPages } from './tabs/pageHooks.ts'
import { handleViewMessages } from './tabs/viewManager.ts'
import {
  appVersion,
  corvProfile,
  isDevelopmentMode,
  language,
  runProfile,
  speak,
  userDataPath,
} from './util/program.ts'
import { removeUnfinishedFiles } from './util/store.ts'
import { showOpenDialog } from './windows/dialogs.ts'
import { handleDroppedFiles } from './windows/droppedFiles.ts'
import { handleFocusModeMessages } from './windows/focusMode.ts'
import { handleTextFiles } from './windows/textFile.ts'
import { handleWindowActions } from './windows/windowActions.ts'
import { shareTabState } from './windows/windowStart.ts'
import {
  createWindow,
  onLastWindowClosed,
  openTabInWindow,
  sendIPCToWindow,
  windows,
} from './windows/windows.ts'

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
