import { type Browser, keepTrying } from '../support/browser.ts'
import { installed } from './support.ts'

/** The folders of published extensions, as the test set-up has fetched them. */
const DEBIAN = 'test/node_modules/.debian'

export const UBLOCK = `${DEBIAN}/webext-ublock-origin-chromium/usr/share/chromium/extensions/ublock-origin`
export const KEEPASSXC = `${DEBIAN}/webext-keepassxc-browser/usr/share/webext/keepassxc-browser`
export const AUTOCONSENT = 'test/node_modules/@duckduckgo/autoconsent/dist/addon-mv3'

/** It starts itself anew once after its install, and listens to requests only some time after it has read its lists. */
export const whenUblockFilters = (browser: Browser): Promise<unknown> =>
  keepTrying('it listens to requests', async () => {
    const background = await browser.findInExtension(`${installed(UBLOCK).id}/background.html`)
    return background.evaluate(`µBlock.supportStats.allReadyAfter !== '?'`)
  })
