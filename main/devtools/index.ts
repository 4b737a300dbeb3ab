import { swallow } from '../../platform/debug.ts'
import { handle } from '../../platform/router.ts'
import { corvBridgeTools } from '../agent/tools/registry.ts'
import { settings } from '../settings/settings.ts'
import { canBeShown, getView, onTabClosed, onTabPage } from '../tabs/viewManager.ts'
import { failure } from '../util/answers.ts'
import { bridgeTools } from './bridgeTools.ts'
import { captureEnabled, capturePage, clearLog, followCaptureSetting, logAnswer, tabLogs } from './capture.ts'
import { subscribe } from './liveUpdates.ts'
import { askPage } from './pageScript.ts'
import { emulateAgain, endViewport, setViewport, viewportOf } from './viewports.ts'

async function audit(tabId: string) {
  const page = canBeShown(tabId) ? getView(tabId) : undefined
  return (await import('./audit.ts')).runAudit(page, tabId)
}

/** The network log of every tab, the page audit and the devices of the responsive preview. */
export function initialize(): void {
  onTabPage(capturePage)
  onTabPage(emulateAgain)
  onTabClosed(tabId => {
    tabLogs.delete(tabId)
    endViewport(tabId).catch(swallow)
  })
  followCaptureSetting()

  handle('devtools:get-log', ({ tabId, filters }) => logAnswer(tabId, filters))
  handle('devtools:clear-log', ({ tabId }) => clearLog(tabId))
  handle('devtools:subscribe', ({ tabId }, window) => subscribe(window, tabId))
  handle('devtools:set-capture', isOn => {
    if (typeof isOn !== 'boolean') throw new Error('bad value')
    settings.set('devNetworkCapture', isOn)
    return captureEnabled()
  })
  handle('devtools:audit', ({ tabId }) => audit(tabId).catch(failure))
  handle('devtools:highlight', ({ tabId, selector }) => {
    const page = getView(tabId)
    if (page) askPage(page, 'highlight', selector).catch(swallow)
  })
  handle('devtools:viewport-of', ({ tabId }) => viewportOf(tabId))
  handle('devtools:emulate', (wanted, window) =>
    ('off' in wanted ? endViewport(wanted.tabId) : setViewport(wanted.tabId, wanted, window)).then(
      () => ({ ok: true as const }),
      failure,
    ),
  )
  for (const tool of bridgeTools) corvBridgeTools.register(tool)
}
