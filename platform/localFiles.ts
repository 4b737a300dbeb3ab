import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { contentType } from './files.ts'
import { toSinglePage } from './pages/snapshot.ts'
import type { Verdict } from './requests.ts'

/**
 * Files of this computer are `file:` addresses for everything above the layer. The engine shows none in a tab, so
 * they come from a reserved host of their own.
 */
const ENGINE_ORIGIN = 'https://file.zuli.invalid'
const FILE = 'file://'

export const LOCAL_ADDRESSES = `${ENGINE_ORIGIN}/*`

export const isLocalAddress = (url: string): boolean => url.startsWith(`${ENGINE_ORIGIN}/`)

export const toLocalAddress = (url: string): string =>
  url.startsWith(`${FILE}/`) ? ENGINE_ORIGIN + url.slice(FILE.length) : url

export const fromLocalAddress = (url: string): string => FILE + url.slice(ENGINE_ORIGIN.length)

/**
 * Each page is an origin of its own, as local pages are in every browser: one that was sent by mail must not read
 * the files beside it.
 */
const ALONE =
  'sandbox allow-downloads allow-forms allow-modals allow-popups allow-popups-to-escape-sandbox allow-scripts'

export async function serveLocalFile(engineAddress: string): Promise<Verdict> {
  try {
    const file = fileURLToPath(fromLocalAddress(engineAddress).replace(/[?#].*$/, ''))
    const content = await readFile(file)
    // The engine shows archives of pages only from the disk itself.
    const isArchive = /\.mht(ml)?$/i.test(file)
    const body = isArchive ? Buffer.from(toSinglePage(content.toString())) : content
    const type = isArchive ? 'text/html' : contentType(file)
    const isPage = /html|svg|xml/.test(type)
    return {
      action: 'answer',
      status: 200,
      headers: {
        'Cache-Control': 'no-store',
        'Content-Type': type.replace('text/html; charset=utf-8', 'text/html'),
        ...(isPage && { 'Content-Security-Policy': ALONE }),
      },
      body,
    }
  } catch {
    return { action: 'missing' }
  }
}
