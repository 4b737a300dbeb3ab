import { after, before, beforeEach } from 'node:test'
import type { Browser } from '../support/browser.ts'
import type { Site } from '../support/site.ts'
import { closeOtherTabs, openTab, startOnPage } from '../support/tabs.ts'

export let browser: Browser
let siteAddress: string

export const address = (): string => siteAddress.replace('http://', '')
export const open = (page: string, key?: string): Promise<void> =>
  openTab(browser, `${address()}/${page}`, key)

export const shownAddress = `document.getElementById('omnibox-display').textContent`

/** Runs the tests of a file in one browser. Each starts with the site's page "one" alone. */
export function testInBrowser(openPages: () => Promise<Site>): void {
  before(async () => {
    siteAddress = (await openPages()).address
    browser = await startOnPage(`${siteAddress}/one`)
  })
  beforeEach(() => closeOtherTabs(browser))
  after(() => browser?.close())
}
