import type { BetaMessageParam } from '@anthropic-ai/sdk/resources/beta/messages/messages'
import type { AgentError, AgentEvent } from '../../messages/agent.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import type { OtherMessage } from './other/wire.ts'
import { STOPPED_NOTE } from './prompt.ts'

/** The agent's state in one window. It lives in memory, as long as the window. */
export interface AgentSession {
  /** Stops the task in progress; null while there is none. */
  abort: AbortController | null
  /** A new conversation has begun while that task still winds down. */
  isForgotten?: boolean
  /** When that task began, in ms since 1970. */
  begunAt?: number
  /** The tab in which the task in progress worked last. */
  tabId?: string | undefined
  /** The tab whose page opened that one meanwhile. */
  openerTabId?: string | undefined
  /** The last task was given in a private tab. */
  isPrivate?: boolean
  /** The conversation with the Claude API, and the model that wrote it. */
  messages: BetaMessageParam[]
  claudeModelId?: string
  /** The conversation with the other engine, and the server and model that it belongs to. */
  otherMessages: OtherMessage[]
  otherSig?: string
  /** The conversation that Claude Code resumes. */
  ccSessionId: string | null
}

/** Who works in a window's tabs: its task, or without a session the user or a connected app. */
export interface Actor {
  window: NativeWindow
  session?: AgentSession | undefined
  /** Tells the connected apps apart. */
  app?: string | undefined
  /** By when it needs an answer, in ms since 1970: it gives up its request soon after. */
  answerBy?: number
}

/** One task of one window, as its engine sees it. */
export interface Run extends Actor {
  session: AgentSession
  signal: AbortSignal
  emit(event: AgentEvent): void
  /** Tells the window that the task runs. An engine that refuses it never calls this. */
  begin(): void
}

/** Reports what it expects to go wrong as events. `images` are PNG data addresses. */
export type Engine = (run: Run, text: string, images: string[]) => Promise<void>

const sessions = new Map<NativeWindow, AgentSession>()

function getSession(window: NativeWindow): AgentSession {
  const known = sessions.get(window)
  if (known) return known
  const session: AgentSession = { abort: null, messages: [], otherMessages: [], ccSessionId: null }
  sessions.set(window, session)
  window.once('closed', () => {
    stopTask(window)
    sessions.delete(window)
  })
  // An interface that starts anew shows no task, and has no button to stop one.
  const stopAtNextLoad = () => window.on('loaded', () => stopTask(window))
  if (window.isLoaded) stopAtNextLoad()
  else window.once('loaded', stopAtNextLoad)
  return session
}

/** The window's session while a task runs there. */
export function runningSession(window: NativeWindow): AgentSession | undefined {
  const session = sessions.get(window)
  return session?.abort ? session : undefined
}

/** When the task began that may be at work in the page, also in a hidden tab. */
export const startOfTask = (page: PageView): number | undefined =>
  [...sessions].find(([window, { abort }]) => abort && page.isIn(window))?.[1].begunAt

export const isRunning = (window: NativeWindow): boolean => runningSession(window) !== undefined

export const isAnyRunning = (): boolean => [...sessions.keys()].some(isRunning)

export function emit(window: NativeWindow, event: AgentEvent): void {
  if (!window.isClosed) window.send('agent:event', event)
}

export const emitError = (window: NativeWindow, error: AgentError): void =>
  emit(window, { kind: 'error', ...error })

export const stopTask = (window: NativeWindow): void => sessions.get(window)?.abort?.abort()

/** A run that is still winding down writes to the lists that it began with. */
const forget = (session: AgentSession) =>
  Object.assign(session, { messages: [], otherMessages: [], ccSessionId: null })

export function resetConversation(window: NativeWindow): void {
  stopTask(window)
  const session = sessions.get(window)
  if (session) forget(session).isForgotten = true
}

/** What was said and read in a private tab goes to no model with a task elsewhere. */
export function beginInTab({ session, emit }: Run, isPrivate: boolean): void {
  if (session.isPrivate && !isPrivate) {
    forget(session)
    emit({ kind: 'note', message: 'A new conversation: what was said in the private tab stays there.' })
  }
  session.isPrivate = isPrivate
}

/** Does the work as the window's one task, or nothing when it has one already. It is claimed before any wait. */
export async function runAlone(
  window: NativeWindow,
  work: (run: Run) => Promise<void>,
  stoppedNote = STOPPED_NOTE,
): Promise<void> {
  if (window.isClosed || isRunning(window)) return
  const session = getSession(window)
  session.abort = new AbortController()
  session.isForgotten = false
  session.begunAt = Date.now()
  const { signal } = session.abort
  let hasBegun = false
  const begin = () => {
    hasBegun = true
    emit(window, { kind: 'status', running: true })
  }
  try {
    await work({ window, session, signal, begin, emit: event => emit(window, event) })
  } catch (error) {
    console.error('agent run failed', error)
    const trace = (error instanceof Error && error.stack) || String(error)
    const detail = trace.split('\n').slice(0, 4).join('\n')
    emitError(window, { message: 'Something went wrong in the agent, so it stopped.', detail })
    hasBegun = true
  }
  if (hasBegun && signal.aborted && !session.isForgotten) {
    emit(window, { kind: 'note', message: stoppedNote })
  }
  session.abort = null
  session.tabId = undefined
  session.openerTabId = undefined
  if (hasBegun) emit(window, { kind: 'status', running: false })
}
