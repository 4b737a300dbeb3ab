import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isExtensionAddress } from '../../ext/addresses.ts'
import type { Area, Capture, Size } from '../../messages/tools.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { writeClipboard } from '../../platform/services/clipboard.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { getView } from '../tabs/viewManager.ts'
import { fitForModel, openPicture, type Picture, readPicture, toPicture } from '../util/pictures.ts'
import { askPDFViewer } from '../viewers/pdfViewer.ts'
import { outwaitTyping } from '../windows/attention.ts'
import { showSaveDialog } from '../windows/dialogs.ts'
import { downloadsFolder } from '../windows/fileChooser.ts'
import { areaInPicture, pngFileName, pngFromDataUrl } from './screenshotRules.ts'

/** In CSS pixels. */
const MAX_PAGE_HEIGHT = 16_384
const SHOWN_QUALITY = 92
const HIDDEN = 'The page is hidden right now. Close the open panel and try again.'

interface Screenshot extends Picture {
  id: number
  room: Size
  isPrivate: boolean
  /** The page may have hidden it again by the time that the picture is sent. */
  showsPassword: boolean
}

/** A window has one screenshot dialog, and so one picture. */
const held = new WeakMap<NativeWindow, Screenshot>()
let lastId = 0

export function tabContentsById(tabId: string): PageView {
  const page = getView(tabId)
  if (!page || page.isDestroyed) throw new Error('That tab has no loaded page.')
  if (isExtensionAddress(page.url)) throw new Error("An extension's page can't be captured or sent.")
  return page
}

/** A page that can't be searched for passwords may well show one. */
const secretRevealed = async (page: PageView) =>
  (await page.remote.passwords().catch(swallow))?.isRevealed ?? true

function screenshotOf(window: NativeWindow, id: number): Screenshot {
  const screenshot = held.get(window)
  if (screenshot?.id !== id) throw new Error('The screenshot is gone. Take it again.')
  return screenshot
}

async function hold(window: NativeWindow, taken: Omit<Screenshot, 'id'>, note = ''): Promise<Capture> {
  const { png, width, height, room } = taken
  const shown = await (await openPicture(png))
    .resize({ ...room, fit: 'inside', withoutEnlargement: true })
    .webp({ quality: SHOWN_QUALITY, effort: 0 })
    .toBuffer()
  const id = ++lastId
  held.set(window, { ...taken, id })
  return { id, width, height, note, dataUrl: `data:image/webp;base64,${shown.toString('base64')}` }
}

async function captureVisible(page: PageView): Promise<{ png: Buffer; note?: string }> {
  const png = await page.remote.picture()
  if (!png) throw new Error(HIDDEN)
  return { png }
}

async function captureFull(page: PageView): Promise<{ png: Buffer; note?: string }> {
  await askPDFViewer(page, 'beginPicture', MAX_PAGE_HEIGHT)
  const { png, pageHeight } = await page.remote
    .wholePicture(MAX_PAGE_HEIGHT)
    .catch(error => {
      throw new Error('The page could not be captured.', { cause: error })
    })
    .finally(() => askPDFViewer(page, 'endPicture'))
  if (pageHeight <= MAX_PAGE_HEIGHT) return { png }
  return { png, note: `Page cut at ${MAX_PAGE_HEIGHT} px (it is ${pageHeight} px tall).` }
}

export async function capture(
  { tabId, mode, room }: { tabId: string; mode: string; room: Size },
  window: NativeWindow,
): Promise<Capture> {
  const start = performance.now()
  const page = tabContentsById(tabId)
  if (mode !== 'visible' && mode !== 'full') throw new Error('Unknown capture mode.')
  if (!page.window) throw new Error(HIDDEN)
  const wasRevealed = await secretRevealed(page)
  const { png, note } = await (mode === 'full' ? captureFull(page) : captureVisible(page))
  const showsPassword = wasRevealed || (await secretRevealed(page))
  const taken = { ...(await readPicture(png)), room, isPrivate: page.isPrivate, showsPassword }
  const shown = await hold(window, taken, note)
  return { ...shown, isUnexpected: await outwaitTyping(window, start) }
}

export async function crop(
  { id, rect, viewWidth }: { id: number; rect: Area; viewWidth: number },
  window: NativeWindow,
): Promise<Capture> {
  const whole = screenshotOf(window, id)
  const area = areaInPicture(whole, rect, viewWidth)
  return hold(window, { ...whole, ...(await toPicture((await openPicture(whole.png)).extract(area))) })
}

export async function copy({ id }: { id: number }, window: NativeWindow): Promise<{ ok: true }> {
  await writeClipboard(window, { png: screenshotOf(window, id).png })
  return { ok: true }
}

export async function save(
  wanted: ({ id: number } | { dataUrl: string }) & { suggestedName: string },
  window: NativeWindow,
): Promise<{ path: string } | { canceled: true }> {
  const { png } = 'id' in wanted ? screenshotOf(window, wanted.id) : await pngFromDataUrl(wanted.dataUrl)
  const path = await showSaveDialog({
    parent: window,
    defaultPath: join(await downloadsFolder(), pngFileName(wanted.suggestedName)),
    filters: [{ name: 'PNG image', extensions: ['png'] }],
  })
  if (!path) return { canceled: true }
  await writeFile(path, png)
  return { path }
}

/** The one way on which a screenshot gets to a model. */
export async function forModel(page: PageView, id: number, window: NativeWindow) {
  const screenshot = screenshotOf(window, id)
  if (page.isPrivate || screenshot.isPrivate)
    throw new Error('Screenshots of private tabs are not sent to the agent.')
  if (screenshot.showsPassword || (await secretRevealed(page)))
    throw new Error('Not sent: a filled password on this page is shown as plain text.')
  const { png, note } = await fitForModel(screenshot)
  return { png: png.toString('base64'), note }
}

export async function modelImage({ tabId, id }: { tabId: string; id: number }, window: NativeWindow) {
  const { png, note } = await forModel(tabContentsById(tabId), id, window)
  return { dataUrl: `data:image/png;base64,${png}`, note }
}

export function drop({ id }: { id: number }, window: NativeWindow): void {
  if (held.get(window)?.id === id) held.delete(window)
}
