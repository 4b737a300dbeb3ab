import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { fromFramedAddress } from '../extensions/shared/framedPages.ts'
import { BINDING, type FromFrame, RECEIVER, type ToFrame, WORLD } from '../inPage/wire.ts'
import { fromEngineAddress, type InternalPages, isInternalAddress } from '../internalPages.ts'
import { evaluate } from '../protocol/evaluate.ts'
import type { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import { isFirstPage } from './guest.ts'

/** One document in a frame. A frame that loads another page gets another one, with a number of its own. */
export interface FrameDocument {
  readonly number: number
  readonly frameId: string
  readonly parentId: string | undefined
  readonly isMainFrame: boolean
  readonly session: Session
  readonly isInternal: boolean
  /** As the engine knows it, whatever the page says. */
  readonly origin: string
  /** In lower case and without parameters. */
  readonly contentType: string
  url: string
  /** The layer's script world in this document. */
  contextId?: number
}

/** What it takes to run a script in a document, and to know its place among others. */
export type ScriptedDocument = Pick<
  FrameDocument,
  'frameId' | 'parentId' | 'isMainFrame' | 'session' | 'contextId'
>

export interface FrameEvents {
  /** `isError` for the page that the engine shows in place of one that it could not load. */
  committed: [document: FrameDocument, isError: boolean, status: Promise<number>]
  /** The top frame's document came before anybody could listen, as that of a new window does. */
  found: FrameEvents['committed']
  /** Another address of the same document. */
  moved: [document: FrameDocument]
  message: [message: FromFrame, document: FrameDocument]
  /** A document came in that may run no scripts: the layer's answer questions there, but hear no events. */
  sandboxed: []
  /** Told before the frame's first request, and again with each of its documents. */
  added: [frameId: string]
  ended: [frameId: string]
  /** A frame from another site has brought a process of its own. */
  session: [session: Session]
  /** One of the page's own begins, and runs nothing before the listeners have returned. */
  worker: [session: Session]
}

const TAKE_UP_LIMIT = 300

let lastNumber = 0

/** Only inside a site does a page of an extension come from such an address. */
const addressIn = (url: string, parentId: string | undefined) =>
  parentId === undefined ? fromEngineAddress(url) : fromFramedAddress(fromEngineAddress(url))

const isErrorPage = ({ unreachableUrl }: Protocol.Page.Frame) => unreachableUrl !== undefined

/** The other end is a process that runs strangers' code: what it sends may be anything. */
function parse(payload: string): FromFrame | undefined {
  try {
    const message: unknown = JSON.parse(payload)
    return typeof message === 'object' && message && 'type' in message ? (message as FromFrame) : undefined
  } catch {
    return undefined
  }
}

export const callReceiver = (message: ToFrame) => `${RECEIVER}(${JSON.stringify(message)})`

/** Calls a function on a frame's element, in a world of the document that holds it. */
export async function callOnFrame(
  { session, contextId }: Pick<FrameDocument, 'session' | 'contextId'>,
  frameId: string,
  functionDeclaration: string,
  limit?: number,
): Promise<void> {
  const { backendNodeId } = await session.send('DOM.getFrameOwner', { frameId }, limit)
  const place = { backendNodeId, executionContextId: contextId }
  const { objectId } = (await session.send('DOM.resolveNode', place, limit)).object
  await session.send('Runtime.callFunctionOn', { objectId, functionDeclaration }, limit)
  session.tell('Runtime.releaseObject', { objectId: objectId! })
}

function addressOf({ url, urlFragment, unreachableUrl }: Protocol.Page.Frame): string {
  return unreachableUrl ?? url + (urlFragment ?? '')
}

/**
 * The frames of one guest, in all the processes that they are spread over, with the layer's scripts in each.
 *
 * The engine's script domain stays off: it would report every console line of every page, and some sites take it
 * for a robot. So a document's script world is asked for, and the line to it is laid, as the document comes in.
 */
export class Frames extends EventEmitter<FrameEvents> {
  readonly #engine: Engine
  readonly #mainFrameId: string
  readonly #source: () => string
  readonly #internalPages: InternalPages
  /** Told of the page's session and of those of its frames from other sites. */
  readonly #onSession: (session: Session) => void
  readonly #current = new Map<string, FrameDocument>()
  /** With their parents; also the frames that have no document yet. */
  readonly #known = new Map<string, string | undefined>()
  /** What each new document is told before its own scripts run. */
  readonly #standing = new Map<string, ToFrame>()
  readonly #installed = new Map<Session, Promise<string>>()
  /** What came from a document whose world is not known yet. */
  #unplaced: [session: Session, contextId: number, payload: string][] = []
  /** Messages that came before anybody took them. */
  #untaken: FrameEvents['message'][] | undefined = []

  constructor(
    engine: Engine,
    mainFrameId: string,
    internalPages: InternalPages,
    source: () => string,
    onSession: (session: Session) => void = () => {},
  ) {
    super()
    // Each part of a page waits for its next document, and so does every question of its frames.
    this.setMaxListeners(0)
    this.#engine = engine
    this.#mainFrameId = mainFrameId
    this.#source = () => [source(), ...[...this.#standing.values()].map(callReceiver)].join('\n;')
    this.#internalPages = internalPages
    this.#onSession = onSession
  }

  get main(): FrameDocument | undefined {
    return this.#current.get(this.#mainFrameId)
  }

  all(): FrameDocument[] {
    return [...this.#current.values()]
  }

  /** One for each process that the page is spread over. */
  sessions(): Session[] {
    return [...this.#installed.keys()]
  }

  ids(): string[] {
    return [this.#mainFrameId, ...this.#known.keys()]
  }

  /** Also of a frame that has no document yet. */
  parentOf(frameId: string): string | undefined {
    return this.#known.get(frameId)
  }

  byId(frameId: string): FrameDocument | undefined {
    return this.#current.get(frameId)
  }

  /** The document that events or messages gave this number, if its frame still shows it. */
  byNumber(number: number): FrameDocument | undefined {
    return this.all().find(document => document.number === number)
  }

  /** Calls back once when the frame is gone or shows another document, and so does its page. Gives what prevents that. */
  onceLeft(frameId: string, callBack: () => void): () => void {
    const isOf = (id: string) => id === frameId || id === this.#mainFrameId
    const onCommitted = (document: FrameDocument) => isOf(document.frameId) && end()
    const onEnded = (id: string) => isOf(id) && end()
    const stop = () => {
      this.off('committed', onCommitted)
      this.off('ended', onEnded)
    }
    const end = () => {
      stop()
      callBack()
    }
    this.on('committed', onCommitted)
    this.on('ended', onEnded)
    return stop
  }

  /** Puts the scripts into a session's frames, also those that are there already. Settles when all is in place. */
  async watch(session: Session, limit?: number): Promise<void> {
    session.on('Page.frameNavigated', ({ frame }) => this.#onNavigated(session, frame))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => this.#onMoved(frameId, url))
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A frame that goes on in another process is reported there.
      if (reason === 'remove') this.#remove(frameId)
    })
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      this.#know(frameId, parentFrameId)
      this.#internalPages.frameAdded(frameId, parentFrameId)
    })
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) this.#receive(session, executionContextId, payload)
    })
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const child = this.#engine.session(sessionId)
      if (targetInfo.type === 'iframe') {
        // A frame of a new window's first document can be there before us.
        this.watch(child)
          .then(() => (waitingForDebugger ? undefined : this.takeUp(child)))
          .catch(swallow)
      }
      if (targetInfo.type === 'worker') this.emit('worker', child)
      child.tell('Runtime.runIfWaitingForDebugger')
    })
    session.onEnd(() => {
      this.#installed.delete(session)
      for (const document of this.all()) if (document.session === session) this.#remove(document.frameId)
    })
    this.#onSession(session)
    this.emit('session', session)
    const installed = this.#install(session, true, limit)
    this.#installed.set(session, installed)
    await Promise.all([
      session.send('Page.enable', undefined, limit),
      installed,
      session.send(
        'Target.setAutoAttach',
        {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          // Workers wait for us too, whatever the filter says, and only an attached one can be let go.
          filter: [{ type: 'iframe' }, { type: 'worker' }, { type: 'worklet' }],
        },
        limit,
      ),
    ])
  }

  /** Takes up the documents that were there before the session. */
  async takeUp(session: Session): Promise<void> {
    const { frameTree } = await session.send('Page.getFrameTree')
    const lines: Promise<unknown>[] = []
    const visit = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): void => {
      if (!this.#current.has(frame.id)) {
        const document = this.#add(session, frame)
        const status = this.#connect(document)
        lines.push(status.catch(swallow))
        if (document.isMainFrame && !isFirstPage(document.url))
          this.emit('found', document, isErrorPage(frame), status)
      }
      childFrames.forEach(visit)
    }
    visit(frameTree)
    // A document whose next load has begun takes no more calls; one that hangs must not be waited for.
    await withinLimit(Promise.all(lines), TAKE_UP_LIMIT)
  }

  /** Takes the scripts anew for all documents to come, and tells those that are there what has changed. */
  renewScripts(change: ToFrame): void {
    for (const [session, installed] of this.#installed) {
      installed
        .then(identifier => session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }))
        .catch(swallow)
      this.#installed.set(session, this.#install(session, false))
    }
    // What this page was told for itself stands above what all pages are told.
    for (const document of this.all()) this.send(document, this.#standing.get(change.type) ?? change)
  }

  /** Tells all documents, and each new one too as long as the message stands under its name. */
  tellAll(name: string, message: ToFrame, isStanding: boolean): void {
    if (isStanding && this.#standing.get(name) === message) return
    if (isStanding) this.#standing.set(name, message)
    else this.#standing.delete(name)
    this.renewScripts(message)
  }

  send(document: FrameDocument, message: ToFrame): void {
    this.ask(document, message).catch(swallow)
  }

  /**
   * For what no other site may read. A call that meets a navigation is run in the next document, and there the number
   * of our world can be that of the page's own. No page can forge `location`.
   */
  sendPrivately(document: FrameDocument, message: ToFrame): void {
    const { origin } = document
    const guard = /^https?:/.test(origin) ? `location.origin === ${JSON.stringify(origin)} && ` : ''
    this.evaluate(document, guard + callReceiver(message)).catch(swallow)
  }

  /** Gives the answer of the script's receiver. */
  ask(document: FrameDocument, message: ToFrame, limit?: number): Promise<unknown> {
    return this.evaluate(document, callReceiver(message), limit)
  }

  /** Puts it to every document. One that hangs, such as a busy advertisement, answers nothing and holds up nobody. */
  askAll(what: ToFrame | ((document: FrameDocument) => ToFrame), limit?: number): Promise<unknown[]> {
    const message = (document: FrameDocument) => (typeof what === 'function' ? what(document) : what)
    return Promise.all(this.all().map(each => this.ask(each, message(each), limit).catch(swallow)))
  }

  /** Runs a script in the layer's world of a document. */
  async evaluate(
    { session, contextId }: ScriptedDocument,
    expression: string,
    limit?: number,
  ): Promise<unknown> {
    if (contextId === undefined) throw new Error('The page is not there yet')
    return evaluate(session, { expression, contextId }, limit)
  }

  /** Documents that are there already get the scripts only once. */
  async #install(session: Session, isFirst: boolean, limit?: number): Promise<string> {
    const { identifier } = await session.send(
      'Page.addScriptToEvaluateOnNewDocument',
      {
        worldName: WORLD,
        source: this.#source(),
        runImmediately: isFirst,
      },
      limit,
    )
    return identifier
  }

  #onNavigated(session: Session, frame: Protocol.Page.Frame): void {
    this.#removeFramesIn(frame.id)
    const document = this.#add(session, frame)
    this.emit('committed', document, isErrorPage(frame), this.#connect(document))
  }

  #know(frameId: string, parentId: string | undefined): void {
    this.#known.set(frameId, parentId)
    this.emit('added', frameId)
  }

  #add(session: Session, frame: Protocol.Page.Frame): FrameDocument {
    const isError = isErrorPage(frame)
    const document: FrameDocument = {
      number: ++lastNumber,
      frameId: frame.id,
      parentId: frame.parentId,
      isMainFrame: frame.id === this.#mainFrameId,
      session,
      isInternal: !isError && isInternalAddress(frame.url) && isInternalAddress(frame.securityOrigin),
      origin: frame.securityOrigin,
      contentType: frame.mimeType.toLowerCase(),
      url: addressIn(addressOf(frame), frame.parentId),
    }
    this.#know(frame.id, frame.parentId)
    this.#current.set(frame.id, document)
    this.#internalPages.committed(frame.id, isError ? '' : frame.url)
    return document
  }

  #onMoved(frameId: string, url: string): void {
    const document = this.#current.get(frameId)
    if (!document) return
    document.url = addressIn(url, document.parentId)
    this.emit('moved', document)
  }

  /** Lays the message line into a document; gives the status that the document was answered with. */
  async #connect(document: FrameDocument): Promise<number> {
    const { session, frameId } = document
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
      frameId,
      worldName: WORLD,
    })
    if (this.#current.get(frameId) !== document) return 0
    document.contextId = contextId
    for (const said of this.#unplaced.splice(0)) this.#receive(...said)
    session.tell('Runtime.addBinding', { name: BINDING, executionContextId: contextId })
    const connected = callReceiver({ type: 'connected' })
    const readStatus = "performance.getEntriesByType('navigation')[0]?.responseStatus"
    const greeting = `${connected}; ${readStatus}`
    const status = await this.evaluate(
      document,
      `if (globalThis.${RECEIVER}) { ${greeting} } else 'sandboxed'`,
    )
    if (status !== 'sandboxed' || this.#current.get(frameId) !== document) return Number(status) || 0
    this.emit('sandboxed')
    return Number(await this.evaluate(document, `${this.#source()};${greeting}`)) || 0
  }

  /** A page can't see which of its frames have a process of their own. */
  #tellOfPrinted(holder: FrameDocument): void {
    for (const { session, frameId, parentId } of this.all()) {
      if (parentId !== holder.frameId) continue
      const isForeign = session !== holder.session
      const tell = `function () { ${RECEIVER}({ type: 'printedFrame', frame: this, isForeign: ${isForeign} }) }`
      callOnFrame(holder, frameId, tell).catch(swallow)
    }
  }

  #receive(session: Session, contextId: number, payload: string): void {
    const documents = this.all().filter(each => each.session === session)
    const document = documents.find(each => each.contextId === contextId)
    // The greeting for the document before can arrive in the next one, which speaks at once then.
    if (!document && documents.some(each => each.contextId === undefined))
      this.#unplaced.push([session, contextId, payload])
    const message = parse(payload)
    if (!document || !message) return
    if (message.type === 'print' && message.isOpen) this.#tellOfPrinted(document)
    this.#untaken?.push([message, document])
    this.emit('message', message, document)
  }

  /** Gives what documents have said so far, once. */
  takeSaid(): FrameEvents['message'][] {
    const said = this.#untaken ?? []
    this.#untaken = undefined
    return said
  }

  /** The engine does not report the end of frames whose page has left their process. */
  #removeFramesIn(parentId: string): void {
    for (const { frameId } of this.all().filter(document => document.parentId === parentId)) {
      this.#removeFramesIn(frameId)
      this.#remove(frameId)
    }
  }

  #remove(frameId: string): void {
    this.#internalPages.frameEnded(frameId)
    this.#current.delete(frameId)
    if (this.#known.delete(frameId)) this.emit('ended', frameId)
  }
}
