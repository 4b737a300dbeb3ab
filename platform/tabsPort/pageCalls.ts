import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import { isFirstPage } from '../pages/guest.ts'
import { frameAtPoint } from '../pages/remote/frameAtPoint.ts'
import type { LoanOptions } from '../pages/remote/keyboardLoan.ts'
import { keyAsSeen } from '../pages/remote/keyEvents.ts'
import { MOVE_LIMIT } from '../pages/remote/pageRemote.ts'
import type { ClientCall } from '../pages/remote/turns.ts'
import type { RelayedAnswer } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import type { Attachment } from './attachments.ts'
import { closeTab } from './browserCalls.ts'
import type { PortContext } from './context.ts'
import { watchRefocus } from './refocus.ts'
import { checkPageCall, isOpenToClients, isOwnWorld, type Params } from './rules.ts'

interface PageCall {
  method: string
  params: Params
  answer(answer: RelayedAnswer): void
}

/** Calls that need a page which is drawn, unlike those with which a client sets up every tab that it finds. */
const WORK =
  /^(Runtime\.(evaluate|callFunctionOn|awaitPromise)|Input\.|DOM\.|Page\.(navigate|reload|capture|.*[sS]creencast))/

const FOCUSES_BY_SCRIPT = /^(Runtime\.(evaluate|callFunctionOn)|DOM\.focus)$/

const isWebEntry = ({ url }: Protocol.Page.NavigationEntry) => isOpenToClients(url) && !isFirstPage(url)

async function webHistory({ session }: Attachment): Promise<Protocol.Page.GetNavigationHistoryResponse> {
  const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
  return {
    currentIndex: entries.slice(0, currentIndex).filter(isWebEntry).length,
    entries: entries.filter(isWebEntry),
  }
}

type Replacement = (attachment: Attachment, params: Params, context: PortContext) => Promise<unknown>

/** The engine would do these with the window around the guest, or lead to pages that are not the web's. */
const REPLACED: Record<string, Replacement> = {
  'Page.bringToFront': ({ tab }, _, { actions }) => actions.activate(tab.page),
  // Answered at once, as the client may first have to say that the page may go.
  async 'Page.close'({ tab }, _, context) {
    const close = async () => {
      if (await tab.page.remote.mayLeave()) await closeTab(context, tab)
    }
    close().catch(swallow)
  },
  async 'Page.reload'({ tab: { page } }, { ignoreCache }) {
    await page.remote.expectLoad()
    if (ignoreCache) page.reloadIgnoringCache().catch(swallow)
    else await page.reload()
  },
  'Page.getNavigationHistory': webHistory,
  async 'Page.navigateToHistoryEntry'(attachment, { entryId }) {
    const entry = (await webHistory(attachment)).entries.find(({ id }) => id === entryId)
    if (!entry) throw new Error('No entry with passed id')
    await attachment.tab.page.remote.expectLoad()
    await attachment.session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  },
  // The engine would no longer say which scripts are the browser's own.
  'Runtime.disable': async () => {},
  // For every tab and for good, it would tell the window that the user is in all of them. `remote.work` does it.
  'Emulation.setFocusEmulationEnabled': async () => {},
}

/** What is pressed in one page may be released in the next. */
const BEGINS_INPUT = /^(mousePressed|keyDown|rawKeyDown|char)$/

const KEYBOARD = /^Input\.(dispatchKeyEvent|insertText|imeSetComposition)$/
/** These can move the focus. While a page is in a drag it could not hold the user's keys. */
const MOVES_FOCUS = /^(mousePressed|mouseReleased|touchStart|touchEnd)$/
const HOLDS_BUTTON = /^(mousePressed|mouseReleased|drop|dragCancel)$/
const ENDS_PRESS = /^(keyUp|mouseReleased|touchEnd)$/

/** What the input needs: the keyboard for a key, which is empty for a text, or the mouse, which only takes it. */
function loanFor(method: string, { type, key, text, modifiers }: Params): LoanOptions | undefined {
  const endsPress = ENDS_PRESS.test(String(type))
  if (method === 'Input.insertText') return { key: '', text: String(text) }
  if (KEYBOARD.test(method)) return { key: String(key ?? ''), modifiers: Number(modifiers ?? 0), endsPress }
  return MOVES_FOCUS.test(String(type)) ? { usesMouse: true, endsPress } : undefined
}

function kindOf(method: string): ClientCall {
  if (!method.startsWith('Input.')) return 'script'
  return KEYBOARD.test(method) ? 'text' : 'mouse'
}

function namesOwnWorld({ tab, targetId, ownWorld }: Attachment, params: Params): boolean {
  if ([params.worldName, params.executionContextName].some(isOwnWorld)) return true
  if (ownWorld.isNamedIn(params)) return true
  const contextId = params.contextId ?? params.executionContextId
  if (contextId === undefined) return false
  // Each process counts its contexts for itself.
  const documents = tab.live.frames.all()
  const { session } = documents.find(({ frameId }) => frameId === targetId) ?? {}
  return documents.some(document => document.session === session && document.contextId === contextId)
}

/** Carries out a client's call on a page, frame or worker. Gives the result, or nothing when it has answered itself. */
export async function callPage(
  context: PortContext,
  attachment: Attachment,
  { method, params, answer }: PageCall,
): Promise<object | undefined> {
  const { session, tab, clickTarget } = attachment
  const { remote } = tab.page
  const { main: document } = tab.live.frames
  clickTarget.note(method, params)
  const checkClick = method === 'Input.dispatchMouseEvent' ? clickTarget.take() : undefined
  const relay = (sent: Params) =>
    new Promise<undefined>(resolve =>
      session.relay(method, sent, outcome => {
        answer(outcome)
        resolve(undefined)
      }),
    )

  async function carryOut(isAfterScript = false): Promise<object | undefined> {
    const replacement = Object.hasOwn(REPLACED, method) ? REPLACED[method] : undefined
    if (replacement) return (await replacement(attachment, params, context)) ?? {}
    if (method === 'Page.handleJavaScriptDialog' && attachment.leaveDialog.answer(params.accept === true))
      return {}
    if (method === 'Page.navigate' && (params.frameId ?? tab.targetId) === tab.targetId) {
      await remote.expectLoad()
      if (!(await remote.mayLeave(String(params.url))))
        return { frameId: tab.targetId, errorText: 'net::ERR_ABORTED' }
    }
    if (method === 'Debugger.enable') attachment.ownWorld.expectDebugger()
    if (method === 'Page.captureScreenshot') await remote.whenDrawn()
    if (FOCUSES_BY_SCRIPT.test(method)) {
      return remote.relayScript(attachment.targetId, isBesideUser => {
        const isWatched = isBesideUser && method === 'Runtime.callFunctionOn'
        return isWatched ? watchRefocus(session, params, () => relay(params)) : relay(params)
      })
    }
    if (!method.startsWith('Input.')) return relay(params)
    // With this code a key that the page leaves alone runs the engine's own command, on the window.
    const { nativeVirtualKeyCode: _, ...input } = params
    if (typeof input.key === 'string') input.key = keyAsSeen(input.key)
    const loan = loanFor(method, input)
    const changesButton = HOLDS_BUTTON.test(String(input.type))
    const prepare = async () => {
      // A drag that the engine takes up after the release that should end it would never end.
      if (changesButton) await attachment.heldMove
      const send = await prepareInput(input, loan !== undefined)
      return () => {
        // It can have waited for the user's pause, and the client has gone on to another page.
        const isLate = document && document !== tab.live.frames.main
        if (isLate && BEGINS_INPUT.test(String(input.type)))
          throw new Error('The page for this input has gone')
        checkClick?.(String(input.type))
        if (changesButton) attachment.holdsButton = input.type === 'mousePressed'
        const outcome = send()
        if (attachment.holdsButton && input.type === 'mouseMoved')
          attachment.heldMove = withinLimit(outcome, MOVE_LIMIT)
        return outcome
      }
    }
    // The engine confirms a key wherever it went: whether the page has got it shows only at the end of the loan.
    const outcome = await remote.sendInput(prepare, loan && { ...loan, isAfterScript, isStepwise: true })
    if (outcome) answer(outcome)
    return undefined
  }

  async function prepareInput(input: Params, isPress: boolean): Promise<() => Promise<RelayedAnswer>> {
    const send = (sent: Params, to = session) =>
      new Promise<RelayedAnswer>(resolve => to.relay(method, sent, resolve))
    if (method !== 'Input.dispatchMouseEvent') return () => send(input)
    const point = { x: Number(input.x), y: Number(input.y) }
    const toPage = async () =>
      send({ ...input, ...(isPress ? await remote.aim(point) : remote.mousePoint(point)) })
    if (tab.page.window) return toPage
    const start = tab.live.guest.session
    const { session: found, x, y } = await frameAtPoint(tab.live.frames, { session: start, ...point })
    return found === start ? toPage : () => send({ ...input, x, y }, found)
  }

  if (method === 'Target.setAutoAttach') return relay({ ...params, flatten: true })
  checkPageCall(method, params)
  if (namesOwnWorld(attachment, params)) throw new Error('Cannot find context with specified id')
  if (!WORK.test(method)) return carryOut()
  attachment.hasWorked = true
  return remote.turns.call(kindOf(method), isAfterScript => remote.work(() => carryOut(isAfterScript)))
}
