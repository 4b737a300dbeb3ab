import { platform } from '../../../platform/index.ts'
import { placeOfContent, readStyles } from '../contentScripts.ts'
import { keepAlarms, keepRules } from '../engineState.ts'
import { CrxError } from '../extension.ts'
import { reloadById } from '../loading.ts'
import { optionsPageOf } from '../manifest.ts'
import { accessiblePath } from '../network/resources.ts'
import { addUnverifiedError } from '../runState.ts'
import { pageMethods, showExtensionWindow } from '../surfaces.ts'
import { actionMethods } from './action.ts'
import type { Methods } from './caller.ts'
import { contextMenuMethods } from './contextMenus.ts'
import { contextMethods } from './contexts.ts'
import { cookieMethods } from './cookies.ts'
import { judgedAddress } from './frames.ts'
import { portMethods, sendFromContent, sendToTab } from './messaging.ts'
import { notificationMethods } from './notifications.ts'
import { commandMethods, permissionMethods } from './permissions.ts'
import { oldInjectionMethods, scriptingMethods } from './scripting.ts'
import { setSessionAccess, useStorage } from './storage.ts'
import { tabMethods } from './tabs.ts'
import { webNavigationMethods } from './webNavigation.ts'
import { windowMethods } from './windows.ts'

/** What an extension's worker and pages may call. */
export const api: Methods = {
  ...tabMethods,
  ...oldInjectionMethods,
  ...windowMethods,
  ...webNavigationMethods,
  ...actionMethods,
  ...contextMenuMethods,
  ...contextMethods,
  ...notificationMethods,
  ...cookieMethods,
  ...commandMethods,
  ...permissionMethods,
  ...scriptingMethods,
  ...portMethods,
  ...pageMethods,
  'tabs.sendMessage': sendToTab,
  'storage.setSessionAccess': setSessionAccess,
  'webRequest.handlerBehaviorChanged': () => platform.pages.forgetHeldFiles(),
  'runtime.reload': ({ ext }) => reloadById(ext.id),
  'runtime.openOptionsPage'({ ext }) {
    const page = optionsPageOf(ext.manifest)
    if (page === null) throw new CrxError('Could not create an options page.')
    return showExtensionWindow(ext, 'options', page, `${ext.name} options`)
  },
  'kept.whenRestored': async ({ ext }) => void (await ext.held),
  'kept.changed': ({ ext }, namespace) => (namespace === 'alarms' ? keepAlarms(ext) : keepRules(ext)),
}

/** What the engine gives a page of the extension itself, but for one that is shown inside a site. */
export const framedApi: Methods = {
  ...api,
  'runtime.sendMessage': sendFromContent,
  'storage.use': useStorage,
}

/** What a content script may call. It runs in a site's process, which may be hostile. */
export const contentApi: Methods = {
  ...portMethods,
  'runtime.sendMessage': sendFromContent,
  'storage.use': useStorage,
  'content.error': ({ ext }, message, url, line) =>
    addUnverifiedError(ext.id, message, 'content script (reported by a web page, unverified)', {
      url: String(url ?? '').slice(0, 1000),
      line: Number(line) || 0,
    }),
  'content.readStyle'({ ext, line }, url) {
    const { page, document } = placeOfContent(line)!
    const path = accessiblePath(ext, String(url), new URL(judgedAddress(page, document)).origin)
    if (path === undefined) throw new CrxError(`${url} is not open to web pages.`)
    return readStyles(ext, [path])
  },
}
