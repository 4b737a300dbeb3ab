import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { after, before, test } from 'node:test'
import { PDF_VIEWER, READER, viewerAddress } from '../../ext/viewers/addresses.ts'
import { type Browser, startBrowser, type TabPage } from '../support/browser.ts'
import { openProxiedWeb, type ProxiedWeb } from '../support/proxiedWeb.ts'
import { typeAddress, visit } from '../support/tabs.ts'
import { article } from '../viewers/articles.ts'
import { makePDF } from '../viewers/makePDF.ts'

const HOME = 'http://quiet.example/home'
const AXE = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8')

let web: ProxiedWeb
let browser: Browser
let page: TabPage

before(async () => {
  const book = await makePDF({ pages: 1 })
  web = await openProxiedWeb({
    'quiet.example/home': '<title>home</title><h1>A quiet page</h1><a href="/">A link</a>',
    'quiet.example/story': article('A story'),
    'quiet.example/book': response =>
      response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(book),
  })
  browser = await startBrowser({ settings: web.settings })
  page = await visit(browser, HOME)
  await prepare(browser)
})

after(async () => {
  await browser.close()
  web.close()
})

/** Brings in axe-core. Colours on their way from one look to the next would belong to neither. */
const prepare = ({ evaluate }: Pick<TabPage, 'evaluate'>) =>
  evaluate(`{
    const still = new CSSStyleSheet()
    still.replaceSync('*, ::before, ::after, ::backdrop { transition: none !important; animation: none !important }')
    document.adoptedStyleSheets.push(still)
    ${AXE}
  }; 0`)

const LOOKS = ['neon', 'classic'].flatMap(style => [false, true].map(isDark => ({ style, isDark })))

/**
 * Lets axe-core judge an element in each look of the window. That a tab has buttons of its own is no fault, as all
 * browsers do it: what they do has keys.
 */
async function isAccessible({ evaluate }: Pick<TabPage, 'evaluate'>, selector: string): Promise<void> {
  const faults = await evaluate(`(async () => {
    const { body } = document
    const { className } = body
    const found = new Set()
    for (const { style, isDark } of ${JSON.stringify(LOOKS)}) {
      for (const name of ['neon', 'classic']) {
        for (const kind of ['corv-', 'corv-style-']) body.classList.toggle(kind + name, name === style)
      }
      body.classList.toggle('dark-mode', isDark)
      const { violations } = await axe.run('${selector}', { resultTypes: ['violations'] })
      for (const { id, impact, nodes } of violations) {
        if (!['serious', 'critical'].includes(impact)) continue
        for (const { target, failureSummary } of nodes) {
          if (id === 'nested-interactive' && document.querySelector(target[0]).matches('.tab-item')) continue
          found.add([id, style, isDark ? 'dark' : 'light', target.join(' '), failureSummary].join(' | '))
        }
      }
    }
    body.className = className
    return [...found]
  })()`)
  assert.deepEqual(faults, [])
}

/** Presses the keys, and goes on by the items of the menu or card that they bring. */
async function open(...way: string[]): Promise<void> {
  // A click into the page is how most of them are left behind.
  await page.click('h1')
  await page.until('document.hasFocus()')
  const [first, ...more] = way
  browser.press(first!)
  for (const label of more) {
    await browser.until(`(() => {
      const items = [...document.querySelectorAll('.menu-item, .profile-action')]
      const item = items.findLast(each => (each.querySelector('.menu-label') ?? each).textContent === '${label}')
      item?.focus()
      return item && document.activeElement === item
    })()`)
    browser.press('Return')
  }
}

const hasKeyboard = (selector: string) =>
  browser.until(
    `document.hasFocus() && document.querySelector('${selector}')?.contains(document.activeElement)`,
  )

/** Walks on with Tab, and gives what had the focus outside the element meanwhile. */
async function walkOutOf(selector: string): Promise<string[]> {
  const presses = 10
  await browser.evaluate(`{
    const surface = document.querySelector('${selector}')
    const { signal } = (globalThis.walkEnd = new AbortController())
    globalThis.walk = { presses: 0, outside: [] }
    addEventListener('focusin', ({ target }) => surface.contains(target) || walk.outside.push(target.outerHTML), { signal })
    addEventListener('keyup', ({ key }) => key === 'Tab' && walk.presses++, { capture: true, signal })
  }`)
  browser.press(...Array.from({ length: presses }, () => 'Tab'))
  await browser.until(`walk.presses === ${presses}`)
  return browser.evaluate('walkEnd.abort(), walk.outside')
}

const MENU = 'ctrl+m'
const PROFILES = 'ctrl+shift+o'
const DIALOG = 'dialog:modal'

const overlays: [name: string, selector: string, ...way: string[]][] = [
  ['profile card', '.corv-profile-popover', PROFILES],
  ['new profile', DIALOG, PROFILES, 'Add profile'],
  ['all profiles', DIALOG, PROFILES, 'Manage profiles'],
  ['sync', DIALOG, PROFILES, 'Turn on sync...'],
  ['tab search', DIALOG, 'ctrl+shift+f'],
  ['downloads', DIALOG, 'ctrl+j'],
  ['saved passwords', DIALOG, 'ctrl+shift+k'],
  ['extensions', DIALOG, 'ctrl+shift+x'],
  ['tools', DIALOG, 'ctrl+shift+y'],
  ['screenshot', DIALOG, 'ctrl+shift+s'],
  ['task manager', DIALOG, 'shift+Escape'],
  ['clear browsing data', DIALOG, 'ctrl+shift+Delete'],
  ['site settings', DIALOG, MENU, 'Site settings...'],
  ['import', DIALOG, MENU, 'Import from another browser...'],
  ['install an app', DIALOG, MENU, 'Install this site as an app...'],
  ['apps', DIALOG, MENU, 'Apps...'],
  ['reply bot', DIALOG, MENU, 'Page Reply Bot...'],
  ['Claude Code', DIALOG, MENU, 'Set up Claude Code...'],
]

for (const [name, selector, ...way] of overlays) {
  test(`keeps Tab, goes with Escape and is accessible: ${name}`, async () => {
    await open(...way)
    await hasKeyboard(selector)
    await isAccessible(browser, selector)
    assert.deepEqual(await walkOutOf(selector), [])
    browser.press('Escape')
    await browser.until(`!document.querySelector('${selector}')?.checkVisibility()`)
    // The dialogs of the profile's button leave the focus there, until a second press.
    if (way[0] === PROFILES) browser.press('Escape')
    await page.until('document.hasFocus()')
  })
}

test('who walks along the toolbar gets to the site information', async () => {
  await page.click('h1')
  await page.until('document.hasFocus()')
  const focused = () => browser.evaluate<string>('document.activeElement.id')
  for (let id = await focused(); id !== 'omnibox-icon'; id = await focused()) {
    browser.press('shift+Tab')
    await browser.until(`document.activeElement.id !== '${id}'`)
  }
  browser.press('Return')
  await hasKeyboard('#corv-site-info')
  await isAccessible(browser, '#corv-site-info')
  browser.press('Escape')
  await browser.until(`document.activeElement.id === 'omnibox-icon'`)
})

const panels: [name: string, selector: string, leave: string, ...way: string[]][] = [
  ['menu', '.menu', 'Escape', MENU],
  ['agent', '#agent-panel', 'ctrl+shift+a', 'ctrl+shift+a'],
  ['requests', '#corv-dev-dock', 'Escape', 'ctrl+shift+u'],
  ['audit', '#corv-dev-dock', 'Escape', MENU, 'Tools', 'Audit this page'],
  ['find in page', '#findinpage-bar', 'Escape', 'ctrl+f'],
  ['bookmarks', '#toolbar', 'Escape', 'ctrl+shift+b'],
  ['history', '#toolbar', 'Escape', 'ctrl+shift+h'],
  ['tasks', '#task-overlay', 'Escape', 'ctrl+shift+e'],
]

/** They go when something else opens. */
const FLEETING = ['menu', 'tasks']

for (const [name, selector, leave, ...way] of panels) {
  test(`lends the keyboard to a dialog, gives it back and is accessible: ${name}`, async () => {
    await open(...way)
    await hasKeyboard(selector)
    await isAccessible(browser, 'body')
    if (!FLEETING.includes(name)) {
      browser.press('ctrl+shift+f')
      await hasKeyboard(DIALOG)
      browser.press('Escape')
      await hasKeyboard(selector)
    }
    browser.press(leave)
    await page.until('document.hasFocus()')
  })
}

test("the agent's views are accessible", async () => {
  await open('ctrl+shift+a')
  await hasKeyboard('#agent-panel')
  const buttons = ['[title^="Skills"]', '[title="Page watchers"]', '[title="Agent settings"]']
  for (const button of [...buttons, '[data-engine="api"]', '[data-engine="other"]']) {
    await browser.click(`#agent-panel ${button}`)
    await isAccessible(browser, '#agent-panel')
  }
  browser.press('ctrl+shift+a')
  await page.until('document.hasFocus()')
})

const internalPages: [address: string, end: string][] = [
  ['zuli://app/pages/settings/index.html', '/settings/index.html'],
  ['zuli://app/pages/about/index.html', '/about/index.html'],
  ['zuli://app/pages/error/index.html?ec=-102&url=http://quiet.example/', 'http://quiet.example/'],
  ['zuli://app/pages/sessionRestoreError/index.html', '/sessionRestoreError/index.html'],
  ['zuli://app/pages/phishing/index.html', '/phishing/index.html'],
  [viewerAddress(READER, 'http://quiet.example/story'), encodeURIComponent('/story')],
  [viewerAddress(PDF_VIEWER, 'http://quiet.example/book'), encodeURIComponent('/book')],
]

for (const [address, end] of internalPages) {
  test(`is accessible: ${address}`, async () => {
    await typeAddress(browser, address)
    const shown = await browser.findPage(end)
    await shown.until(`document.readyState === 'complete' && document.hasFocus()`)
    await prepare(shown)
    await isAccessible(shown, 'body')
  })
}
