import { join } from 'node:path'
import type { OpenDialogOptions } from '../messages/windows/windows.ts'
import { swallow } from './debug.ts'
import type { Engine } from './engine/engine.ts'
import { createInternalPages, type InternalPages, RESERVED_ADDRESSES } from './internalPages.ts'
import type { PageContext } from './pages/context.ts'
import { toolsWindows } from './pages/devTools.ts'
import { type BoundKey, hostPages, type PageHost } from './pages/host.ts'
import type { PageView } from './pages/pageView.ts'
import { createRequestPipeline, type RequestPipeline } from './requests.ts'
import { commandNames, raiseReservedKeys, takeKeysFromDisplay } from './reservedKeys.ts'
import { createEngineHelper, type EngineHelper } from './services/engineHelper.ts'
import { hearExtensionEvents } from './services/extensionEvents.ts'
import { answerFileInputs, type ChooseFiles } from './services/fileInput.ts'
import { createNativeTheme, type NativeTheme } from './services/nativeTheme.ts'
import { hostWindows, type WindowHost } from './windows/host.ts'

export { StartError } from './engine/process.ts'

export interface Platform {
  engine: Engine
  windows: WindowHost
  requests: RequestPipeline
  internalPages: InternalPages
  pages: PageHost
  theme: NativeTheme
  helper: EngineHelper
}

export interface PlatformOptions {
  /** The profile's folder. */
  userDataPath: string
  /** The folder with the interface's files. */
  appFolder: string
  /** The folder with the layer's own page scripts. */
  scriptFolder: string
  /** The program's script for every frame of every page. */
  contentScript?: string
  /** Likewise, but in the world of the page's own scripts. */
  pageWorldScript?: string
  /** Asked of every address that a page shows or is to show; nothing for one that stands for itself. */
  originalOf?: PageContext['originalOf']
  /** No page sees these presses: they raise "reservedKey" on their window, whatever has the keyboard there. */
  reservedKeys?: readonly BoundKey[]
  /** Lets the user choose files for a frame of a page, which need not be shown. */
  chooseFiles?(wanted: OpenDialogOptions, page: PageView, frameId: string): Promise<string[]>
}

/** The running engine and all that hangs on it. A program has one; it is there from `startPlatform` on. */
export let platform: Platform

/** Makes all that hangs on an engine, which may still be starting: what it is asked for waits. */
export function startPlatform(engine: Engine, options: PlatformOptions): Platform {
  const { reservedKeys = [] } = options
  const windows = hostWindows(engine, join(options.scriptFolder, 'inWindow.js'))
  const requests = createRequestPipeline(engine)
  const eventFolder = join(options.userDataPath, 'engine', 'events')
  const events = hearExtensionEvents(engine, eventFolder, commandNames(reservedKeys))
  raiseReservedKeys(engine, windows, events, reservedKeys)
  events.on('windowFocus', id => {
    const front = windows.withEngineId(id)
    front?.emit('front')
    for (const page of pages.all()) page.followWindow(page.window !== undefined && page.window === front)
  })
  const internalPages = createInternalPages(options.appFolder)
  requests.use('internalPages', internalPages.step, RESERVED_ADDRESSES)
  const { scriptFolder, contentScript = '', pageWorldScript = '', chooseFiles, userDataPath } = options
  const { originalOf = () => undefined } = options
  const theme = createNativeTheme(windows, toolsWindows)
  const pages = hostPages({
    engine,
    windows,
    requests,
    internalPages,
    scriptFolder,
    contentScript,
    pageWorldScript,
    originalOf,
    onSession(session) {
      theme.applyTo(session)
      if (!chooseFiles) return
      // A program that drives the page chooses its files itself.
      const isForUser = (frameId: string): boolean => !pages.withFrame(frameId)?.remote.isDriven
      const choose: ChooseFiles = async (wanted, frameId) => {
        const page = pages.withFrame(frameId)
        // One that stood still when it asked may have been closed since.
        return page ? chooseFiles(wanted, page, frameId) : []
      }
      answerFileInputs(session, choose, isForUser).catch(swallow)
    },
  })
  // Before it shows a page the start has more urgent work.
  pages.onCreate(page =>
    page.on('did-stop-loading', () => {
      if (page.window) takeKeysFromDisplay(page.window, reservedKeys).catch(swallow)
    }),
  )
  const helper = createEngineHelper(engine, join(userDataPath, 'engine', 'helper'))
  platform = { engine, windows, requests, internalPages, pages, theme, helper }
  return platform
}
