import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import sharp, { type Region } from 'sharp'
import { type Browser, startBrowser, type TabPage, xdotool } from '../support/browser.ts'
import { pasted } from '../support/clipboard.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { invoke } from '../support/ipc.ts'
import { dragBetween, type Point } from '../support/pointer.ts'
import { openSite, type Site } from '../support/site.ts'
import { openTab, visit } from '../support/tabs.ts'
import { becomes } from '../support/wait.ts'
import { closeDialog, PREVIEW, pressButton, says, takeScreenshot } from './dialog.ts'

const folder = mkdtempSync(join(tmpdir(), 'corvella-shots-'))
let site: Site
let browser: Browser
let saved = 0

before(async () => {
  site = await openSite({
    squares: `<meta name="viewport" content="width=device-width"><body style="margin:0;background:red;height:3000px">
      <div style="position:absolute;inset:100px;width:100px;height:100px;background:lime"></div>
      <div style="position:absolute;inset:2000px 100px;width:100px;height:100px;background:blue"></div>`,
    tall: `<body style="margin:0">
      <div id="head" style="position:fixed;width:100%;height:100px;background:red;transition:translate .4s"></div>
      <script>onscroll = () => { head.style.translate = scrollY > 0 ? '0 -100px' : '' }</script>
      <div style="height:16000px;background:blue"></div><div style="height:4000px;background:lime"></div>`,
    chat: `<body style="margin:0"><script>
        let newest = 0
        const add = count => {
          for (let entry = 0; entry < count; entry++)
            document.body.prepend(Object.assign(document.createElement('p'), { style: 'height:99px;margin:0 0 1px', id: 'entry' + ++newest }))
        }
        add(30)
        onscroll = async () => {
          if (scrollY > 0 || newest > 30) return
          const height = document.body.scrollHeight
          await fetch('squares').then(answer => answer.text())
          add(10)
          scrollTo(0, document.body.scrollHeight - height)
        }
      </script><div style="height:6000px"></div><img loading="lazy" src="lime.svg" style="display:block;width:100%;height:100px">`,
    'lime.svg': `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1" preserveAspectRatio="none"><rect width="1" height="1" fill="lime"/></svg>`,
    login: '<input type=password autofocus>',
    letter: '<textarea></textarea><div style="height:6000px">',
  })
  browser = await startBrowser()
})

after(async () => {
  await browser.close()
  site.close()
  rmSync(folder, { recursive: true })
})

async function save(): Promise<Buffer> {
  const file = join(folder, `${++saved}.png`)
  await pressButton(browser, 'Save PNG')
  assert.match(await answerSaveDialog(browser, file), /^corvella-127\.0\.0\.1-\d+-\d{8}-\d{6}\.png$/)
  await says(browser, `Saved to ${file}`)
  return readFileSync(file)
}

/** Its size, and its colour if it has only one. */
async function describe(whole: Buffer, part?: Region): Promise<string> {
  const png = part ? await sharp(whole).extract(part).toBuffer() : whole
  const { width, height } = await sharp(png).metadata()
  const channels = (await sharp(png).stats()).channels.slice(0, 3)
  return `${width} x ${height} ${channels.every(({ min, max }) => min === max) ? channels.map(({ min }) => min) : 'mixed'}`
}

/** The keys zoom in steps that pass 150 % by. */
async function zoomTo(page: TabPage, factor: number): Promise<void> {
  const id = await browser.evaluate(`document.querySelector('.tab-item.active').dataset.tab`)
  await invoke(browser, 'callViewMethod', { id, method: 'zoomFactor', args: [factor] })
  await page.until(`Math.abs(devicePixelRatio - ${factor}) < 0.01`)
}

test('a tall page is cut at its limit, and is afterwards as it was', async () => {
  const page = await visit(browser, `${site.address}/tall`)
  const state = () => page.evaluate<number[]>('[document.documentElement.clientWidth, innerHeight, scrollY]')
  await page.evaluate('scrollTo(0, 500)')
  const was = await state()
  // The window takes its small pictures of the page whenever it likes.
  await browser.evaluate(`void (async () => {
    const id = document.querySelector('.tab-item.active').dataset.tab
    while (!${PREVIEW}) await corvellaWindow.endpoint.invoke('getCapture', { id, width: 100, height: 50 })
  })()`)
  await takeScreenshot(browser, 'Full page')
  await browser.until(`${PREVIEW}.textContent.includes('Page cut at 16384 px (it is 20000 px tall).')`)
  const whole = await save()
  assert.equal(await describe(whole), `${was[0]} x 16384 mixed`)
  assert.equal(
    await describe(whole, { left: 0, top: 0, width: was[0]!, height: 100 }),
    `${was[0]} x 100 255,0,0`,
  )
  assert.equal(
    await describe(whole, { left: 0, top: 100, width: was[0]!, height: 15_900 }),
    `${was[0]} x 15900 0,0,255`,
  )
  assert.equal(await describe(whole, { left: 0, top: 16_000, width: 10, height: 384 }), '10 x 384 0,255,0')
  await becomes(state, was)

  await pressButton(browser, 'Send to agent')
  await says(browser, 'x 4000 px to fit the model limits.')
  await browser.until(`!${PREVIEW} && document.querySelector('#agent-panel img')`)
  browser.press('ctrl+shift+a')
})

test('a page that loads what comes into sight has it in its picture, and is where the user was reading', async () => {
  const page = await visit(browser, `${site.address}/chat`)
  await page.evaluate('scrollTo(0, 1550)')
  const read = () => page.evaluate<string>(`entry15.getBoundingClientRect().top + ' of ' + newest`)
  assert.equal(await read(), '-50 of 30')
  await takeScreenshot(browser, 'Full page')
  await browser.until(PREVIEW)
  const whole = await save()
  const { width, height } = await sharp(whole).metadata()
  const picture = { left: 0, top: height - 100, width, height: 100 }
  assert.equal(await describe(whole, picture), `${width} x 100 0,255,0`)
  await becomes(read, '-50 of 40')
  await closeDialog(browser)
})

/** Drags an area that begins as far from the page's left edge as from its top, and is as wide as that. */
async function describeSquareAt(side: number): Promise<string> {
  await takeScreenshot(browser, 'Select area')
  // Too small to count, and it shows that the pointer gets there.
  await browser.click('.shot-stage')
  const [x, y] = await browser.evaluate<
    [number, number]
  >(`(({ left, top }) => [screenX + left, screenY + top])(
    document.querySelector('.shot-stage').getBoundingClientRect())`)
  const [start, end] = [2 * side, side].map(offset => ({ x: x + offset, y: y + offset })) as [Point, Point]
  xdotool('mousemove', start.x, start.y)
  await dragBetween(browser, start, end)
  await pressButton(browser, 'Copy')
  await says(browser, 'Copied to the clipboard.')
  await closeDialog(browser)
  return describe(pasted('image/png'))
}

test('a dragged area holds exactly the chosen square, also in a zoomed page and on a phone', async () => {
  const page = await visit(browser, `${site.address}/squares`)
  for (const side of [100, 150]) {
    await zoomTo(page, side / 100)
    assert.equal(await describeSquareAt(side), `${side} x ${side} 0,255,0`)
  }
  await zoomTo(page, 1)
  browser.press('ctrl+shift+l')
  await page.until('innerWidth === 390')
  assert.equal(await describeSquareAt(100), '300 x 300 0,255,0')
  browser.press('ctrl+shift+l')
  await page.until('innerWidth !== 390')
  await zoomTo(page, 1.5)
})

test('a zoomed page is taken whole, and a file that is not written leaves the preview open', async () => {
  const page = await browser.findPage('/squares')
  const width = await page.evaluate<number>('visualViewport.width * 1.5')
  await takeScreenshot(browser, 'Full page')
  await pressButton(browser, 'Save PNG')
  await answerSaveDialog(browser, '/proc/self/shot.png')
  await browser.until(`${PREVIEW}.querySelector('.tools-status.error').textContent`)
  const whole = await save()
  assert.equal(await describe(whole, { left: 150, top: 3000, width: 150, height: 150 }), '150 x 150 0,0,255')
  const { width: taken, height } = await sharp(whole).metadata()
  assert.ok(Math.abs(taken - width) <= 1 && height === 4500, `${taken} x ${height}`)
  await closeDialog(browser)
  await zoomTo(page, 1)
})

test('who writes on while a long page is taken presses no button of the preview', async () => {
  const page = await visit(browser, `${site.address}/letter`)
  await page.click('textarea')
  browser.press('ctrl+shift+s')
  await pressButton(browser, 'Full page')
  await page.until('document.hasFocus()')
  browser.type('and so on')
  await browser.until(`${PREVIEW} === document.activeElement`)
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), 'and so on')
  await closeDialog(browser)
})

test('a picture of a readable password, even a short one, is not sent, though the page has hidden it again', async () => {
  const page = await visit(browser, `${site.address}/login`)
  await page.click('input')
  browser.type('hunter2')
  await page.until(`document.querySelector('input').value === 'hunter2'`)
  await page.evaluate(`document.querySelector('input').type = 'text'`)
  await takeScreenshot(browser, 'Visible area')
  await page.evaluate(`document.querySelector('input').type = 'password'`)
  for (const caption of ['Send to agent', 'Send to Claude Code']) {
    await browser.evaluate(`${PREVIEW}.querySelector('.tools-status').textContent = ''`)
    await pressButton(browser, caption)
    await says(browser, 'Not sent: a filled password on this page is shown as plain text.')
  }
  await closeDialog(browser)
})

test('a private tab offers only Copy and Save', async () => {
  await openTab(browser, `${site.address}/private`, 'ctrl+shift+p')
  await (await browser.findPage('/private')).until('document.hasFocus()')
  await takeScreenshot(browser, 'Visible area')
  const captions = `[...${PREVIEW}.querySelectorAll('.button')].map(button => button.textContent)`
  assert.deepEqual(await browser.evaluate(captions), ['Copy', 'Save PNG'])
})
