import { randomUUID } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { isWebAddress } from '../../ext/addresses.ts'
import type { Anchor } from '../../messages/extensions.ts'
import type { KeyInput } from '../../messages/tabs/pageEvents.ts'
import { swallow } from '../../platform/debug.ts'
import type { PagePlace } from '../../platform/extensions/contexts.ts'
import type { ExtensionWindow } from '../../platform/extensions/hostPage.ts'
import type { Line } from '../../platform/extensions/line.ts'
import { idFromUrl } from '../../platform/extensions/shared/wire.ts'
import { coverStandIn, documentsIn } from '../../platform/extensions/tabPage.ts'
import type { FrameDocument, ScriptedDocument } from '../../platform/pages/frames.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { typingInPages } from '../../platform/pages/remote/typing.ts'
import { windowManager } from '../../platform/services/windowManager.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { afterLastWindow } from '../startup/quit.ts'
import { asRecord } from '../util/json.ts'
import { openTabInWindow } from '../windows/createWindow.ts'
import { windows } from '../windows/windows.ts'
import { hasPermission } from './api/access.ts'
import type { Methods } from './api/caller.ts'
import { selectedTab } from './api/tabList.ts'
import { type Extension, extensions, loadedExtension, perExtension } from './extension.ts'
import { addError } from './runState.ts'
import { engine } from './services.ts'

/** What shows a page of an extension, or in the case of "offscreen" only runs it. */
interface Surface {
  kind: 'popup' | 'tab' | 'window' | 'offscreen' | 'frame'
  ext: Extension
  /** The browser window that it is part of. */
  win?: NativeWindow
  page?: PageView
  onStarted?(line: Line): void
  /** With `isAsked` unsaved work in a tab or window goes only once the user has agreed. */
  close(options?: { isAsked: boolean }): void
  setSize?(width: number, height: number): void
  setTitle?(title: string): void
  setAddress?(url: string): void
}

const WINDOW_SIZE = { width: 900, height: 700 }
const ANSWER_LIMIT = 1000

/** By a name that no page can guess. */
const surfaces = new Map<string, Surface>()
const places = new WeakMap<Line, PagePlace>()
const covers = new WeakMap<FrameDocument, () => void>()
const anchors = new Map<string, Anchor>()
const keyedWindows = perExtension(() => new Map<string, Promise<ExtensionWindow>>())
let popup: { name: string; surface: Surface } | undefined

export function surfaceOf(line: Line): Surface | undefined {
  const surface = surfaces.get(places.get(line)?.name ?? '')
  return surface?.ext.id === line.extensionId ? surface : undefined
}

/** Only the page itself speaks for its surface, and no frame inside it. */
export const ownSurface = (line: Line): Surface | undefined =>
  places.get(line)?.isTop ? surfaceOf(line) : undefined

export const frameIdOf = (line: Line): string | undefined => places.get(line)?.frameId

export function pageOpened(line: Line, place: PagePlace): void {
  places.set(line, place)
  const { win } = surfaceOf(line) ?? {}
  line.onEnd(() => win?.setGuestFocus(line, false))
}

export const pageStarted = (line: Line): void => ownSurface(line)?.onStarted?.(line)

/** It closes with its extension. Gives what forgets it. */
function add(name: string, surface: Surface): () => void {
  surfaces.set(name, surface)
  surface.ext.once('unloaded', surface.close)
  return () => {
    surfaces.delete(name)
    surface.ext.off('unloaded', surface.close)
  }
}

const readsClipboard = (ext: Extension) => hasPermission(ext, 'clipboardRead')

export const rememberAnchor = (id: string, anchor: Anchor): void => void anchors.set(id, anchor)

export function popupClosed(name: string): void {
  if (popup?.name === name) popup.surface.close()
}

/** What the popup itself has opened, such as a file chooser, does not close it. Where nobody can tell, it stays too. */
export async function popupLeft(win: NativeWindow): Promise<void> {
  const left = popup
  if ((await windowManager.isActive(win).catch(swallow)) === false && popup === left) left?.surface.close()
}

export const refuseQuestions = (win: NativeWindow): Promise<void> => engine.contexts.refuseQuestions(win)

/** There is one popup in the whole program. It hangs where the extension's button was last clicked. */
export async function openPopup(win: NativeWindow, ext: Extension, path: string): Promise<void> {
  try {
    const url = ext.addressOf(path)
    await stat(ext.fileOf(decodeURIComponent(new URL(url).pathname)))
    await Promise.all([engine.contexts.serveFramesOf(win), ext.hearsPages()])
    popup?.surface.close()
    const name = randomUUID()
    const surface: Surface = {
      kind: 'popup',
      ext,
      win,
      onStarted: line => line.tell('page.followSize'),
      setSize: (width, height) => win.send('extensions:sizePopup', { name, width, height }),
      close() {
        forget()
        popup = undefined
        win.send('extensions:closePopup', name)
      },
    }
    const forget = add(name, surface)
    popup = { name, surface }
    win.send('extensions:openPopup', {
      name,
      title: ext.name,
      url,
      readsClipboard: readsClipboard(ext),
      anchor: anchors.get(ext.id),
    })
  } catch (error) {
    addError(ext.id, `The popup could not load: ${(error as Error).message}`, 'popup')
  }
}

/** `title` is for a page that has none. */
async function openExtensionWindow(
  ext: Extension,
  path: string,
  title: string,
  size = WINDOW_SIZE,
): Promise<ExtensionWindow> {
  const url = ext.addressOf(path)
  const name = randomUUID()
  const opening = Promise.all([ext.held, ext.hearsPages()]).then(([{ hostPage }]) =>
    hostPage.openWindow(url, size, name),
  )
  const forget = add(name, {
    kind: 'window',
    ext,
    onStarted: line => line.tell('page.name', title),
    close: options => void opening.then(opened => opened.close(options), swallow),
  })
  function onClosed(): void {
    forget()
    if (windows.count() === 0) afterLastWindow()
  }
  opening.then(opened => opened.closed).then(onClosed, onClosed)
  return opening
}

/** Settles when the page has loaded. `onClosed` is told when it has closed since. */
export async function openOffscreen(ext: Extension, path: string, onClosed: () => void): Promise<Surface> {
  const url = ext.addressOf(path)
  const name = randomUUID()
  const opening = ext.held.then(({ openPage }) => openPage(url, name))
  const surface: Surface = {
    kind: 'offscreen',
    ext,
    close() {
      forget()
      onClosed()
      opening.then(page => page.close(), swallow)
    },
  }
  const forget = add(name, surface)
  opening.catch(forget)
  await opening
  return surface
}

/** Of the windows with one key, such as "options", an extension has one at most. */
export async function showExtensionWindow(
  ext: Extension,
  key: string,
  path: string,
  title: string,
  size?: typeof WINDOW_SIZE,
): Promise<ExtensionWindow> {
  const open = keyedWindows(ext)
  if (open.has(key)) {
    const shown = await open.get(key)!
    shown.focus()
    return shown
  }
  const opening = openExtensionWindow(ext, path, title, size)
  const forget = () => open.delete(key)
  open.set(key, opening)
  opening.then(opened => opened.closed).then(forget, forget)
  return opening
}

/** A tab has loaded the stand-in of an extension's page. */
export function showInTab(page: PageView, standIn: FrameDocument): void {
  const ext = loadedExtension(idFromUrl(standIn.url))
  if (!ext || !page.live) return
  const name = randomUUID()
  const { window } = page.live.guest
  const isReady = Promise.all([engine.contexts.serveFramesOf(window), ext.hearsPages()])
  const cover = coverStandIn(page, standIn, isReady, { name, readsClipboard: readsClipboard(ext) })
  const forget = add(name, {
    kind: 'tab',
    ext,
    page,
    win: window,
    setTitle: cover.setTitle,
    setAddress: cover.setAddress,
    onStarted(line) {
      if (line.url.startsWith(ext.url)) cover.setAddress(line.url)
      line.tell('page.followTitle')
      const tellWhetherShown = () => line.tell('page.isShown', page.window !== undefined)
      tellWhetherShown()
      for (const event of ['shown', 'hidden'] as const) {
        page.on(event, tellWhetherShown)
        line.onEnd(() => page.off(event, tellWhetherShown))
      }
    },
    close: ({ isAsked } = { isAsked: false }) => void page.emit('close-requested', { isAsked }),
  })
  covers.set(standIn, () => {
    forget()
    cover.remove()
  })
}

/** The lines of the pages on such surfaces, and of the frames in them. */
function linesOn(isMeant: (surface: Surface) => boolean): Line[] {
  const lines = [...extensions.values()].flatMap(ext => [...ext.lines])
  return lines.filter(line => {
    const surface = surfaceOf(line)
    return surface !== undefined && isMeant(surface)
  })
}

/** Whether a page on such a surface, or a frame in it, would ask before it is left. */
async function wouldAsk(isMeant: (surface: Surface) => boolean): Promise<boolean> {
  const answers = await Promise.all(linesOn(isMeant).map(line => line.ask('page.hasUnsavedWork')))
  return answers.includes(true)
}

const isCoverOf = (page: PageView) => (surface: Surface) => surface.kind === 'tab' && surface.page === page

export const hasUnsavedWork = (page: PageView): Promise<boolean> => wouldAsk(isCoverOf(page))

export async function coverDocuments(page: PageView): Promise<ScriptedDocument[]> {
  const line = linesOn(isCoverOf(page)).find(ownSurface)
  return line ? documentsIn(places.get(line)!.session) : []
}

/** A page that hangs must not keep the program from ending. */
export const hasUnsavedWindow = (): Promise<boolean> =>
  withinLimit(
    wouldAsk(({ kind }) => kind === 'window'),
    ANSWER_LIMIT,
    false,
  )

const framesIn = new WeakMap<PageView, Map<Extension, string>>()

/** A site shows a page of the extension. All such pages of a tab have one place. */
export function serveInFrame(page: PageView, { session, url }: FrameDocument): void {
  const ext = loadedExtension(idFromUrl(url))
  if (!ext || !page.live) return
  const names = framesIn.get(page) ?? new Map<Extension, string>()
  framesIn.set(page, names)
  if (!names.has(ext)) {
    const name = randomUUID()
    const forget = add(name, { kind: 'frame', ext, page, win: page.live.guest.window, close: () => forget() })
    names.set(ext, name)
    page.once('destroyed', forget)
  }
  engine.contexts.serveFramedPage(session, names.get(ext)!)
}

export const removeFromTab = (standIn: FrameDocument): void => covers.get(standIn)?.()

/** No page of an extension gets a window of the engine's: sites open as tabs. */
function openLink(ext: Extension, url: string): void {
  if (url.startsWith(ext.url)) openExtensionWindow(ext, url, 'Extension page').catch(swallow)
  else if (isWebAddress(url)) openTabInWindow(url)
}

function toKeyInput(input: unknown): KeyInput {
  const { key, code, alt, shift, control, meta, isAutoRepeat } = asRecord(input)
  const held = { alt: alt === true, shift: shift === true, control: control === true, meta: meta === true }
  return {
    type: 'keyDown',
    key: String(key),
    code: String(code),
    isAutoRepeat: isAutoRepeat === true,
    at: Date.now(),
    ...held,
  }
}

/** What the layer's script in an extension's page reports. */
export const pageMethods: Methods = {
  'page.open': ({ ext }, url) => openLink(ext, String(url)),
  'page.leave'({ ext, line }, url) {
    const { page } = ownSurface(line) ?? {}
    if (page && isWebAddress(url)) page.load(url)
    else openLink(ext, String(url))
  },
  'page.moved': ({ ext, line }, url) => ownSurface(line)?.setAddress?.(ext.addressOf(String(url))),
  'page.title': ({ line }, title) => ownSurface(line)?.setTitle?.(String(title)),
  'page.size': ({ line }, width, height) =>
    ownSurface(line)?.setSize?.(Number(width) || 0, Number(height) || 0),
  'page.close': ({ line }) => ownSurface(line)?.close({ isAsked: true }),
  'page.escape': ({ line }) => surfaceOf(line)?.kind === 'popup' && surfaceOf(line)?.close(),
  'page.key'({ line }, input) {
    const { kind, win, page: own } = surfaceOf(line) ?? {}
    // The browser's shortcuts are meant for the tab behind a popup.
    const page = kind === 'popup' ? selectedTab(win)?.page : own
    // Keys come only to a page that is shown and has the keyboard.
    if (page?.window && win?.isFocused) page.emit('before-input-event', toKeyInput(input))
  },
  'page.typing'({ line }) {
    const { win } = surfaceOf(line) ?? {}
    if (win) typingInPages(win).noteKeyInExtension()
  },
  'page.composition'({ line }, isOpen) {
    const { win } = surfaceOf(line) ?? {}
    if (win) typingInPages(win).noteComposition(isOpen === true)
  },
  'page.press'({ line }, at) {
    const { kind, page } = surfaceOf(line) ?? {}
    if (kind !== 'tab') return
    page?.live?.guest.command('takeKeyboard', Number(at))
    page?.emit('input-event', { type: 'mouseDown', at: Number(at) })
  },
  'page.focus'({ line }, hasFocus) {
    const { kind, page, win } = surfaceOf(line) ?? {}
    // First: a window that has come to the front gives the keyboard to its page unless the user needs it elsewhere.
    if (hasFocus === true && kind === 'tab') page?.live?.guest.command('coverFocused')
    win?.setGuestFocus(line, hasFocus === true)
    if (hasFocus === true) page?.emit('focus')
  },
}
