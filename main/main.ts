import { swallow } from '../platform/debug.ts'
import * as agent from './agent/index.ts'
import * as launchMusic from './appearance/launchMusic.ts'
import * as apps from './apps/index.ts'
import * as bridge from './bridge/index.ts'
import * as browserImport from './browserImport/index.ts'
import * as claudeCode from './claudeCode/index.ts'
import * as keysInPages from './commands/keysInPages.ts'
import * as menu from './commands/menu.ts'
import * as devtools from './devtools/index.ts'
import * as downloads from './downloads/downloads.ts'
import * as fileView from './downloads/fileView.ts'
import * as extensions from './extensions/index.ts'
import * as filtering from './filtering/index.ts'
import * as filterLists from './filtering/lists.ts'
import * as movingTabs from './movingTabs/movingTabs.ts'
import { neighbours } from './neighbours.ts'
import * as newTabBackground from './newTab/newTabBackground.ts'
import * as pageHooks from './page/pageHooks.ts'
import * as pageBot from './pageBot/index.ts'
import * as passwords from './passwords/index.ts'
import * as bookmarksBackup from './places/bookmarksBackup.ts'
import * as favicons from './places/favicons.ts'
import * as history from './places/history.ts'
import * as profiles from './profiles/profiles.ts'
import * as searchServices from './searchbar/searchServices.ts'
import * as settingsInForce from './settings/index.ts'
import * as sitePermissions from './sites/permissions.ts'
import * as siteData from './sites/siteData.ts'
import * as siteZoom from './sites/siteZoom.ts'
import * as skills from './skills/index.ts'
import * as sleepingTabs from './sleepingTabs/sleepingTabs.ts'
import * as spelling from './spelling/index.ts'
import * as splitView from './splitView/splitView.ts'
import { addressesFrom } from './startup/commandLine.ts'
import * as damageWarning from './startup/damageWarning.ts'
import * as engine from './startup/engine.ts'
import { type Features, startFeatures } from './startup/features.ts'
import * as keyringWarning from './startup/keyringWarning.ts'
import { reportStart } from './startup/launch.ts'
import { engineStart } from './startup/launchEngine.ts'
import { sweepGuestFolders } from './startup/profile.ts'
import { afterLastWindow, leaveToNext } from './startup/quit.ts'
import type { Launch } from './startup/singleInstance.ts'
import * as sync from './sync/index.ts'
import * as viewManager from './tabs/viewManager.ts'
import * as tabsPort from './tabsPort/index.ts'
import * as taskManager from './taskManager/taskManager.ts'
import * as tools from './tools/index.ts'
import * as translation from './translation/translation.ts'
import * as updates from './updates/updates.ts'
import * as userscripts from './userscripts/userscripts.ts'
import { args, isRelaunched, userDataPath } from './util/program.ts'
import * as viewers from './viewers/viewers.ts'
import * as watchers from './watchers/index.ts'
import * as alwaysOnTop from './windows/alwaysOnTop.ts'
import { createWindow, onLastWindowClosed, openTabInWindow, sendIPCToWindow } from './windows/createWindow.ts'
import * as droppedFiles from './windows/droppedFiles.ts'
import * as focusModeDialogs from './windows/focusModeDialogs.ts'
import * as settingsSharing from './windows/settingsSharing.ts'
import * as signInWindow from './windows/signInWindow.ts'
import * as textFile from './windows/textFile.ts'
import * as windowActions from './windows/windowActions.ts'
import * as windowStart from './windows/windowStart.ts'
import { windows } from './windows/windows.ts'

export { quitUnasked } from './startup/quit.ts'

/**
 * Every feature of the main process in the order of its start. All of them start while Chromium does; `platform` is
 * there from `engine` on, and what it is asked for waits.
 */
const features: Features = {
  history,
  filterLists,
  engine,
  settingsInForce,
  settingsSharing,
  filtering,
  windowStart,
  windowActions,
  alwaysOnTop,
  signInWindow,
  profiles,
  launchMusic,
  focusModeDialogs,
  droppedFiles,
  textFile,
  menu,
  keysInPages,
  viewManager,
  pageHooks,
  splitView,
  sleepingTabs,
  movingTabs,
  agent,
  bridge,
  claudeCode,
  devtools,
  tools,
  skills,
  watchers,
  tabsPort,
  spelling,
  bookmarksBackup,
  favicons,
  browserImport,
  searchServices,
  newTabBackground,
  sitePermissions,
  siteData,
  siteZoom,
  passwords,
  pageBot,
  downloads,
  fileView,
  viewers,
  userscripts,
  translation,
  extensions,
  apps,
  sync,
  updates,
  taskManager,
  damageWarning,
  keyringWarning,
}

/** Launches that come while the first window is still starting wait for it. */
function launchQueue(): { add(launch: Launch): void; open(): void } {
  let waiting: Launch[] | undefined = []
  const act = async ({ args, folder }: Launch) => {
    if (await neighbours.corvApps?.openFromArgv(args)) return
    const current = windows.getCurrent() ?? createWindow()
    current.focus().catch(swallow)
    addressesFrom(args, folder).forEach(openTabInWindow)
  }
  function add(launch: Launch): void {
    if (leaveToNext(launch.args, launch.folder)) return
    if (waiting) waiting.push(launch)
    else act(launch)
  }
  return {
    add,
    open() {
      const held = waiting ?? []
      waiting = undefined
      held.forEach(add)
    },
  }
}

export const launches = launchQueue()

export async function openBrowser(launch: Launch): Promise<void> {
  sweepGuestFolders(userDataPath)
  onLastWindowClosed(afterLastWindow)
  await startFeatures(features)

  // Who restarts the program was in the browser, however that was started.
  const app = isRelaunched ? undefined : await neighbours.corvApps?.openFromArgv(args)
  const first = app ?? createWindow()
  const addresses = isRelaunched || app ? [] : addressesFrom(args, launch.folder)
  for (const url of addresses) sendIPCToWindow(first, 'addTab', { url })
  first.once('loaded', launches.open)

  await engineStart
  reportStart()
}
