import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isForOtherProgram } from '../addresses.ts'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { BoundKey } from '../inPage/wire.ts'
import { type InternalPages, namesReservedHost } from '../internalPages.ts'
import { isHeldAddress } from '../inWindow/guestWire.ts'
import type { Session } from '../protocol/session.ts'
import type { RequestPipeline } from '../requests.ts'
import { windowManager } from '../services/windowManager.ts'
import type { WindowHost } from '../windows/host.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import type { PageContext } from './context.ts'
import { keepFeatures } from './featurePolicy.ts'
import { keepInside } from './fence.ts'
import { FileNames } from './fileNames.ts'
import type { FrameStep } from './frameSteps.ts'
import type { Frames } from './frames.ts'
import { type Initiators, trackInitiators } from './initiators.ts'
import { keepLivePages } from './livePage.ts'
import { type PageOptions, PageView } from './pageView.ts'
import { overridePermissions, type PermissionOverrides } from './permissionOverrides.ts'
import { type PageQuestions, Questions } from './questions.ts'
import { listGuests } from './targets.ts'
import type { ScriptWorlds } from './worlds.ts'

export type { BoundKey } from '../inPage/wire.ts'

const NEVER = new Promise<undefined>(() => {})

export interface PageHost {
  create(options: PageOptions): PageView
  /**
   * Lends a page that nobody sees, for work that needs the cookies or the storage of a partition. It ends with the
   * work, and so does a private partition that has no other page.
   */
  withHiddenPage: PageContext['withHiddenPage']
  all(): PageView[]
  /** Told of every page from now on, before its first event. */
  onCreate(listener: (page: PageView) => void): void
  /** Told how the frames of all pages load. */
  onFrameStep(listener: (page: PageView, step: FrameStep) => void): void
  addWorld: ScriptWorlds['add']
  /** The pages that a window shows. */
  shownIn(window: NativeWindow): PageView[]
  /** The page of the frame that a request names. */
  withFrame(frameId: string): PageView | undefined
  /** Calls back once when the document that a request names is gone. Gives what prevents that. */
  onceLeft: Frames['onceLeft']
  /** Whose request it is; for steps of the request pipeline. */
  initiatorOf: Initiators['of']
  /** Whether a page shows the answer to a form that was posted: its address alone would give another. */
  wasPosted: Initiators['wasPosted']
  /** When a page's scripts last sent something to each origin, which can have been what the user typed. */
  sendings: Initiators['sendings']
  /** Whether a page asks for the address because of what the user did in it, also if its server has taken long. */
  isUsersDoing: Initiators['isUsersDoing']
  /** A page's process uses pictures and scripts again without a request. After this, the pipeline is asked anew. */
  forgetHeldFiles(): void
  /** Answers a question of pages. */
  answer<Name extends keyof PageQuestions>(name: Name, handler: PageQuestions[Name]): void
  setPermission: PermissionOverrides['set']
  /** The pages see these presses, but do nothing with them that they would do by themselves. */
  setBoundKeys(keys: readonly BoundKey[]): void
}

export interface PageHostOptions {
  engine: Engine
  windows: WindowHost
  requests: RequestPipeline
  internalPages: InternalPages
  /** The folder with the layer's own page scripts. */
  scriptFolder: string
  /** The program's script for every frame of every page. */
  contentScript: string
  /** Likewise, but in the world of the page's own scripts. */
  pageWorldScript: string
  originalOf: PageContext['originalOf']
  /** Told of every protocol session of a page, for services that reach into pages. */
  onSession?(session: Session): void
}

/** Makes the pages of tabs. Make the host after the request pipeline, which holds only in documents that follow. */
export function hostPages(options: PageHostOptions): PageHost {
  const { engine, windows, requests, internalPages, scriptFolder, contentScript, pageWorldScript } = options
  const { onSession = () => {} } = options
  const readScript = (name: string) => readFileSync(join(scriptFolder, name), 'utf8')
  const pages = new Set<PageView>()
  const owners: PageContext['owners'] = new Map()
  const withFrame = (frameId: string) => {
    const owner = owners.get(frameId)
    return owner && owner.page.live?.frames === owner.frames ? owner.page : undefined
  }
  const initiators = trackInitiators(engine, pages, withFrame)
  const targets = listGuests(engine)
  const scripts = {
    isolated: `${readScript('inPage.js')}\n${contentScript}`,
    pageWorld: `${readScript('pageWorld.js')}\n${pageWorldScript}`,
  }
  const sessions = new Set<Session>()
  const livePages = keepLivePages(engine, targets, internalPages, scripts, session => {
    sessions.add(session)
    session.onEnd(() => sessions.delete(session))
    initiators.watch(session)
    onSession(session)
  })
  const questions = new Questions()
  const creationListeners: ((page: PageView) => void)[] = []
  const watched = new WeakSet<NativeWindow>()

  const shownIn = (window: NativeWindow) => [...pages].filter(page => page.window === window)

  const context: PageContext = {
    engine,
    targets,
    livePages,
    originalOf: options.originalOf,
    mayBePosted: initiators.mayBePosted,
    questions,
    permissionOverrides: overridePermissions(engine),
    sandboxedScript: readScript('inPageSandboxed.js'),
    findScript: readScript('inPageFind.js'),
    owners,
    departures: new Map(),
    fileNames: new FileNames(),
    fences: new Map(),
    frameListeners: new Set(),

    create(pageOptions, make) {
      requests.start()
      context.welcome(pageOptions.window)
      const page = new PageView(context, pageOptions, make)
      pages.add(page)
      for (const listener of creationListeners) listener(page)
      page.once('destroyed', () => pages.delete(page))
      const { window } = pageOptions
      if (window.kind === 'window')
        page.once('did-stop-loading', () => {
          // The next new tab is likely to be of the same kind.
          livePages.prepare(window, page.partition, page.bounds)
          windowManager.findAhead(window).catch(swallow)
        })
      return page
    },

    async withHiddenPage(partition, work) {
      // Every page is an element of some window.
      const open = windows.all().filter(window => !window.isClosed)
      const window = open.find(({ kind }) => kind === 'window') ?? open[0]
      if (!window) throw new Error('No window is open.')
      const page = context.create({ partition, window })
      try {
        return await work(page)
      } finally {
        page.close()
      }
    },

    welcome(window) {
      if (watched.has(window)) return
      watched.add(window)
      window.on('control', isHeld => {
        for (const page of shownIn(window)) page.setControlHeld(isHeld)
      })
      window.onClose(async () => {
        // With the last window the pages end; else another one may show them.
        const mayComeBack = windows.all().length > 1
        await Promise.all([...pages].map(page => page.leave(window, mayComeBack)))
      })
    },
  }

  requests.use('fences', keepInside(context.fences))
  requests.use('newWindows', ({ frameId, url }) => {
    if (!isHeldAddress(url))
      return targets.mayOpenedLoad(frameId)?.then(mayLoad => (mayLoad ? undefined : { action: 'stay' }))
    targets.isAt(url, frameId)
    return NEVER
  })
  requests.use('initiators', initiators.note, ['*'])
  requests.use('leaving', request =>
    request.type === 'Document' ? context.departures.get(request.frameId)?.judge(request) : undefined,
  )
  requests.onFailure((request, reason) =>
    context.departures.get(request.frameId)?.judgeFailure(request, reason),
  )
  requests.onRedirect((url, frameId) => {
    // A frame that leaves one of our pages by a link still has that page's rights.
    if (namesReservedHost(url)) return false
    if (!isForOtherProgram(url)) return true
    const page = withFrame(frameId)
    if (page) questions.ask('otherApplication', undefined, page, url)
    return false
  })
  requests.onDocument((headers, frameId, networkId) => {
    const departure = context.departures.get(frameId)
    if (departure) departure.isAtServer = false
    const named = context.fileNames.restore(headers, networkId)
    return keepFeatures(named ?? headers, withFrame(frameId)?.isPrivate ?? false) ?? named
  })

  return {
    create: pageOptions => context.create(pageOptions),
    withHiddenPage: context.withHiddenPage,
    all: () => [...pages],
    onCreate: listener => void creationListeners.push(listener),
    onFrameStep: listener => void context.frameListeners.add(listener),
    addWorld: livePages.addWorld,
    shownIn,
    withFrame,
    onceLeft: (frameId, callBack) => owners.get(frameId)?.frames.onceLeft(frameId, callBack) ?? (() => {}),
    initiatorOf: initiators.of,
    wasPosted: initiators.wasPosted,
    sendings: initiators.sendings,
    isUsersDoing: initiators.isUsersDoing,
    forgetHeldFiles() {
      for (const session of sessions) {
        // Switching the cache off empties the one in memory; the one on disk lies behind the pipeline.
        session.tell('Network.setCacheDisabled', { cacheDisabled: true })
        session.tell('Network.setCacheDisabled', { cacheDisabled: false })
      }
    },
    answer: (name, handler) => questions.answer(name, handler),
    setPermission: context.permissionOverrides.set,
    setBoundKeys: livePages.setBoundKeys,
  }
}
