import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { findChromium } from '../../platform/engine/executable.ts'
import type { Browser, TabPage } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { openTab } from '../support/tabs.ts'

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-sites-'))
  process.on('exit', () => removeFolder(folder))
  return folder
}

/** The environment of a browser whose engine has a camera and a microphone of its own making. It still has to ask. */
export function withFakeDevices(): NodeJS.ProcessEnv {
  const wrapper = join(temporaryFolder(), 'chromium')
  const script = `#!/bin/sh\nexec '${findChromium()}' --use-fake-device-for-media-stream "$@"\n`
  writeFileSync(wrapper, script, { mode: 0o755 })
  return { CORVELLA_CHROMIUM: wrapper }
}

export interface Web {
  /** Every name under "localhost" leads to this computer, and counts as secure. */
  origin(name: string): string
  close(): void
}

/** Serves as many sites as a test can name. A page that `answer` gives as a text gets its address as its title. */
export async function openWeb(
  answer: (request: IncomingMessage, response: ServerResponse) => string | undefined,
): Promise<Web> {
  const server = createServer((request, response) => {
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    const body = answer(request, response)
    if (body === undefined) return
    response.end(
      `<!doctype html><title>${request.headers.host?.split('.localhost')[0]}${request.url}</title>${body}`,
    )
  })
  const { port, close } = await listen(server)
  return {
    origin: name => `http://${name}.localhost:${port}`,
    close,
  }
}

export const PRIVATE_TAB = 'ctrl+shift+p'

/** Opens a tab with an address that no other tab has. */
export async function open(browser: Browser, address: string, key?: string): Promise<TabPage> {
  await openTab(browser, address, key)
  const page = await browser.findPage(address)
  // The engine names the address while the tab's empty first page is still there.
  await page.until(
    `location.href === '${address}' && document.readyState === 'complete' && document.hasFocus()`,
  )
  return page
}

export const textsOf = (browser: Browser, selector: string) =>
  browser.evaluate<string[]>(
    `[...document.querySelectorAll(${JSON.stringify(selector)})].map(element => element.textContent)`,
  )

export const hasFocus = (browser: Browser, selector: string) =>
  browser.until(`document.hasFocus() && document.activeElement.matches(${JSON.stringify(selector)})`)

export const readStored = (browser: Browser, name: string) =>
  JSON.parse(readFileSync(join(browser.userDataPath, name), 'utf8'))
