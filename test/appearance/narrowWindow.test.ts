import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { focusField, type LoginSite, openLoginSite } from '../passwords/support.ts'
import { type Browser, startBrowser, xdotool } from '../support/browser.ts'
import { editAddress, typeAddress, visit } from '../support/tabs.ts'

let site: LoginSite
let browser: Browser

before(async () => {
  site = await openLoginSite({ words: 'word '.repeat(12) })
  browser = await startBrowser()
  if (await browser.evaluate(`document.body.matches('.maximized')`)) {
    await browser.click('#maximize-button')
    await browser.until(`!document.body.matches('.maximized')`)
  }
})

after(async () => {
  await browser.close()
  site.close()
})

async function makeNarrow(width: number): Promise<void> {
  xdotool('getactivewindow', 'windowsize', width, 700)
  await browser.until(`outerWidth === ${width} && new Promise(requestAnimationFrame)`)
}

test('the answers to the offer to save a password stay side by side', async () => {
  const page = await visit(browser, site.at('shop', 'login'))
  await focusField(page, '#user')
  browser.type('ada\tsecret\n')
  await browser.until(`!document.getElementById('password-capture-bar').hidden`)
  for (const width of [900, 700, 560, 420]) {
    await makeNarrow(width)
    const [save, ignore] = await browser.evaluate<number[]>(
      `['save', 'ignore'].map(name => document.getElementById('password-capture-' + name).offsetTop)`,
    )
    assert.equal(save, ignore, `${width} px`)
  }
  await browser.click('#password-capture-ignore')
})

test('the find bar has room for what is typed and for the number of matches', async () => {
  await visit(browser, site.at('shop', 'words'))
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input'`)
  browser.type('word')
  await browser.until(`document.getElementById('findinpage-count').textContent.includes('12')`)
  assert.ok(
    await browser.evaluate(`['input', 'count'].every(name => {
      const { scrollWidth, clientWidth } = document.getElementById('findinpage-' + name)
      return scrollWidth <= clientWidth
    })`),
  )
  browser.press('Escape')
})

test('an address has room while it is edited', async () => {
  await editAddress(browser)
  assert.ok(await browser.evaluate(`document.activeElement.clientWidth > innerWidth / 3`))
})

test('Preferences fit beside the agent in a narrow window', async () => {
  browser.press('Escape')
  await browser.click('#agent-button')
  await browser.until(`document.body.matches('.has-agent-panel')`)
  await makeNarrow(700)
  await typeAddress(browser, 'zuli://app/pages/settings/index.html')
  const page = await browser.findPage('/settings/index.html', `document.querySelector('.key-map .row')`)
  assert.ok(await page.evaluate('innerWidth < 350 && document.documentElement.scrollWidth <= innerWidth'))
})
