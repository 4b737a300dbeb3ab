import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { platform } from '../../platform/index.ts'
import { privateMode } from '../agent/engineChoice.ts'
import { bridgeApproval } from '../bridge/approval.ts'
import { neighbours } from '../neighbours.ts'
import { chooseTabsPort } from '../settings/devToolsPorts.ts'
import { settings } from '../settings/settings.ts'
import { rawPort } from '../startup/launchEngine.ts'
import { onTabPage } from '../tabs/viewManager.ts'
import { messageOf } from '../util/errors.ts'
import { corvProfile } from '../util/program.ts'
import { windows } from '../windows/windows.ts'
import { tabActions } from './tabActions.ts'

/** Beside the engine's own DevTools port, one on which Playwright and Puppeteer find only the web tabs. */
export async function initialize(): Promise<void> {
  // With 0 the engine picks its port itself.
  if (!corvProfile.isDefault || !rawPort) return
  const port = chooseTabsPort(
    process.env.CORVELLA_PLAYWRIGHT_TABS_PORT || settings.get('playwrightTabsPort'),
    rawPort,
  )
  try {
    const { openTabsPort } = await import('../../platform/tabsPort/server.ts')
    const tabsPort = await openTabsPort(platform, {
      port,
      partition: TAB_PARTITION,
      actions: tabActions,
      isOpen: () => !privateMode(),
      approve: () => bridgeApproval(windows.getCurrent(), 'Playwright / Puppeteer (DevTools)'),
    })
    onTabPage((_id, page) => tabsPort.addTab(page))
    settings.listen('aiPrivate', () => privateMode() && tabsPort.disconnectAll())
    neighbours.corvTabsPort = port
  } catch (error) {
    console.warn(`[cdpFilter] tabs-only port ${port} not started:`, messageOf(error))
  }
}
