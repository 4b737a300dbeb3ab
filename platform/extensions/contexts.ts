import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { Session } from '../protocol/session.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { followQuestions } from './frameQuestions.ts'
import { Line, type LineHost, type LineKind, parseMessages } from './line.ts'
import { fromFramedAddress } from './shared/framedPages.ts'
import { BINDING, idFromUrl, RECEIVER } from './shared/wire.ts'

/** What shows a page of an extension: a frame of one of our windows, by its name, or a window of the engine's. */
export interface PagePlace {
  name: string | undefined
  /** False for a frame inside the page. */
  isTop: boolean
  frameId: string
  session: Session
}

export interface ConsoleError {
  extensionId: string
  kind: LineKind
  /** Of the worker or page that wrote it. */
  contextUrl: string
  message: string
  url: string
  line: number
}

export interface ContextHost extends LineHost {
  opened(line: Line, place: PagePlace): void
  logged(error: ConsoleError): void
}

export interface Contexts {
  /** Every worker of an extension that this says yes to gets a line from now on, until the engine ends. */
  serveWorkers(isWanted: (extensionId: string) => boolean): void
  hasWorker(extensionId: string): boolean
  /** Whether one of its workers has just written this error into its console. */
  hasLogged(extensionId: string, message: string): boolean
  /** For a target that is about to load a page of an extension. */
  servePage(session: Session, kind: LineKind, name?: string): Promise<unknown>
  /** For the frame of a site that has just got such a page. */
  serveFramedPage(session: Session, name: string): void
  /** Call it before the window shows its first frame with such a page. */
  serveFramesOf(window: NativeWindow): Promise<unknown>
  /** Call it before such a frame is hidden or removed. */
  refuseQuestions(window: NativeWindow): Promise<void>
  /** The extension whose worker or page makes a request. */
  ownerOf(frameId: string): string | undefined
  /** Whether a page of an extension that one of our windows shows has this frame in it, at any depth. */
  isFramed(frameId: string): boolean
}

interface Context {
  session: Session
  extensionId: string
  uniqueId: string
  frameId: string
  line?: Line
}

const REMEMBER_ERROR = 5000

const textOf = ({ value, description, type }: Protocol.Runtime.RemoteObject) =>
  description ?? String(value ?? type)

/** Lays lines into the places where the engine itself runs an extension. */
export function keepContexts(engine: Engine, script: string, host: ContextHost): Contexts {
  const owners = new Map<string, Context>()
  /** Known before a worker's context is: it may ask for something in its first line. */
  const workers = new Map<string, string>()
  const served = new WeakMap<Session, Promise<unknown>>()
  const framed = new WeakSet<Session>()
  const loggedByWorkers = new Set<string>()
  const innerFrames = new Set<Set<string>>()
  const refusals = new WeakMap<Session, () => Promise<void>>()

  /** A paused target answers some calls only once it runs, but keeps their order: nothing here waits. */
  function listen(
    session: Session,
    kind: LineKind,
    { targetId = '', name }: { targetId?: string; name?: string },
  ) {
    const contexts = new Map<number, Context>()
    const isFramed = kind === 'framed'
    let frameName = name

    function forget(id: number): void {
      const context = contexts.get(id)
      contexts.delete(id)
      if (context && owners.get(context.frameId) === context) owners.delete(context.frameId)
      context?.line?.end()
    }
    const forgetAll = () => [...contexts.keys()].forEach(forget)

    function log(id: number | undefined, message: string, url = '', line = -1): void {
      const context = contexts.get(id ?? -1) ?? contexts.values().next().value
      if (!context) return
      const { extensionId } = context
      if (kind === 'worker') {
        const logged = extensionId + message
        loggedByWorkers.add(logged)
        setTimeout(() => loggedByWorkers.delete(logged), REMEMBER_ERROR).unref()
      }
      host.logged({ extensionId, kind, contextUrl: context.line?.url ?? '', message, url, line: line + 1 })
    }

    session.on('Runtime.executionContextCreated', ({ context: { id, origin, uniqueId, auxData } }) => {
      const extensionId = idFromUrl(isFramed ? fromFramedAddress(origin) : origin)
      if (!extensionId || auxData?.isDefault === false) return
      forget(id)
      const context = { session, extensionId, uniqueId, frameId: auxData?.frameId ?? targetId }
      contexts.set(id, context)
      // The frame can show a site next, which must not find the binding.
      if (isFramed) session.tell('Runtime.addBinding', { name: BINDING, executionContextId: id })
      else owners.set(context.frameId, context)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => forget(executionContextId))
    session.on('Runtime.executionContextsCleared', forgetAll)
    session.on('Inspector.targetCrashed', forgetAll)
    session.onEnd(forgetAll)
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = contexts.get(executionContextId)
      if (name !== BINDING || !context) return
      for (const message of parseMessages(payload)) {
        if (context.line) context.line.receive(message)
        else if (message.type === 'hello') {
          const { extensionId, uniqueId: uniqueContextId, frameId } = context
          context.line = new Line({ extensionId, kind, url: String(message.url) }, host, messages =>
            session.send('Runtime.evaluate', {
              expression: `${RECEIVER}(${JSON.stringify(messages)})`,
              uniqueContextId,
            }),
          )
          // Its first page can't have changed the name yet.
          frameName ??= message.frameName
          host.opened(context.line, { name: frameName, isTop: message.isTop === true, frameId, session })
        }
      }
    })
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { executionContextId, text, exception, url, lineNumber, stackTrace } = exceptionDetails
      const what = exception ? textOf(exception).split('\n    at ')[0]! : ''
      const [frame] = stackTrace?.callFrames ?? []
      log(executionContextId, text.includes(what) ? text : `${text} ${what}`, url ?? frame?.url, lineNumber)
    })
    session.on('Runtime.consoleAPICalled', ({ type, args, executionContextId, stackTrace }) => {
      const [frame] = stackTrace?.callFrames ?? []
      if (type === 'error') log(executionContextId, args.map(textOf).join(' '), frame?.url, frame?.lineNumber)
    })
    // What the engine itself writes into the console, such as a script that the page's policy has refused.
    session.on('Log.entryAdded', ({ entry: { level, text, url, lineNumber } }) => {
      // A popup's field gets the keyboard from us, as its page is a frame to the engine.
      if (text.startsWith('Blocked autofocusing')) return
      if (level === 'error') log(undefined, text, url, lineNumber)
    })
    session.tell('Runtime.enable')
    if (isFramed) return
    session.tell('Log.enable')
    session.tell('Runtime.addBinding', { name: BINDING })
  }

  /** A site in one of its pages may show another of them, which would find the engine's own API. */
  function serveFrames(session: Session, isInWindow: boolean): Promise<unknown> {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = engine.session(sessionId)
      if (targetInfo.type === 'iframe') servePage(child, 'page', undefined, isInWindow).catch(swallow)
      child.tell('Runtime.runIfWaitingForDebugger')
    })
    const filter = [{ type: 'iframe' }, { type: 'worker' }, { type: 'worklet' }]
    const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }
    return session.send('Target.setAutoAttach', options)
  }

  function followFrames(session: Session): void {
    const frames = new Set<string>()
    innerFrames.add(frames)
    session.on('Page.frameAttached', ({ frameId }) => frames.add(frameId))
    session.onEnd(() => innerFrames.delete(frames))
  }

  function servePage(session: Session, kind: LineKind, name?: string, isInWindow = false): Promise<unknown> {
    listen(session, kind, { name })
    if (isInWindow) followFrames(session)
    session.tell('Page.enable')
    serveFrames(session, isInWindow).catch(swallow)
    return session.send('Page.addScriptToEvaluateOnNewDocument', { source: script })
  }

  return {
    servePage,
    isFramed: frameId => [...innerFrames].some(frames => frames.has(frameId)),
    ownerOf: frameId => owners.get(frameId)?.extensionId ?? workers.get(frameId),

    serveWorkers(isWanted) {
      // Holding new workers until they are attached would also hold every window that a tab's page opens.
      engine.browser.on('Target.targetCreated', async ({ targetInfo: { type, url, targetId } }) => {
        const extensionId = idFromUrl(url) ?? ''
        if (type !== 'service_worker' || !isWanted(extensionId)) return
        workers.set(targetId, extensionId)
        const worker = await engine.attach(targetId).catch(swallow)
        if (!worker) return
        worker.onEnd(() => workers.delete(targetId))
        listen(worker, 'worker', { targetId })
        // One that has stopped keeps its session, and waits for it at its next start.
        const resume = () => worker.tell('Runtime.runIfWaitingForDebugger')
        worker.on('Inspector.targetReloadedAfterCrash', resume)
        resume()
      })
    },

    serveFramedPage(session, name) {
      if (framed.has(session)) return
      framed.add(session)
      listen(session, 'framed', { name })
    },

    hasWorker: extensionId =>
      [...owners.values()].some(({ line }) => line?.kind === 'worker' && line.extensionId === extensionId),

    hasLogged: (extensionId, message) => loggedByWorkers.has(extensionId + message),

    serveFramesOf({ session }) {
      if (!served.has(session)) {
        served.set(session, serveFrames(session, true))
        refusals.set(
          session,
          followQuestions(session, frameId => owners.get(frameId)?.session),
        )
      }
      return served.get(session)!
    },

    refuseQuestions: async ({ session }) => refusals.get(session)?.(),
  }
}
