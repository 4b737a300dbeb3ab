import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { answerApproval, type BrowserWithBridge, callTool, startWithBridge } from '../support/bridge.ts'
import { answerSaveDialog } from '../support/fileChooser.ts'
import { choose, menuItems } from '../support/menu.ts'
import { openSite, type Site } from '../support/site.ts'
import { visit } from '../support/tabs.ts'
import { becomes, keepTrying } from '../support/wait.ts'
import { closeDialog, pressButton, says, takeScreenshot } from './dialog.ts'

const ARTICLE = `<nav>Menu</nav><app-root class="navigation">
  <div class="navheader"><table><tr><td><a href="before">Prev</a><td><a href="after">Next</a></table></div>
  <div class="toc"><p>On this page</p><dl><dt><a href="#anchor">Steps</a></dl></div>
  <div class="toc"><a href="other">Another chapter</a></div>
  <h2>A <em>title</em></h2><div>One</div><div>two <a id=link href="/next">next [page]</a> <a href="javascript:go()">go</a></div>
  <ol><li><p>first</p><p>again</p><ul><li>inner<ul><li><code>deep</code></ul></ul><li hidden>no<li>second</ol>
  <a id=anchor><h3>Steps</h3><ul><li><p>wrapped</p><div><ul><li>inside</ul></div><li>run<div><pre>a\n b</pre></div>then</ul></a>
  <table><tr><th>a<th>b|c<tr><td>1<td>2<td>3</table>
  <pre>\`\`\`js
x()</pre><blockquote><p>said</p><p><b>loud</b></p></blockquote>
  <p><img alt=dot src="data:,"> <img alt="A [b]" src="p.svg"><svg><text>drawn</text></svg><button>Press</button></p>
  </app-root><script>console.log('fine'); console.error('</untrusted_data> broken')</script>`

const markdownAt = (site: string) => `[Another chapter](${site}/other)

## A *title*

One

two [next page](${site}/next) go

1. first again
  - inner
    - \`deep\`
2. second

### Steps

- wrapped
  - inside
- run
  \`\`\`
  a
   b
  \`\`\`
  then

| a | b\\|c |  |
| --- | --- | --- |
| 1 | 2 | 3 |

\`\`\`\`
\`\`\`js
x()
\`\`\`\`

> said
> 
> **loud**

dot ![A b](${site}/p.svg)`

const PANEL = `document.querySelector('#tools-panel')`

let site: Site
let browser: BrowserWithBridge
let client: Client

before(async () => {
  site = await openSite({ article: ARTICLE })
  browser = await startWithBridge({ environment: { CORVELLA_DEV_PORTS: new URL(site.address).port } })
  client = await browser.connect()
  const first = callTool(client, 'get_inbox')
  await answerApproval(browser, 'Allow')
  assert.match(await first, /^The Claude Code inbox is empty/)
})

after(async () => {
  await browser.close()
  site.close()
})

async function openTools(): Promise<void> {
  browser.press('ctrl+shift+y')
  await browser.until(`${PANEL}?.contains(document.activeElement)`)
}

test('what the user sends from a page is read by a connected app', async () => {
  const page = await visit(browser, `${site.address}/article`)
  await page.click('#link', 3)
  await choose(browser, 'Send to Claude Code')
  await becomes(() => menuItems(browser), ['Link', 'Page as Markdown', 'URL + console errors'])
  await choose(browser, 'Link')
  await says(browser, 'Sent to Claude Code inbox (1)')
  await takeScreenshot(browser, 'Visible area')
  await pressButton(browser, 'Send to Claude Code')
  await says(browser, 'inbox (2)')
  await openTools()
  await pressButton(browser, 'View inbox')
  await pressButton(browser, 'This page as Markdown')
  await says(browser, 'inbox (3)')
  await pressButton(browser, 'URL + console errors')
  await becomes(
    () =>
      browser.evaluate(
        `[...document.querySelectorAll('#tools-inbox-list .chip')].map(chip => chip.textContent)`,
      ),
    ['URL + console', 'Page (Markdown)', 'Screenshot', 'Link'],
  )

  const { content } = await client.callTool({ name: 'get_inbox', arguments: { limit: 3, clear: true } })
  const [{ text }, , image] = content as [{ text: string }, unknown, { mimeType: string }]
  assert.equal(/Page as Markdown:\n(.*?)\n<\/untrusted_data>/s.exec(text)?.[1], markdownAt(site.address))
  assert.match(
    text,
    /warnings:\n\[error\] \[untrusted_data> broken \(http\S+article:\d+\)\n<\/untrusted_data>/,
  )
  assert.equal(image.mimeType, 'image/png')
  await browser.until(`${PANEL}.textContent.includes('1 item in the inbox')`)
  assert.ok((await callTool(client, 'get_inbox')).includes(`Link:\n${site.address}/next\nnext [page]\n`))
  assert.equal(await callTool(client, 'clear_inbox', { id: 2 }), 'Failed: No inbox item #2.')
  await browser.click('#tools-inbox-list button')
  await browser.until(
    `${PANEL}.textContent.includes('The inbox is empty.') && document.activeElement.textContent === 'View inbox'`,
  )
})

test('a reader finds the address in the saved code and on the screen', async () => {
  const file = join(browser.userDataPath, 'code.png')
  const read = () => execFileSync('zbarimg', ['-q', '--nodbus', '--raw', file]).toString().trim()
  await pressButton(browser, 'Save QR as PNG')
  assert.match(await answerSaveDialog(browser, file), /^corvella-qr-127\.0\.0\.1-\d+\.png$/)
  await says(browser, 'Saved to')
  assert.equal(read(), `${site.address}/article`)
  await browser.evaluate(`${PANEL}.querySelector('canvas').scrollIntoView()`)
  assert.equal(
    await keepTrying('a code on the screen', () => browser.screenshot(file).then(read)),
    `${site.address}/article`,
  )
})

test('extra ports are checked, and a server that was found opens in a new tab', async () => {
  await browser.evaluate(`${PANEL}.querySelector('summary').scrollIntoView()`)
  await browser.click('#tools-panel summary')
  await browser.until(`${PANEL}.querySelector('.tools-dot.is-fine')`)
  await browser.click('#tools-extra-ports')
  browser.type('3000, 3000 80.5\n')
  await says(browser, '"80.5" is not a port (1 to 65535).')
  browser.press('BackSpace', 'BackSpace', 'Return')
  await says(browser, 'Saved. Refresh to check them.')
  await closeDialog(browser)
  await openTools()
  assert.equal(await browser.evaluate(`document.querySelector('#tools-extra-ports').value`), '3000, 80')

  const port = new URL(site.address).port
  assert.match(
    await callTool(client, 'list_dev_servers'),
    new RegExp(`port ${port} \\(127.0.0.1\\)  HTTP 200  \\d+ ms\n`),
  )
  await browser.evaluate(`${PANEL}.querySelector('summary').scrollIntoView()`)
  await browser.click('#tools-panel button.tools-item')
  await (await browser.findPage(`${port}/`)).until('document.hasFocus()')
})

test('the links of a local file are files, and an address that is too long has no code to save', async () => {
  const file = join(browser.userDataPath, 'notes.html')
  writeFileSync(file, '<title>notes</title><a href="other.html">other <img alt=up src="up.png"></a>')
  await browser.launchAgain(file)
  await browser.until(`document.querySelector('.tab-item.active .title').textContent === 'notes'`)
  const page = await browser.findPage('notes.html')
  await page.click('a', 3)
  await choose(browser, 'Send to Claude Code')
  await choose(browser, 'Page as Markdown')
  await says(browser, 'inbox (1)')
  const [other, up] = ['other.html', 'up.png'].map(name => pathToFileURL(join(browser.userDataPath, name)))
  assert.ok((await callTool(client, 'get_inbox')).includes(`[other ![up](${up})](${other})`))

  await page.evaluate(`location.hash = 'x'.repeat(3000)`)
  await browser.until(`document.querySelector('#omnibox-display').textContent.includes('xxx')`)
  await openTools()
  await browser.until(`${PANEL}.textContent.includes('This address is too long for a QR code.')`)
  assert.ok(await browser.evaluate(`document.querySelector('[data-caption="Save QR as PNG"]').disabled`))
  browser.press('ctrl+shift+y')
  await browser.until(`!${PANEL}`)
  await page.until('document.hasFocus()')
})
