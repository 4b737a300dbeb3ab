// First, because a module may look up texts while it is loaded.
import './util/language.ts'
import { chooseWithTab } from '../ext/listKeys.ts'
import { bindStrings } from '../localization/bind.ts'
import { agentPanel } from './agentPanel/agentPanel.ts'
import { corvTheme } from './appearance/corvTheme.ts'
import { launchMusic } from './appearance/launchMusic.ts'
import { apps } from './apps/apps.ts'
import { bookmarkConverter } from './bookmarks/bookmarkConverter.ts'
import { bookmarkManager } from './bookmarks/bookmarkManager.ts'
import { browserImport } from './browserImport/browserImport.ts'
import { ccSetup } from './claudeCode/ccSetup.ts'
import { contextMenu } from './commands/contextMenu.ts'
import { defaultKeybindings } from './commands/defaultKeybindings.ts'
import { menuButton } from './commands/menuButton.ts'
import { menuRenderer } from './commands/menuRenderer.ts'
import { tabContextMenu } from './commands/tabContextMenu.ts'
import { downloads } from './downloads/downloads.ts'
import { extensions } from './extensions/extensions.ts'
import { barFocus } from './navbar/barFocus.ts'
import { tabActivity } from './navbar/tabActivity.ts'
import { tabAudio } from './navbar/tabAudio.ts'
import { tabBar } from './navbar/tabBar.ts'
import { tabColor } from './navbar/tabColor.ts'
import { tabEditor } from './navbar/tabEditor.ts'
import { neighbours } from './neighbours.ts'
import { newTabPage } from './newTab/newTabPage.ts'
import { shortcutTiles } from './newTab/shortcutTiles.ts'
import { findinpage } from './page/findinpage.ts'
import { pageDialogs } from './page/pageDialogs.ts'
import { pageBotSettings } from './pageBot/pageBotSettings.ts'
import { passwords } from './passwords/passwords.ts'
import { PDFViewer } from './pdfViewer/pdfViewer.ts'
import { addTabButton } from './tabs/addTabButton.ts'
import { browserUI } from './tabs/browserUI.ts'
import { pageUpdates } from './tabs/pageUpdates.ts'
import { tabDropTarget } from './tabs/tabDropTarget.ts'
import { navigationButtons } from './toolbar/navigationButtons.ts'
import { omnibox } from './toolbar/omnibox.ts'
import { dialogs } from './windows/dialogs.ts'
import { guardDragClicks } from './windows/dragClickGuard.ts'
import { pasteOnlyInFields } from './windows/middleClick.ts'
import './bookmarks/bookmarkStar.ts'
import { bookmarksBar } from './bookmarks/bookmarksBar.ts'
import { webviewMenu } from './commands/webviewMenu.ts'
import { devtools } from './devtools/devtools.ts'
import { visitRecorder } from './places/visitRecorder.ts'
import { profileMenu } from './profiles/profileMenu.ts'
import { readerView } from './readerView/readerView.ts'
import { searchbar } from './searchbar/searchbar.ts'
import { bangsPlugin } from './searchbarPlugins/bangsPlugin.ts'
import { calculatorPlugin } from './searchbarPlugins/calculatorPlugin.ts'
import { customBangs } from './searchbarPlugins/customBangs.ts'
import { developmentModeNotification } from './searchbarPlugins/developmentModeNotification.ts'
import { historyViewer } from './searchbarPlugins/historyViewer.ts'
import { instantAnswerPlugin } from './searchbarPlugins/instantAnswerPlugin.ts'
import { placeSuggestionsPlugin } from './searchbarPlugins/placeSuggestionsPlugin.ts'
import { placesPlugin } from './searchbarPlugins/placesPlugin.ts'
import { restoreTaskPlugin } from './searchbarPlugins/restoreTaskPlugin.ts'
import { searchSuggestionsPlugin } from './searchbarPlugins/searchSuggestionsPlugin.ts'
import { shortcutButtons } from './searchbarPlugins/shortcutButtons.ts'
import { permissionRequests } from './sites/permissionRequests.ts'
import { siteData } from './sites/siteData.ts'
import { siteZoom } from './sites/siteZoom.ts'
import { recording } from './skills/recording.ts'
import { sleepingTabs } from './sleepingTabs/sleepingTabs.ts'
import { splitView } from './splitView/splitView.ts'
import { syncPanel } from './sync/syncPanel.ts'
import { tabsBridge } from './sync/tabsBridge.ts'
import { tabSearch } from './tabSearch/tabSearch.ts'
import { tabState } from './tabState/tabState.ts'
import { windowSync } from './tabState/windowSync.ts'
import { browserParity } from './tabs/browserParity.ts'
import { sessionRestore } from './tabs/sessionRestore.ts'
import { taskManager } from './taskManager/taskManager.ts'
import { taskOverlay } from './taskOverlay/taskOverlay.ts'
import { tools } from './tools/tools.ts'
import { pageTranslations } from './translation/pageTranslations.ts'
import { updateNotifications } from './updates/updateNotifications.ts'
import { userscripts } from './userscripts/userscripts.ts'
import { startRecord } from './util/ipc.ts'
import { theme } from './util/theme.ts'
import { markBody } from './util/windowState.ts'
import { unreadWatchers } from './watchers/unread.ts'
import { webviews } from './webviews/webviews.ts'
import { statistics } from './windows/statistics.ts'
import { unsavedNotice } from './windows/unsavedNotice.ts'
import { windowControls } from './windows/windowControls.ts'

interface WindowModule {
  initialize(): void
}

const otherWindowsChanges = {
  switchToTask: browserUI.switchToTask,
  // The address editor would take the keyboard, and with it bring a window to the front that is behind another.
  addTask: () => browserUI.addTask({ enterEditMode: false }),
  showTaskOverlay: () => neighbours.taskOverlay?.show(),
}

/** Every module of the window in the order of its start. A feature adds its own at its place. */
const modules: [name: string, module: WindowModule][] = [
  ['tabState', { initialize: () => tabState.initialize(startRecord.args['window-id']) }],
  ['browserUI', browserUI],
  ['pageUpdates', pageUpdates],
  ['visitRecorder', { initialize: () => visitRecorder.initialize(webviews) }],
  ['tabBar', tabBar],
  ['tabDropTarget', tabDropTarget],
  ['tabAudio', tabAudio],
  ['tabEditor', tabEditor],
  ['barFocus', barFocus],
  ['windowSync', { initialize: () => windowSync.initialize(otherWindowsChanges) }],
  ['windowControls', windowControls],
  ['menuButton', menuButton],
  ['addTabButton', addTabButton],
  ['tabContextMenu', tabContextMenu],
  ['tabActivity', tabActivity],
  ['splitView', splitView],
  ['sleepingTabs', sleepingTabs],
  ['tabColor', tabColor],
  ['navigationButtons', navigationButtons],
  ['downloads', downloads],
  ['dialogs', dialogs],
  ['pageDialogs', pageDialogs],
  ['webviewMenu', webviewMenu],
  ['contextMenu', contextMenu],
  ['menuRenderer', menuRenderer],
  ['defaultKeybindings', defaultKeybindings],
  ['findinpage', findinpage],
  ['readerView', readerView],
  ['PDFViewer', PDFViewer],
  ['userscripts', userscripts],
  ['pageTranslations', pageTranslations],
  ['passwords', passwords],
  ['theme', theme],
  ['corvTheme', corvTheme],
  ['profileMenu', profileMenu],
  ['extensions', extensions],
  ['tabsBridge', tabsBridge],
  ['syncPanel', syncPanel],
  ['statistics', statistics],
  ['taskOverlay', taskOverlay],
  ['sessionRestore', sessionRestore],
  ['unsavedNotice', unsavedNotice],
  ['bookmarkConverter', bookmarkConverter],
  ['newTabPage', newTabPage],
  ['agentPanel', agentPanel],
  ['devtools', devtools],
  ['tools', tools],
  ['recording', recording],
  ['unreadWatchers', unreadWatchers],
  ['omnibox', omnibox],
  ['shortcutTiles', shortcutTiles],
  ['browserParity', browserParity],
  ['tabSearch', tabSearch],
  ['permissionRequests', permissionRequests],
  ['siteData', siteData],
  ['taskManager', taskManager],
  ['browserImport', browserImport],
  ['ccSetup', ccSetup],
  ['pageBotSettings', pageBotSettings],
  ['siteZoom', siteZoom],
  ['apps', apps],
  ['bookmarksBar', bookmarksBar],
  ['searchbar', searchbar],
  ['placesPlugin', placesPlugin],
  ['instantAnswerPlugin', instantAnswerPlugin],
  ['bangsPlugin', bangsPlugin],
  ['customBangs', customBangs],
  ['searchSuggestionsPlugin', searchSuggestionsPlugin],
  ['placeSuggestionsPlugin', placeSuggestionsPlugin],
  ['restoreTaskPlugin', restoreTaskPlugin],
  ['bookmarkManager', bookmarkManager],
  ['historyViewer', historyViewer],
  ['developmentModeNotification', developmentModeNotification],
  ['updateNotifications', updateNotifications],
  ['shortcutButtons', shortcutButtons],
  ['calculatorPlugin', calculatorPlugin],
  ['launchMusic', launchMusic],
]

/** One module that fails must not take the others with it. */
function initialize([name, module]: [string, WindowModule]): void {
  try {
    module.initialize()
  } catch (error) {
    console.error(`${name} did not start:`, error)
  }
}

bindStrings(document)
markBody()
addEventListener('load', guardDragClicks)
pasteOnlyInFields()
chooseWithTab()
modules.forEach(initialize)
sessionRestore.restore().catch(error => console.error('The tabs could not be restored:', error))
