import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import type { Browser, BrowserWindow, TabPage } from '../support/browser.ts'
import { listen } from '../support/listen.ts'
import { becomes, keepTrying } from '../support/wait.ts'

export const newFolder = (): string => mkdtempSync(join(tmpdir(), 'corvella-passwords-'))

export const FIELDS = `<input id="user" name="username" placeholder="Username">
  <input id="pass" name="password" type="password" placeholder="Password">`
export const FORM = `<form method="post" action="/session">${FIELDS} <button id="go" type="submit">Sign in</button></form>`
const STYLE =
  'input, button { display: block; margin: 16px; padding: 8px; width: 240px } iframe { width: 360px; height: 220px }'

export interface LoginSite {
  /** The address of a page on a host, which is "NAME.localhost" unless it has a dot. */
  at(host: string, page: string): string
  /** The logins that forms have posted, as "host username password". */
  readonly received: string[]
  close(): void
}

/** The same pages on every host. "PORT" in a page is the server's; `policies` are content security policies by page. */
export async function openLoginSite(
  pages: Record<string, string> = {},
  policies: Record<string, string> = {},
  address = '127.0.0.1',
): Promise<LoginSite> {
  const received: string[] = []
  const all: Record<string, string> = { login: FORM, ...pages }
  const server = createServer(async (request, response) => {
    const { hostname, pathname } = new URL(request.url ?? '', `http://${request.headers.host}`)
    const name = pathname.slice(1)
    if (request.method === 'POST') {
      const form = new URLSearchParams(await text(request))
      received.push(`${hostname} ${form.get('username')} ${form.get('password')}`)
    }
    if (name.endsWith('.js')) return void response.end(all[name])
    response.setHeader('Content-Type', 'text/html')
    if (policies[name]) response.setHeader('Content-Security-Policy', policies[name])
    const body = (all[name] ?? 'Welcome').replaceAll('PORT', String(port))
    response.end(`<!doctype html><title>${name}</title><style>${STYLE}</style><body>${body}`)
  })
  const { port, close } = await listen(server, 0, address)
  return {
    at: (host, page) => `http://${host.includes('.') ? host : `${host}.localhost`}:${port}/${page}`,
    received,
    close,
  }
}

export const VALUES = `[...document.querySelectorAll('input')].map(field => field.value)`

export const holds = (page: TabPage, ...values: string[]): Promise<void> =>
  becomes(() => page.evaluate(VALUES), values)

export const KEY = '#password-key-button'
export const LIST = '#password-autocomplete-list'

/** What the browser shows in a page takes clicks when the user has had the time to see it. */
export const takesClicks = (selector: string): string =>
  `getComputedStyle(document.querySelector('${selector}')).cursor === 'pointer'`

/** Clicks into a field and waits for the key, which tells that the frame has had its turn to ask by itself. */
export async function focusField(page: TabPage, field = '#pass'): Promise<void> {
  await page.click(field)
  await page.until(`document.activeElement.matches('${field}') && ${takesClicks(KEY)}`)
}

export async function pressKey(page: TabPage, field?: string): Promise<void> {
  await focusField(page, field)
  await page.click(KEY)
}

/** The page itself can't look in there. */
export async function insideOf({ command }: TabPage, selector: string): Promise<string> {
  const { root } = (await command('DOM.getDocument', { depth: 0 })) as { root: { nodeId: number } }
  const found = await command('DOM.querySelector', { nodeId: root.nodeId, selector })
  const { outerHTML } = (await command('DOM.getOuterHTML', {
    ...(found as object),
    includeShadowDOM: true,
  })) as {
    outerHTML: string
  }
  return outerHTML
}

export const keyTurnsRed = (page: TabPage): Promise<unknown> =>
  keepTrying('a red key', async () => (await insideOf(page, KEY)).includes('color: rgb(180, 0, 0)'))

export const DIALOG = `[...document.querySelectorAll('dialog')].at(-1)`

/** Waits for the uppermost dialog to have the keyboard and to hold a text. */
export const dialogSays = (window: BrowserWindow, words: string): Promise<void> =>
  window.until(
    `${DIALOG}.contains(document.activeElement) && document.hasFocus() && ${DIALOG}.textContent.includes(${JSON.stringify(words)})`,
  )

export const noDialog = (window: BrowserWindow): Promise<void> => window.until(`!${DIALOG}`)

/** Types into the fields of the dialog that says this, with Enter after each, and waits until it has taken them. */
export async function answer(browser: Browser, words: string, ...entries: string[]): Promise<void> {
  await dialogSays(browser, words)
  await browser.evaluate(`globalThis.answered = [${DIALOG}, ${DIALOG}.textContent], 0`)
  for (const entry of entries) {
    browser.press('ctrl+a', 'BackSpace')
    if (entry) browser.type(entry)
    browser.press('Return')
  }
  await browser.until(`!answered[0].isConnected || answered[0].textContent !== answered[1]`)
}

let output = ''
const write = process.stderr.write.bind(process.stderr) as (...args: unknown[]) => boolean
// The program prints through the test's process.
process.stderr.write = (printed: unknown, ...rest: unknown[]) => {
  output += printed
  return write(printed, ...rest)
}

/** Searches all that the program has printed, and every file of a profile whose browser has ended. */
export function assertUnreadable(profile: string, secrets: string[]): void {
  const files = readdirSync(profile, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  const places = files.map(({ parentPath, name }) => join(parentPath, name))
  for (const place of ['the output', ...places]) {
    const bytes = place === 'the output' ? Buffer.from(output) : readFileSync(place)
    for (const secret of secrets) {
      assert.ok(!bytes.includes(secret) && !bytes.includes(secret, 0, 'utf16le'), `${secret} is in ${place}`)
    }
  }
}

/** A window that comes back with its tabs is not editing an address. */
export const HAS_TAB = `document.querySelector('.tab-item') &&
  (document.hasFocus() || document.activeElement.matches('controlledframe'))`
