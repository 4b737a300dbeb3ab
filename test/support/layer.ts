import { once } from 'node:events'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { removeFolder } from '../../main/util/removeFolder.ts'
import { Engine } from '../../platform/engine/engine.ts'
import { type Platform, startPlatform } from '../../platform/index.ts'
import type { Rectangle } from '../../platform/inWindow/wire.ts'
import type { PageEvents } from '../../platform/pages/events.ts'
import type { PageOptions, PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { xdotool } from './browser.ts'
import { clickMouse, movePointerInto, type Point } from './pointer.ts'
import { startRecord } from './startRecord.ts'
import { nextEvent, within } from './wait.ts'

export const PAGE: Rectangle = { x: 0, y: 50, width: 700, height: 450 }

/** The engine layer alone, with one window and a web site; the window's interface is an empty page. */
export interface Layer extends Platform {
  window: NativeWindow
  /** One server under two names, which the engine takes for two sites. */
  site: string
  otherSite: string
  /** What the site was asked for, such as "GET /page". */
  served: string[]
  openWindow(): Promise<NativeWindow>
  /** Loads an address in a new page of the window; settles when it is there. */
  open(url: string, options?: Partial<PageOptions>): Promise<PageView>
  press(...keys: string[]): void
  /** Clicks a point of the page that the window shows, once the frame there, which is the top one or `frame`, feels the pointer. */
  click(page: PageView, point: Point, options?: { frame?: string; button?: number }): Promise<void>
  /** Runs a script in the frame with this address, out of the page's sight. */
  evaluateIn(page: PageView, frame: string, expression: string): Promise<unknown>
  close(): Promise<void>
}

interface LayerOptions {
  /** Answers a request with HTML. */
  page(request: IncomingMessage): string
  /** Files of the browser's own, by path. */
  files?: Record<string, string>
  contentScript?: string
  pageWorldScript?: string
}

const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="256" height="256"/></svg>'

/** Waits for a page's event and gives its arguments. */
export async function next<Name extends keyof PageEvents>(
  page: PageView,
  name: Name,
): Promise<PageEvents[Name]> {
  return (await nextEvent(page, name)) as PageEvents[Name]
}

export async function startLayer({ page, files = {}, ...scripts }: LayerOptions): Promise<Layer> {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-layer-'))
  const appFolder = join(folder, 'app')
  const all = { 'index.html': '<!doctype html><body></body>', 'icon.svg': ICON, ...files }
  for (const [path, text] of Object.entries(all)) {
    mkdirSync(dirname(join(appFolder, path)), { recursive: true })
    writeFileSync(join(appFolder, path), text)
  }

  const served: string[] = []
  const server = createServer((request, response) => {
    served.push(`${request.method} ${request.url}`)
    response.setHeader('Content-Type', 'text/html; charset=utf-8')
    response.setHeader('Cache-Control', 'no-store')
    response.end(`<!doctype html>${page(request)}`)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo

  const folders = { userDataPath: join(folder, 'profile'), appFolder }
  const engine = new Engine(folders)
  await engine.start()
  const platform = startPlatform(engine, { ...folders, scriptFolder: 'dist', ...scripts })

  async function openWindow(): Promise<NativeWindow> {
    const window = platform.windows.create({
      bounds: { x: 40, y: 40, width: 720, height: 540 },
      startRecord: () => startRecord(),
    })
    await nextEvent(window, 'loaded')
    return window
  }

  const window = await openWindow()

  async function evaluateIn({ live }: PageView, frame: string, expression: string): Promise<unknown> {
    const document = live?.frames.all().find(({ url }) => url === frame)
    return document && live?.frames.evaluate(document, expression)
  }

  return {
    ...platform,
    window,
    served,
    openWindow,
    site: `http://127.0.0.1:${port}`,
    otherSite: `http://localhost:${port}`,
    async open(url, options) {
      const view = platform.pages.create({ partition: 'persist:test', window, bounds: PAGE, ...options })
      view.attach(window)
      view.load(url)
      await next(view, 'did-finish-load')
      return view
    },
    press: (...keys) => xdotool('key', '--delay', 20, ...keys),
    evaluateIn,
    async click(page, point, { frame = page.url, button = 1 } = {}) {
      const { bounds, contentSize } = window
      const border = (bounds.width - contentSize.width) / 2
      const x = bounds.x + border + PAGE.x + point.x
      const y = bounds.y + border + PAGE.y + point.y
      await movePointerInto(expression => evaluateIn(page, frame, expression), { x, y })
      clickMouse(button)
    },
    async close() {
      await within('the end of the engine', platform.engine.quit())
      server.closeAllConnections()
      server.close()
      removeFolder(folder)
    },
  }
}
