import type { Protocol } from 'devtools-protocol'
import { namesReservedHost } from '../internalPages.ts'
import type { PageView } from '../pages/pageView.ts'
import type { Session } from '../protocol/session.ts'
import { ClickTarget } from './clickTarget.ts'
import type { PortContext } from './context.ts'
import { LeaveDialog } from './leaveDialog.ts'
import { OwnWorld } from './ownWorld.ts'
import { isOpenToClients, NO_TARGET, type Params } from './rules.ts'
import type { WebTab } from './webTabs.ts'

/** A client's own session with a tab, or with a frame or worker of it. */
export interface Attachment {
  readonly session: Session
  readonly tab: WebTab
  readonly targetId: string
  /** The session on which it was announced; absent for the connection itself. */
  readonly parentId: string | undefined
  readonly ownWorld: OwnWorld
  readonly leaveDialog: LeaveDialog
  /** One for the tab with all its frames, as the mouse is the whole page's. */
  readonly clickTarget: ClickTarget
  hasWorked?: boolean
  holdsButton?: boolean
  /** Settles when the page has taken the last move of the held button. */
  heldMove?: Promise<unknown>
}

export type SendEvent = (method: string, params: Params, sessionId: string | undefined) => void

const PARTS_OF_PAGES = /^(iframe|worker|shared_worker|service_worker|worklet)$/

/** A frame is attached before it has an address. */
const isPartOfWebPage = ({ type, url }: Protocol.Target.TargetInfo) =>
  PARTS_OF_PAGES.test(type) && (url === '' || url === 'about:srcdoc' || isOpenToClients(url))

/**
 * A page that a client has left in a drag would take no other input. The engine crashes when a drag is cancelled before
 * the session that has begun it is gone.
 */
function endDrag({ live }: WebTab): void {
  const data = { items: [], dragOperationsMask: 0 }
  live.guest.session.tell('Input.dispatchDragEvent', { type: 'dragCancel', x: 0, y: 0, data })
}

/** The sessions of one client. It can use no other, and hears of no other. */
export class Attachments {
  readonly send: SendEvent
  readonly #context: PortContext
  readonly #all = new Map<string | undefined, Attachment>()
  #hasEnded = false

  constructor(context: PortContext, send: SendEvent) {
    this.#context = context
    this.send = send
    context.tabs.on('removed', this.#leave)
  }

  find(sessionId: unknown): Attachment | undefined {
    return this.#all.get(sessionId as string)
  }

  all(): Attachment[] {
    return [...this.#all.values()]
  }

  /** Whether the client has done more in the page than to look at it. */
  hasWorkedIn(page: PageView): boolean {
    return this.all().some(({ tab, hasWorked }) => hasWorked && tab.page === page)
  }

  /** Gives the new session's id. */
  async attach(tab: WebTab, parentId: string | undefined): Promise<string> {
    const { engine, tabs } = this.#context
    const { targetId } = tab
    const { sessionId } = await engine.browser.send('Target.attachToTarget', { targetId, flatten: true })
    if (this.#hasEnded || tabs.find(targetId) !== tab) {
      engine.browser.tell('Target.detachFromTarget', { sessionId })
      throw new Error(NO_TARGET)
    }
    this.#add({ session: engine.session(sessionId), tab, targetId, parentId })
    const targetInfo = tabs.describe(tab)
    this.send('Target.attachedToTarget', { sessionId, targetInfo, waitingForDebugger: false }, parentId)
    return sessionId
  }

  detach(attachment: Attachment): void {
    const { session, parentId } = attachment
    const owner = attachment.targetId === attachment.tab.targetId ? undefined : this.find(parentId)?.session
    ;(owner ?? this.#context.engine.browser).tell('Target.detachFromTarget', { sessionId: session.id })
    if (attachment.holdsButton) endDrag(attachment.tab)
    this.#forget(attachment)
  }

  end(): void {
    this.#hasEnded = true
    this.#context.tabs.off('removed', this.#leave)
    for (const { tab } of this.all()) this.#leave(tab)
  }

  /** The sessions of its frames and workers end with the tab's. */
  #leave = (tab: WebTab): void => {
    for (const each of this.all()) if (each.tab === tab && each.targetId === tab.targetId) this.detach(each)
  }

  #add(added: Omit<Attachment, 'ownWorld' | 'leaveDialog' | 'clickTarget'>): void {
    const { session, tab, targetId } = added
    const tell = (method: string, params: Params) => {
      if (this.#all.has(session.id)) this.send(method, params, session.id)
    }
    const leaveDialog = new LeaveDialog(tell)
    const clickTarget = this.all().find(each => each.tab === tab)?.clickTarget ?? new ClickTarget()
    const attachment: Attachment = { ...added, ownWorld: new OwnWorld(session), leaveDialog, clickTarget }
    this.#all.set(session.id, attachment)
    const stopAnswering = tab.page.remote.onLeaving(question => {
      const isHeard = targetId === tab.targetId && this.hasWorkedIn(tab.page)
      if (isHeard) leaveDialog.open(question, targetId, tab.page.url)
      return isHeard
    })
    session.onEnd(() => {
      stopAnswering()
      this.#forget(attachment)
    })
    session.onEvery((method, params) => {
      if (this.#all.has(session.id) && this.#passes(attachment, method, params)) tell(method, params)
    })
  }

  #forget({ session: { id: sessionId }, targetId, tab, parentId }: Attachment): void {
    if (!this.#all.has(sessionId)) return
    for (const child of this.all())
      if (child.parentId === sessionId && child.targetId !== tab.targetId) this.#forget(child)
    this.#all.delete(sessionId)
    this.send('Target.detachedFromTarget', { sessionId, targetId }, parentId)
  }

  #passes(attachment: Attachment, method: string, params: Params): boolean {
    if (method === 'Target.attachedToTarget')
      return this.#takeChild(attachment, params as unknown as Protocol.Target.AttachedToTargetEvent)
    // Its end is told when the session ends.
    if (method.startsWith('Target.')) return false
    if (attachment.ownWorld.hides(method, params) || attachment.leaveDialog.hides(method, params))
      return false
    if (method !== 'Fetch.requestPaused') return true
    // Whoever answers such a request makes a page with the rights of the browser's own.
    const { requestId, request } = params as unknown as Protocol.Fetch.RequestPausedEvent
    if (!namesReservedHost(request.url)) return true
    attachment.session.tell('Fetch.continueRequest', { requestId })
    return false
  }

  #takeChild(
    { session, tab }: Attachment,
    { sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent,
  ): boolean {
    const child = this.#context.engine.session(sessionId)
    if (isPartOfWebPage(targetInfo)) {
      this.#add({ session: child, tab, targetId: targetInfo.targetId, parentId: session.id })
      return true
    }
    child.tell('Runtime.runIfWaitingForDebugger')
    session.tell('Target.detachFromTarget', { sessionId })
    return false
  }
}
