import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { STYLES } from '../../ext/appearance/styles.ts'
import { contrast } from '../../ext/contrast.ts'
import { type BrowserWindow, startBrowser, type TabPage } from '../support/browser.ts'
import { openSite } from '../support/site.ts'
import { becomes } from '../support/wait.ts'

const SITE_COLORS = ['rgb(255, 255, 255)', 'rgb(255, 143, 0)', 'rgb(156, 39, 176)']
const site = await openSite({
  red: '<meta name="theme-color" content="#b3261e">',
  ...Object.fromEntries(
    SITE_COLORS.map((color, at) => [`site${at}`, `<meta name="theme-color" content="${color}">`]),
  ),
})
const browser = await startBrowser({
  settings: { darkMode: -1, launchMusicVolume: 0.3 },
  environment: { CORVELLA_NO_LAUNCH_MUSIC: '0' },
  args: ['zuli://app/pages/settings/index.html'],
  isReady: `document.readyState === 'complete'`,
})
after(async () => {
  await browser.close()
  site.close()
})

let settings: TabPage
let second: BrowserWindow

const set = (key: string, value: unknown) =>
  settings.evaluate(`postMessage(${JSON.stringify({ message: 'setSetting', key, value })})`)

test('the music fades in, follows the slider, and fades out with the tick box', async () => {
  await browser.until('corvLaunchMusic.currentTime() > 0 && corvLaunchMusic.volume() > 0')
  await browser.evaluate('corvLaunchMusic.stop()')
  settings = await browser.findPage('/settings/index.html')
  await settings.until(`document.hasFocus() && document.querySelector('[type=range]') !== null`)
  await settings.evaluate(`document.querySelector('[type=range]').focus()`)

  // From its start again, or on a slow computer the track would end by itself.
  await browser.until('!corvLaunchMusic.isPlaying()')
  await browser.evaluate('corvLaunchMusic.play()')
  await browser.until('corvLaunchMusic.volume() === 0.3')
  browser.press('Right')
  await browser.until('corvLaunchMusic.volume() === 0.35')

  await browser.evaluate(`{
    globalThis.volumes = []
    setInterval(() => volumes.push(corvLaunchMusic.volume()), 20)
  }`)
  browser.press('shift+Tab', 'space')
  await browser.until('!corvLaunchMusic.isPlaying()')
  assert.ok(await browser.evaluate('volumes.some(volume => volume > 0 && volume < 0.35)'))
  assert.equal(await settings.evaluate(`document.querySelector('[type=range]').checkVisibility()`), false)
})

const MUST_READ = [
  ['text', 'toolbar'],
  ['muted', 'toolbar'],
  ['muted', 'omni'],
  ['accent', 'toolbar'],
  ['on-accent', 'accent'],
]

/** The pairs of text and ground that are hard to read in a part of the window. */
async function faintIn(window: BrowserWindow, part: string, ...more: [text: string, ground: string][]) {
  const pairs = [...MUST_READ, ...more]
  const colors = await window.evaluate<Record<string, number[]>>(`{
    const canvas = new OffscreenCanvas(1, 1).getContext('2d')
    const style = getComputedStyle(document.querySelector('${part}'))
    Object.fromEntries(${JSON.stringify(pairs.flat())}.map(token => {
      canvas.fillStyle = style.getPropertyValue('--corv-' + token)
      canvas.fillRect(0, 0, 1, 1)
      return [token, [...canvas.getImageData(0, 0, 1, 1).data]]
    }))
  }`)
  return pairs.filter(([text = '', ground = '']) => contrast(colors[text]!, colors[ground]!) < 4.5)
}

test('every style is readable in light and dark', async () => {
  for (const [darkMode, mode] of [
    [1, '.dark-mode'],
    [-1, ':not(.dark-mode)'],
  ] as const) {
    await set('darkMode', darkMode)
    for (const { id } of STYLES) {
      await settings.evaluate(
        `[...document.getElementsByName('corvStyle')][${STYLES.findIndex(style => style.id === id)}].click()`,
      )
      await browser.until(`document.body.matches('.corv-style-${id}${mode}')`)
      assert.deepEqual(await faintIn(browser, 'body', ['muted', 'frame']), [], `${id}${mode}`)
    }
  }
})

test('a style that is picked in one window shows in all, and only the first page of a run may play', async () => {
  await browser.evaluate(`corvellaWindow.endpoint.send('newWindow', {})`)
  second = await browser.findWindow(`corvellaWindow.start.args['window-id'] === '2'`)
  await second.until(
    `document.hasFocus() && document.body.matches('.corv-classic.corv-styled.corv-style-glass')`,
  )
  assert.equal(await second.evaluate('corvellaWindow.start.mayPlayMusic'), false)

  await second.click('#corv-profile-button')
  await second.click('[data-key="style neon"]')
  await browser.until(`document.body.matches('.corv-neon.corv-style-neon:not(.corv-classic, .corv-styled)')`)
  await settings.until(
    `document.body.matches('.corv-neon') && document.querySelector('[name=corvStyle]').checked`,
  )
  browser.press('Escape')
})

const frameIs = (color: string) =>
  becomes(() => second.evaluate(`getComputedStyle(document.getElementById('navbar')).backgroundColor`), color)

async function visitInSecond(name: string): Promise<void> {
  browser.press('ctrl+l')
  await second.until(`document.activeElement.id === 'tab-editor-input'`)
  browser.type(`${site.address}/${name}\n`)
  await (await browser.findPage(`/${name}`)).until(`document.readyState === 'complete'`)
}

test("the frame can be read in any site's colour", async () => {
  await set('siteTheme', true)
  for (const [at, color] of SITE_COLORS.entries()) {
    await visitInSecond(`site${at}`)
    await frameIs(color)
    assert.deepEqual(await faintIn(second, '#toolbar', ['muted', 'accent-soft']), [], color)
  }
  await set('siteTheme', false)
})

test("the style's frame gives way to a private tab and to a site's colour", async () => {
  await visitInSecond('red')
  await frameIs('rgb(227, 232, 240)')

  await set('siteTheme', true)
  await frameIs('rgb(179, 38, 30)')
  await second.until(`document.querySelector('[name=theme-color]').content === 'rgb(179, 38, 30)'`)
  await set('siteTheme', false)
  await frameIs('rgb(227, 232, 240)')

  browser.press('ctrl+shift+p')
  await frameIs('rgb(27, 15, 36)')
  await set('corvStyle', 'sunset')
  await frameIs('rgb(53, 54, 58)')
})

test('a restarted engine stays silent', async () => {
  await browser.kill('engine')
  await browser.findWindow(
    `corvellaWindow.start.args['window-id'] === '1' && !corvellaWindow.start.mayPlayMusic`,
  )
})
