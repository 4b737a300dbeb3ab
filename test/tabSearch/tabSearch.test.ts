import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { type Browser, startBrowser } from '../support/browser.ts'
import { profileWithTasks } from '../support/session.ts'
import { openSite, type Site } from '../support/site.ts'
import { showsTabs } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const IS_SEARCHING = `document.activeElement.id === 'corv-ts-input' && document.hasFocus()`

let site: Site
let browser: Browser

before(async () => {
  site = await openSite({})
  const tab = (name: string, more = {}) => ({ url: `${site.address}/${name}`, title: name, ...more })
  const userDataPath = profileWithTasks(
    [
      {
        name: 'Work',
        tabs: [tab('mail', { pinned: true }), tab('report'), tab('notes', { selected: true })],
      },
      { name: 'Holiday', tabs: [tab('trains', { selected: true }), tab('report-of-the-trip')] },
      { name: 'Archive', tabs: Array.from({ length: 100 }, (_, index) => tab(`old-${index}`)) },
    ],
    { startupTabOption: 1 },
  )
  browser = await startBrowser({ userDataPath, isReady: `document.querySelector('.tab-item')` })
})

after(async () => {
  await browser.close()
  removeFolder(browser.userDataPath)
  site.close()
})

/** The rows' titles, the active one in brackets. */
const showsRows = (...titles: string[]) =>
  becomes(
    () =>
      browser.evaluate(`[...document.querySelectorAll('.corv-ts-row')].map(row => {
        const title = row.querySelector('.corv-ts-row-title').textContent
        return row.id === document.activeElement.getAttribute('aria-activedescendant') ? '[' + title + ']' : title
      })`),
    titles,
  )

test('after a restart the pinned tabs load by themselves, and no others', async () => {
  await browser.findPage('/mail')
  await showsTabs(browser, 'mail', 'report', '[notes]')
  assert.equal(await browser.evaluate(`corvellaWindow.endpoint.invoke('getNavigationHistory', '0-1')`), null)
})

test('the arrows stop at the ends, and the shortcut closes the search again', async () => {
  const page = await browser.findPage('/notes')
  await page.until('document.hasFocus()')
  browser.press('ctrl+shift+f')
  await browser.until(IS_SEARCHING)
  browser.type('report')
  await showsRows('[report]', 'report-of-the-trip')
  browser.press('Next', 'Down')
  await showsRows('report', '[report-of-the-trip]')
  browser.press('ctrl+shift+f')
  await showsRows()
  await page.until('document.hasFocus()')
})

test('keys and scrolling reach the last row of a long list', async () => {
  const hasLastRow = `Boolean(document.querySelector('#corv-ts-opt-99'))`
  browser.press('ctrl+shift+f')
  await browser.until(IS_SEARCHING)
  browser.type('archive')
  await browser.until(
    `document.querySelector('.corv-ts-count').textContent === '100 of 105' && !${hasLastRow}`,
  )
  browser.press(...Array.from({ length: 13 }, () => 'Next'))
  await browser.until(`document.querySelector('.corv-ts-row.active:last-child')?.id === 'corv-ts-opt-99'`)

  browser.press('BackSpace')
  await browser.until(
    `document.querySelector('.corv-ts-row.active').id === 'corv-ts-opt-0' && !${hasLastRow}`,
  )
  await browser.evaluate(`document.querySelector('#corv-ts-list').scrollTo(0, 1e6)`)
  await browser.until(hasLastRow)
  assert.ok(
    await browser.evaluate(`(() => {
      const bottomOf = selector => document.querySelector(selector).getBoundingClientRect().bottom
      return Math.abs(bottomOf('#corv-ts-opt-99') - bottomOf('#corv-ts-list')) < 1
    })()`),
  )
  browser.press('Escape')
  await showsRows()
})

test('two words find a tab of another task, and Enter goes there', async () => {
  await browser.click('#corv-tab-search-button')
  await browser.until(IS_SEARCHING)
  browser.type('REPORT  holi')
  await showsRows('[report-of-the-trip]')
  browser.press('Return')
  await showsTabs(browser, 'trains', '[report-of-the-trip]')
  await (await browser.findPage('/report-of-the-trip')).until('document.hasFocus()')
})
