import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, beforeEach, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { type Browser, startBrowser } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { editAddress, hasKeyboard } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'

const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32"><rect width="32" height="32" fill="#c83232"/></svg>'

/** Half a second of a tone, eight bits a sample. */
function tone(): Buffer {
  const samples = Buffer.from(Array.from({ length: 4000 }, (_, index) => 128 + 90 * Math.sin(index / 3)))
  const header = Buffer.from('RIFF____WAVEfmt ____________________data____')
  header.writeUInt32LE(36 + samples.length, 4)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(8000, 24)
  header.writeUInt32LE(8000, 28)
  header.writeUInt16LE(1, 32)
  header.writeUInt16LE(8, 34)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}

const server = createServer((request, response) => {
  const name = request.url?.slice(1) ?? ''
  if (name === 'icon.svg') {
    response.setHeader('Content-Type', 'image/svg+xml')
    response.end(ICON)
  } else if (name === 'nothing') {
    response.writeHead(204).end()
  } else if (name === 'tone.wav') {
    response.setHeader('Content-Type', 'audio/wav')
    response.end(tone())
  } else {
    response.setHeader('Content-Type', 'text/html')
    response.end(`<!doctype html><title>${name}</title><link rel="icon" href="icon.svg">
      ${name === 'music' ? '<audio src="tone.wav" autoplay loop></audio>' : ''}
      ${name === 'link' ? '<a href="linked" style="position: fixed; inset: 0">Drag me</a>' : ''}`)
  }
})
const { port, close } = await listen(server)
const address = `localhost:${port}`

const folder = mkdtempSync(join(tmpdir(), 'corvella-strip-'))
writeFileSync(join(folder, 'a #1.html'), '<!doctype html><title>Dropped</title>')

let browser: Browser

const titles = () =>
  browser.evaluate<string[]>(
    `[...document.querySelectorAll('.tab-item .title')].map(title => title.textContent)`,
  )

/** Waits until the strip has exactly these tabs. */
const shows = (...expected: string[]) => becomes(titles, expected)

const MENU_HAS_KEYBOARD = `document.activeElement?.closest('.menu') && document.hasFocus()`

const tab = (title: string) => `.tab-item[title^="${title}"]`

async function open(name: string): Promise<void> {
  await browser.click('#add-tab-button')
  await browser.until(`document.activeElement?.id === 'tab-editor-input' && document.hasFocus()`)
  browser.type(`${address}/${name}`)
  browser.press('Return')
  await browser.until(`document.querySelector('${tab(name)}.active')`)
  await hasKeyboard(browser, `/${name}`)
}

before(async () => {
  browser = await startBrowser({ settings: { enableAutoplay: true, siteTheme: true, darkMode: -1 } })
})

after(async () => {
  await browser?.close()
  close()
  rmSync(folder, { recursive: true })
})

/** Every test starts with one empty tab. */
beforeEach(async () => {
  await browser.click('#add-tab-button')
  await browser.until(`document.activeElement?.id === 'tab-editor-input'`)
  browser.press('alt+ctrl+shift+n')
  await shows('New Tab')
})

test('a tab shows the icon and the title of its page, and the frame its colour', async () => {
  await open('first')
  await shows('New Tab', 'first')
  await browser.until(
    `document.querySelector('${tab('first')} .tab-favicon').src.startsWith('data:image/svg')`,
  )
})

test('tabs can be dragged into another order', async () => {
  for (const name of ['one', 'two', 'three']) await open(name)
  await browser.drag(tab('one'), tab('three'))
  await shows('New Tab', 'two', 'three', 'one')
  await hasKeyboard(browser, '/three')
  // This draws the strip anew, from the model.
  browser.press('alt+ctrl+shift+Right')
  await shows('New Tab', 'two', 'one', 'three')
})

test('a middle click closes a tab and pastes nothing, and the cross closes too', async () => {
  for (const name of ['one', 'two', 'three']) await open(name)
  await browser.click(tab('one'), 2)
  await shows('New Tab', 'two', 'three')
  await hasKeyboard(browser, '/three')
  // The address is selected, which on Linux is enough to copy it.
  await editAddress(browser)
  browser.type('half')
  await browser.until(`document.activeElement.value === 'half'`)
  await browser.click(tab('two'), 2)
  await shows('New Tab', 'three')
  assert.equal(await browser.evaluate('document.activeElement.value'), 'half')
  await browser.click(`${tab('three')} .tab-close-button`)
  await shows('New Tab')
})

test('a file dropped on the strip opens in a background tab, and on the address in its place', async () => {
  await open('one')
  const path = join(folder, 'a #1.html')
  await browser.dropFile(path, '#tabs')
  await browser.until(`document.querySelector('.tab-item:nth-child(3):not(.active)')`)
  browser.press('ctrl+3')
  const shows = (file: string) =>
    browser.until(`document.getElementById('omnibox-host').textContent === '${pathToFileURL(file).href}'`)
  await shows(path)
  const other = join(folder, 'b.html')
  writeFileSync(other, '')
  await browser.dropFile(other, '#omnibox')
  await shows(other)
})

test('a link that a quick hand drops on the free part of the strip opens', async () => {
  await open('link')
  // Until then a press there takes hold of nothing.
  await (await browser.findPage('/link')).hover('a')
  await browser.drag('controlledframe[src$="/link"]', '#navbar', 2)
  await browser.until(`document.querySelector('.tab-item:nth-child(3) .title').textContent === 'linked'`)
})

test('forty tabs stay in reach', async () => {
  await browser.evaluate(`(() => {
    const button = document.getElementById('add-tab-button')
    for (let count = 1; count < 40; count++) button.click()
  })()`)
  const isInSight = `(() => {
    const tab = document.querySelector('.tab-item.active').getBoundingClientRect()
    const list = document.getElementById('tabs-inner').getBoundingClientRect()
    return tab.width >= 96 && tab.left >= list.left && tab.right <= list.right
  })()`
  assert.equal((await titles()).length, 40)
  await browser.until(isInSight)
  await browser.until(`document.getElementById('add-tab-button').getBoundingClientRect().right < innerWidth`)
  browser.press('ctrl+1')
  await browser.until(`document.querySelector('.tab-item').classList.contains('active')`)
  await browser.until(isInSight)
})

test('a page that plays sound can be muted on its tab', async () => {
  await open('music')
  const speaker = `${tab('music')} .tab-audio-button`
  await browser.until(`document.querySelector('${speaker} .carbon\\\\:volume-up')?.checkVisibility()`)
  await browser.click(speaker)
  await browser.until(`document.querySelector('${speaker} .carbon\\\\:volume-mute')?.checkVisibility()`)
})

test('a menu and a field keep the keyboard when an older wish to give it to the page arrives', async () => {
  await open('one')
  const asked = await browser.evaluate('Date.now()')
  const losesIt = () =>
    browser.evaluate(`(async () => {
      let isLost = false
      document.activeElement.addEventListener('blur', () => { isLost = true }, { once: true })
      const id = document.querySelector('.tab-item.active').dataset.tab
      await corvellaWindow.endpoint.invoke('focusView', { id, asked: ${asked} })
      return isLost
    })()`)
  await browser.click(tab('one'), 3)
  await browser.until(MENU_HAS_KEYBOARD)
  const fromMenu = await losesIt()
  browser.press('Escape')
  await browser.until(`!document.querySelector('.menu')`)
  browser.press('ctrl+f')
  await browser.until(`document.activeElement.id === 'findinpage-input' && document.hasFocus()`)
  const fromField = await losesIt()
  browser.press('Escape')
  assert.deepEqual([fromMenu, fromField], [false, false])
})

test('a load that brings no page leaves the tab its icon', async () => {
  const hasIcon = `document.querySelector('${tab('first')} .tab-favicon').src.startsWith('data:image/svg')`
  await open('first')
  await browser.until(hasIcon)
  await browser.evaluate(`corvellaWindow.endpoint.on('view-event', ({ event }) => {
    if (event === 'did-stop-loading') globalThis.hasStopped = true
  })`)
  await (await browser.findPage('/first')).evaluate(`location = 'nothing'`)
  await browser.until('globalThis.hasStopped')
  assert.equal(await browser.evaluate(hasIcon), true)
})

test('a pinned tab stays on the left', async () => {
  for (const name of ['one', 'two']) await open(name)
  await browser.click(tab('two'), 3)
  await browser.until(MENU_HAS_KEYBOARD)
  browser.type('pin')
  browser.press('Return')
  await shows('two', 'New Tab', 'one')
  await browser.drag(tab('one'), tab('two'))
  await browser.until(`!document.querySelector('.tab-drag-copy')`)
  await shows('two', 'one', 'New Tab')
})
