/**
 * Every message between the main process and its pages. An area adds a file to this folder and one line to each
 * of the lists it has something for.
 */
import { type AgentNotices, type AgentQuestions, agentMessages } from './agent.ts'
import { type AppNotices, appMessages } from './apps.ts'
import {
  type AppPageNotices,
  type AppWindowNotices,
  type AppWindowQuestions,
  appWindowMessages,
} from './appWindow.ts'
import { bridgeMessages } from './bridge.ts'
import { browserImportMessages } from './browserImport.ts'
import { claudeCodeMessages } from './claudeCode.ts'
import { commandMessages } from './commands.ts'
import { type DevtoolsNotices, type DevtoolsQuestions, devtoolsMessages } from './devtools.ts'
import { type DownloadNotices, downloadMessages } from './downloads.ts'
import {
  type ExtensionNotices,
  type ExtensionPageNotices,
  type ExtensionQuestions,
  extensionMessages,
} from './extensions.ts'
import { type InternalPageNotices, internalPageMessages } from './internalPages.ts'
import { newTabMessages } from './newTab.ts'
import type { PageDialogNotices, PageDialogQuestions } from './page/pageDialogs.ts'
import { pageBotMessages } from './pageBot.ts'
import {
  type PasswordNotices,
  type PasswordPageNotices,
  type PasswordQuestions,
  passwordMessages,
} from './passwords.ts'
import { pictureMessages } from './places/pictures.ts'
import { type PlacesNotices, placesMessages } from './places/places.ts'
import { type ProfileNotices, profileMessages } from './profiles.ts'
import { searchbarMessages } from './searchbar.ts'
import { type SettingsNotices, settingsMessages } from './settings.ts'
import { type PermissionNotices, permissionMessages } from './sites/permissions.ts'
import { siteDataMessages } from './sites/siteData.ts'
import { type ZoomNotices, zoomMessages } from './sites/zoom.ts'
import { type SkillNotices, type SkillPageNotices, skillMessages } from './skills.ts'
import { sleepingTabsMessages } from './sleepingTabs.ts'
import { spellingMessages } from './spelling.ts'
import { splitViewMessages } from './splitView.ts'
import { type SyncNotices, type SyncQuestions, syncMessages } from './sync.ts'
import { type TabStateNotices, type TabStateQuestions, tabStateMessages } from './tabState.ts'
import { contentMessages, type PageNotices, pageMessages } from './tabs/pages.ts'
import { type TaskManagerQuestions, taskManagerMessages } from './taskManager.ts'
import { type ToolsNotices, toolsMessages } from './tools.ts'
import { type TranslationNotices, translationMessages } from './translation.ts'
import { type UpdateNotices, updateMessages } from './updates.ts'
import { type UserscriptNotices, userscriptMessages } from './userscripts.ts'
import { type ViewerNotices, viewerMessages } from './viewers.ts'
import { type WatcherNotices, type WatcherPageNotices, watcherMessages } from './watchers.ts'
import { droppedFileMessages } from './windows/droppedFile.ts'
import { type FileChooserQuestions, fileChooserMessages } from './windows/fileChooser.ts'
import { type SessionQuestions, sessionMessages } from './windows/session.ts'
import { signInWindowMessages } from './windows/signInWindow.ts'
import { textFileMessages } from './windows/textFile.ts'
import { type WindowDialogs, type WindowNotices, windowMessages } from './windows/windows.ts'

/** To the main process, with the sender that each of them is accepted from. */
export const toMain = {
  ...windowMessages,
  ...settingsMessages,
  ...spellingMessages,
  ...pageMessages,
  ...contentMessages,
  ...internalPageMessages,
  ...placesMessages,
  ...agentMessages,
  ...bridgeMessages,
  ...claudeCodeMessages,
  ...skillMessages,
  ...watcherMessages,
  ...browserImportMessages,
  ...searchbarMessages,
  ...permissionMessages,
  ...siteDataMessages,
  ...zoomMessages,
  ...downloadMessages,
  ...devtoolsMessages,
  ...toolsMessages,
  ...viewerMessages,
  ...userscriptMessages,
  ...translationMessages,
  ...passwordMessages,
  ...taskManagerMessages,
  ...updateMessages,
  ...fileChooserMessages,
  ...droppedFileMessages,
  ...commandMessages,
  ...newTabMessages,
  ...pictureMessages,
  ...splitViewMessages,
  ...sleepingTabsMessages,
  ...tabStateMessages,
  ...sessionMessages,
  ...textFileMessages,
  ...signInWindowMessages,
  ...profileMessages,
  ...extensionMessages,
  ...pageBotMessages,
  ...appMessages,
  ...appWindowMessages,
  ...syncMessages,
}
export type ToMain = typeof toMain

/** From the main process to an interface page. */
export interface ToWindow
  extends WindowNotices,
    SettingsNotices,
    TabStateNotices,
    PageNotices,
    PageDialogNotices,
    PlacesNotices,
    AgentNotices,
    SkillNotices,
    WatcherNotices,
    ProfileNotices,
    PermissionNotices,
    ZoomNotices,
    ExtensionNotices,
    DownloadNotices,
    DevtoolsNotices,
    ToolsNotices,
    UserscriptNotices,
    PasswordNotices,
    UpdateNotices,
    AppNotices,
    AppWindowNotices,
    SyncNotices {}

/** What follows a notice's name. */
export type NoticeData<Name extends keyof ToWindow> = undefined extends ToWindow[Name]
  ? [data?: ToWindow[Name]]
  : [data: ToWindow[Name]]

/** To the content script of a page. */
export interface ToPage
  extends InternalPageNotices,
    SkillPageNotices,
    WatcherPageNotices,
    ViewerNotices,
    TranslationNotices,
    AppPageNotices,
    PasswordPageNotices,
    ExtensionPageNotices {}

/** Questions of the main process to an interface page. */
export interface WindowQuestions
  extends WindowDialogs,
    FileChooserQuestions,
    TabStateQuestions,
    AgentQuestions,
    DevtoolsQuestions,
    ExtensionQuestions,
    PasswordQuestions,
    TaskManagerQuestions,
    SessionQuestions,
    AppWindowQuestions,
    PageDialogQuestions,
    SyncQuestions {}
