import { fill, l } from '../../localization/index.ts'
import type { Json } from '../../messages/define.ts'
import type { EditCommand } from '../../messages/tabs/pages.ts'
import { edit } from '../elements/editing.ts'
import type { MenuItem } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { type Command, commandBus } from '../util/commandBus.ts'
import { ipc, startRecord } from '../util/ipc.ts'
import { readableKeys } from '../util/readableKeys.ts'
import { settings } from '../util/settings/settings.ts'
import { platformType } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { focusMode } from '../windows/focusMode.ts'
import { keybindings, type NamedAction } from '../windows/keybindings.ts'
import { developmentKeys, isForDevelopment } from './developmentKeys.ts'
import { menuRenderer } from './menuRenderer.ts'

const { args } = startRecord

/** An item that does what an action's keys do. */
const item = (label: string, click: MenuItem['click'], action?: NamedAction): MenuItem => ({
  label,
  click,
  shortcut: action && keybindings.label(action),
})

/** An item of a feature with a module of its own. */
const feature = (
  label: string,
  command: Command,
  action?: NamedAction,
  args?: Record<string, Json>,
): MenuItem => item(label, () => commandBus.send(command, args), action)

function submenu(label: string, sections: MenuItem[][]): MenuItem {
  const groups = sections.filter(section => section.length > 0)
  const submenu = groups.flatMap((group, index) =>
    index > 0 ? [{ type: 'separator' } as const, ...group] : group,
  )
  return { label, submenu }
}

/** Edits the interface's field that has the keyboard, and without one the page. */
function editItem(label: string, command: EditCommand, keys: string): MenuItem {
  const click = () => {
    const selected = tabs.getSelected()
    if (document.activeElement?.matches('input, textarea')) edit(command)
    else if (selected !== null) webviews.call(selected, 'edit', command)
  }
  return { label, click, shortcut: readableKeys(keys, platformType) }
}

const withName = (text: string) => fill(text, { '%n': args['app-name'] ?? '' })

const tabItems = (): MenuItem[] => [
  item(l('appMenuNewTab'), () => menuRenderer.addTab(), 'addTab'),
  item(l('appMenuNewPrivateTab'), menuRenderer.addPrivateTab, 'addPrivateTab'),
  feature(l('appMenuNewTask'), 'addTask', 'addTask'),
  item(l('appMenuNewWindow'), menuRenderer.addWindow, 'addWindow'),
]

const personalItems = (): MenuItem[] => [
  item(l('appMenuBookmarks'), menuRenderer.showBookmarks, 'showBookmarks'),
  item(l('appMenuHistory'), menuRenderer.showHistory, 'showHistory'),
  feature('Downloads', 'downloads', 'showDownloads'),
  feature('Search tabs...', 'tab-search', 'showTabSearch'),
  feature('Clear browsing data...', 'clear-browsing-data', 'clearBrowsingData'),
  feature('Site settings...', 'site-settings'),
  feature('Import from another browser...', 'browser-import'),
  feature('Install this site as an app...', 'app-install'),
  feature('Apps...', 'apps'),
  feature('Saved Passwords', 'showPasswords', 'showPasswords'),
  feature('Profiles...', 'openProfileMenu', 'openProfileMenu'),
  feature('Page Reply Bot...', 'showPageBot'),
  feature('Extensions...', 'openExtensions', 'openExtensions'),
  feature('Set up Claude Code...', 'claude-code-setup'),
  submenu('Tools', [
    [
      feature('Tools panel', 'tools-panel', 'openToolsPanel'),
      feature('Take screenshot...', 'screenshot', 'takeScreenshot'),
      feature('Send page to Claude Code', 'send-page-to-claude', undefined, { kind: 'page' }),
      feature('Claude Code inbox', 'inbox'),
      feature('Local dev servers', 'dev-servers'),
      feature('Share page by QR code', 'qr-share'),
    ],
    developerPanels(),
    [
      feature('Split view', 'split-toggle', 'toggleSplitView'),
      feature('Put other tabs to sleep', 'sleep-other-tabs'),
      feature('Task manager', 'task-manager', 'openTaskManager'),
    ],
  ]),
]

const developerPanels = (): MenuItem[] => [
  feature('Developer panel', 'dev-panel', 'toggleDevPanel'),
  feature('Audit this page', 'dev-audit'),
  feature('Responsive preview', 'responsive', 'toggleResponsive'),
]

const fileSections = (): MenuItem[][] => [
  [item(l('appMenuSavePageAs'), menuRenderer.saveCurrentPage, 'saveCurrentPage')],
  [item(l('appMenuPrint'), menuRenderer.print, 'print')],
]

const editSections = (): MenuItem[][] => [
  [editItem(l('appMenuUndo'), 'undo', 'mod+z'), editItem(l('appMenuRedo'), 'redo', 'shift+mod+z')],
  [
    editItem(l('appMenuCut'), 'cut', 'mod+x'),
    editItem(l('appMenuCopy'), 'copy', 'mod+c'),
    editItem(l('appMenuPaste'), 'paste', 'mod+v'),
    editItem(l('appMenuPasteAndMatchStyle'), 'pasteAndMatchStyle', 'shift+mod+v'),
    editItem(l('appMenuSelectAll'), 'selectAll', 'mod+a'),
  ],
  [item(l('appMenuFind'), menuRenderer.findInPage, 'findInPage')],
]

function bookmarksBarItem(): MenuItem {
  const checked = settings.get('bookmarksBar') === true
  const click = () => settings.set('bookmarksBar', !checked)
  return { label: 'Show bookmarks bar', type: 'checkbox', checked, click }
}

const viewSections = (): MenuItem[][] => [
  [
    item(l('appMenuZoomIn'), menuRenderer.zoomIn, 'zoomIn'),
    item(l('appMenuZoomOut'), menuRenderer.zoomOut, 'zoomOut'),
    item(l('appMenuActualSize'), menuRenderer.zoomReset, 'zoomReset'),
  ],
  [
    bookmarksBarItem(),
    {
      label: l('appMenuFocusMode'),
      type: 'checkbox',
      checked: focusMode.enabled(),
      click: () => ipc.send('toggleFocusMode'),
    },
    item(l('appMenuFullScreen'), menuRenderer.toggleFullScreen, 'toggleFullScreen'),
  ],
]

const developmentItem = (label: string, message: keyof typeof developmentKeys): MenuItem => ({
  label,
  click: () => ipc.send(message),
  shortcut: readableKeys(developmentKeys[message], platformType),
})

const developerSections = (): MenuItem[][] => [
  [
    item(l('appMenuInspectPage'), menuRenderer.inspectPage, 'inspectPage'),
    item('View page source', menuRenderer.viewSource, 'viewPageSource'),
    item('Hard reload', menuRenderer.hardReload, 'reloadIgnoringCache'),
    feature("Empty this site's cache and hard reload", 'empty-cache-reload'),
  ],
  developerPanels(),
  isForDevelopment
    ? [
        developmentItem(l('appMenuReloadBrowser'), 'reloadBrowser'),
        developmentItem(l('appMenuInspectBrowser'), 'inspectBrowser'),
      ]
    : [],
]

const helpSections = (): MenuItem[][] => [
  [feature('Check for Updates…', 'checkForUpdates')],
  [item(withName(l('appMenuAbout')), menuRenderer.openAbout)],
]

/** The browser's whole menu. It is made anew each time, so that keys and ticks are always those of the moment. */
export const applicationMenu = {
  getSections: (): MenuItem[][] => [
    tabItems(),
    personalItems(),
    [item(l('appMenuPreferences'), menuRenderer.openSettings, 'openSettings')],
    [
      submenu(l('appMenuFile'), fileSections()),
      submenu(l('appMenuEdit'), editSections()),
      submenu(l('appMenuView'), viewSections()),
      submenu(l('appMenuDeveloper'), developerSections()),
      submenu(l('appMenuHelp'), helpSections()),
    ],
    [item(withName(l('appMenuQuit')), () => ipc.send('quit'), 'quitZuli')],
  ],
}
