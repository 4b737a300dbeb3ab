import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import type { ConsoleError, ContextHost } from '../../platform/extensions/contexts.ts'
import type { Line } from '../../platform/extensions/line.ts'
import { idFromUrl } from '../../platform/extensions/shared/wire.ts'
import { platform } from '../../platform/index.ts'
import type { FrameStep } from '../../platform/pages/frameSteps.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { neighbours } from '../neighbours.ts'
import { getTabIDFromWebContents, listenerOf } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'
import { forgetTabValues } from './api/action.ts'
import { lookForCookieChanges } from './api/cookies.ts'
import { addTab, onDocumentLeft, selectTab, tabs } from './api/tabList.ts'
import { api, contentApi, framedApi } from './api/table.ts'
import { onTabStep } from './api/webNavigation.ts'
import { trackWindow } from './api/windowList.ts'
import { connectContentScripts, disconnectContentScripts, placeOfContent } from './contentScripts.ts'
import { CrxError, type Extension, extensions } from './extension.ts'
import { actionOf } from './manifest.ts'
import { answerSignIn, judgeRequest } from './network/requests.ts'
import { setRequestListeners } from './network/webRequest.ts'
import { changed, isNetworkingActive } from './records.ts'
import { addError, rt } from './runState.ts'
import { startServices } from './services.ts'
import {
  coverDocuments,
  hasUnsavedWindow,
  hasUnsavedWork,
  pageOpened,
  pageStarted,
  removeFromTab,
  serveInFrame,
  showInTab,
  surfaceOf,
} from './surfaces.ts'

/** Ties extensions to the browser: their calls to the API table, and our tabs and requests to them. */

const LOAD_LIMIT = 20_000

/** Nothing once the extension that the line was laid to has been unloaded. */
function ownerOf(line: Line): Extension | undefined {
  const ext = extensions.get(line.extensionId)
  return ext && (ext.lines.has(line) || placeOfContent(line)?.ext === ext) ? ext : undefined
}

function sourceOf(ext: Extension, { kind, contextUrl }: ConsoleError): string {
  if (kind === 'worker') return 'service worker'
  if (kind === 'background') return kind
  const popup = String(actionOf(ext.manifest)?.default_popup).replace(/^\//, '')
  return contextUrl.replace(/[?#].*/s, '') === ext.url + popup ? 'popup' : 'page'
}

const host: ContextHost = {
  call(line, name, args) {
    const ext = ownerOf(line)
    if (!ext) throw new CrxError('Only extensions can use this API.')
    const methods = line.kind === 'content' ? contentApi : line.kind === 'framed' ? framedApi : api
    if (!Object.hasOwn(methods, name)) throw new CrxError(`${name} is not supported in Corvella.`)
    const surface = surfaceOf(line)
    const tab = tabs.get((surface?.page ?? placeOfContent(line)?.page)?.id ?? 0)
    return methods[name]!({ ext, line, tab, win: tab?.win ?? surface?.win ?? windows.getCurrent() }, ...args)
  },

  opened(line, place) {
    const ext = extensions.get(line.extensionId)
    ext?.lines.add(line)
    line.onEnd(() => ext?.lines.delete(line))
    pageOpened(line, place)
  },

  listen(line, name, listeners) {
    const ext = ownerOf(line)
    if (!ext || line.kind === 'content') return
    ext.listening.add(name)
    if (name.startsWith('webRequest.')) setRequestListeners(ext, line, name, listeners)
    if (name === 'cookies.onChanged') lookForCookieChanges()
  },

  started(line) {
    if (line.kind === 'page') pageStarted(line)
    else if (line.kind === 'worker' || line.kind === 'background') ownerOf(line)?.emit('started')
  },

  logged(error) {
    const ext = extensions.get(error.extensionId)
    if (ext) addError(ext.id, error.message, sourceOf(ext, error), { url: error.url, line: error.line })
  },
}

function onFrameStep(page: PageView, step: FrameStep): void {
  if (page.partition !== TAB_PARTITION) return
  const tab = tabs.get(page.id)
  if (tab) onTabStep(tab, step)
  if (step.type === 'committed') {
    connectContentScripts(page, step.document)
    if (step.document.isMainFrame) showInTab(page, step.document)
    else serveInFrame(page, step.document)
  } else if (step.type === 'left') {
    disconnectContentScripts(step.document)
    removeFromTab(step.document)
  } else if (step.type === 'loaded' && step.document.isMainFrame) {
    lookForCookieChanges()
  }
}

/** A restored tab may be there before its extension. */
async function mayStandIn(frameId: string, url: string): Promise<boolean> {
  const held = extensions.get(idFromUrl(url) ?? '')?.held.catch(() => undefined)
  const isHeld = (await withinLimit(held, LOAD_LIMIT)) !== undefined
  return isHeld && tabs.has(platform.pages.withFrame(frameId)?.id ?? 0)
}

export function startRuntime(): void {
  const { pages, requests, internalPages } = platform
  startServices(host)
  onDocumentLeft(forgetTabValues)
  pages.onFrameStep(onFrameStep)
  internalPages.onStandIn(mayStandIn)
  pages.answer('hasUnsavedCover', hasUnsavedWork)
  pages.answer('coverDocuments', coverDocuments)
  requests.use('extensions', judgeRequest, ['*'])
  requests.onSignIn(answerSignIn)
  neighbours.extensions = {
    tabCreated: addTab,
    tabSelected(page, win) {
      selectTab(page, win)
      // The buttons show the selected tab's state.
      changed()
    },
    ownerOfAddress(url) {
      const ext = extensions.get(idFromUrl(url) ?? '')
      return ext && { id: ext.id, name: ext.name, isBackground: ext.background?.url === url }
    },
    hasUnsavedWindow,
    expectCrash: id => void delete rt(id).recoveredAt,
    filtersRequests: page => isNetworkingActive && page.partition === TAB_PARTITION,
  }
  windows.getAll().forEach(trackWindow)
  for (const page of pages.all()) {
    const win = listenerOf(page)
    if (win && getTabIDFromWebContents(page) !== undefined) addTab(page, win)
  }
}
