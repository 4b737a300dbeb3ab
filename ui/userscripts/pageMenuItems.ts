import { l } from '../../localization/index.ts'
import type { MenuItem } from '../elements/menu.ts'
import type { PageClick } from '../page/pageMenuSection.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { userscripts } from './userscripts.ts'

/** The scripts for this page that ask to be in its menu. */
export function userscriptItems({ tab }: PageClick): MenuItem[] {
  if (urlParser.isInternalURL(tab.url)) return []
  const items = userscripts
    .getMatchingScripts(tab.url)
    .filter(({ options }) => options['run-at']?.includes('context-menu'))
    .map(({ name, file }) => ({
      label: name,
      click: () => ipc.send('runUserscript', { tabId: tab.id, file, mustMatch: true }),
    }))
  return items.length > 0 ? [{ label: l('runUserscript'), enabled: false }, ...items] : []
}
