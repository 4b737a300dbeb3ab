import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { type Browser, keepTrying, xdotool } from '../support/browser.ts'
import { openSite, type Site } from '../support/site.ts'
import { startOnPage } from '../support/tabs.ts'

let site: Site
let browser: Browser

const isIn = (state: string) => browser.until(`matchMedia('(display-state: ${state})').matches`)

/** Points at the screen's upper edge, where the element must take clicks too. */
async function pointAtTop(selector: string, along: string): Promise<void> {
  const [x, y] = await browser.evaluate<[number, number]>(`(() => {
    const { left, right } = document.querySelector('${selector}').getBoundingClientRect()
    return [screenX + ${along}, screenY]
  })()`)
  xdotool('mousemove', Math.round(x), y)
  await browser.until(`document.querySelector('${selector}').matches(':hover')`)
}

before(async () => {
  site = await openSite({ text: '<p>one two two</p>' })
  browser = await startOnPage(`${site.address}/text`, { settings: { windowAlwaysOnTop: true, darkMode: 1 } })
})

after(async () => {
  await browser?.close()
  site?.close()
})

test('what is drawn over the tab strip takes clicks', async () => {
  await (await browser.findPage('/text')).click('p')
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input'`)
  browser.type('two')
  await browser.until(`document.getElementById('findinpage-count').textContent.startsWith('1 of 2')`)
  await browser.click('#findinpage-next-match')
  await browser.until(`document.getElementById('findinpage-count').textContent.startsWith('2 of 2')`)
  await browser.click('#findinpage-end')
  await browser.until(`document.getElementById('findinpage-bar').hidden`)
})

test('the developer tools lie above a window that stays on top, and leave the page its dark colours', async () => {
  const read = (...args: string[]) => execFileSync('xprop', args, { encoding: 'utf8' })
  const topWindow = () => read('-root', '_NET_CLIENT_LIST_STACKING').match(/0x\w+/g)?.at(-1) ?? ''
  const isToolsWindow = () => read('-id', topWindow(), '_NET_WM_NAME').includes('"DevTools')
  await keepTrying('a window on top', () => read('-id', topWindow(), '_NET_WM_STATE').includes('_ABOVE'))
  browser.press('F12')
  await keepTrying('the tools above it', isToolsWindow)
  browser.press('F12')
  await keepTrying('the end of the tools', () => !isToolsWindow())
  await (await browser.findPage('/text')).until(`matchMedia('(prefers-color-scheme: dark)').matches`)
})

test("the window's buttons work, and the empty strip is still the window's handle", async () => {
  await isIn('maximized')
  await browser.click('#minimize-button')
  await isIn('minimized')
  await browser.launchAgain()
  await isIn('maximized')

  await browser.click('#maximize-button')
  await isIn('normal')
  // The size comes a moment after the state.
  await browser.until('outerWidth < screen.width')
  const [x, y] = await browser.evaluate<[number, number]>('[screenX + innerWidth - 250, screenY + 30]')
  xdotool('mousemove', x, y, 'click', '--repeat', '2', '--delay', '60', '1')
  await isIn('maximized')

  await browser.until(`document.body.classList.contains('maximized')`)
  await pointAtTop('.tab-item', 'left + 50')
  await pointAtTop('#close-button', 'right + 7')
  xdotool('click', 1)
  await keepTrying('the end of the program', () =>
    browser.countWindows().then(
      () => false,
      () => true,
    ),
  )
})
