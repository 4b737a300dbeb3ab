import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { ExtensionList, ExtensionSummary } from '../../messages/extensions.ts'
import { expectedUnpackedId } from '../../platform/extensions/ids.ts'
import { type Browser, xdotool } from '../support/browser.ts'
import { clickMouse } from '../support/pointer.ts'
import { keepTrying } from '../support/wait.ts'

export interface Installed {
  id: string
  path: string
}

export type Context = Awaited<ReturnType<Browser['findInExtension']>>

export const RED_DOT = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
  'base64',
)

export function installed(folder: string): Installed {
  const path = realpathSync(folder)
  return { path, id: expectedUnpackedId(path, JSON.parse(readFileSync(join(path, 'manifest.json'), 'utf8'))) }
}

/** One of version 3, with a worker when it has a "worker.js". */
export function writeExtension(
  name: string,
  manifest: object,
  files: Record<string, string | Buffer> = {},
): Installed {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-extension-'))
  const background = 'worker.js' in files ? { service_worker: 'worker.js' } : undefined
  const whole = JSON.stringify({ manifest_version: 3, name, version: '1.0', background, ...manifest })
  for (const [path, content] of Object.entries({ ...files, 'manifest.json': whole })) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), content)
  }
  return installed(folder)
}

/** Gives the folder of a new profile. */
export function profileWith(
  extensions: (Installed & { devAutoReload?: boolean })[],
  modes: object = {},
): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-browser-'))
  const records = extensions.map(extension => ({ source: 'unpacked', enabled: true, ...extension }))
  writeFileSync(join(folder, 'extensions.json'), JSON.stringify({ extensions: records, ...modes }))
  return folder
}

/** Asks the host as the window's own interface does. */
export const askHost = <Answer>(
  browser: Pick<Browser, 'evaluate'>,
  name: string,
  data?: unknown,
): Promise<Answer> =>
  browser.evaluate(`corvellaWindow.endpoint.invoke('extensions:${name}', ${JSON.stringify(data)})`)

export const summaryOf = async (
  browser: Pick<Browser, 'evaluate'>,
  { id }: Installed,
): Promise<ExtensionSummary> =>
  (await askHost<ExtensionList>(browser, 'list')).extensions.find(each => each.id === id)!

export const whenLoaded = (
  browser: Pick<Browser, 'evaluate'>,
  ...extensions: Installed[]
): Promise<unknown> =>
  Promise.all(
    extensions.map(each =>
      keepTrying(`${each.path} is loaded`, async () => (await summaryOf(browser, each)).loaded),
    ),
  )

/** The worker that runs now: one that is being replaced may still be listed. */
export async function workerOf(browser: Browser, extension: Installed, isWanted = 'true'): Promise<Context> {
  await whenLoaded(browser, extension)
  return keepTrying(`a worker where ${isWanted}`, async () => {
    const worker = await browser.findInExtension(`${extension.id}/corvella-worker.js`)
    return (await worker.evaluate(`Boolean(globalThis.browser && ${isWanted})`)) ? worker : undefined
  })
}

/** The text that a call is refused with. */
export const refusalOf = (context: Context, call: string): Promise<string> =>
  context.evaluate(`${call}.then(value => 'not refused: ' + JSON.stringify(value), error => error.message)`)

/** Clicks in the popup, or in the page of an extension that a tab shows, with the real pointer. */
export async function clickInFrame(browser: Browser, context: Context, selector: string): Promise<void> {
  const element = `document.querySelector(${JSON.stringify(selector)})`
  // The frame may still move, and the engine learns where it lies a moment after it is drawn.
  await keepTrying(`the pointer on ${selector}`, async () => {
    const inner = await context.evaluate<DOMRect>(`${element}.getBoundingClientRect().toJSON()`)
    const corner = await browser.evaluate<{ x: number; y: number }>(`(() => {
      const frame = document.querySelector('.ext-popup.is-sized, controlledframe + iframe:not([style*=hidden])')
      const { x, y } = frame.getBoundingClientRect()
      return { x: screenX + x, y: screenY + y }
    })()`)
    const x = Math.round(corner.x + inner.x + inner.width / 2)
    const y = Math.round(corner.y + inner.y + inner.height / 2)
    xdotool('mousemove', x + 1, y, 'mousemove', x, y)
    return context.evaluate(`${element}.matches(':hover')`)
  })
  clickMouse(1)
}

export const pinnedButton = ({ id }: Installed): string => `#ext-actions [data-id="${id}"]`
