import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import type { FrameDocument } from '../pages/frames.ts'
import type { LivePage } from '../pages/livePage.ts'
import type { Session } from '../protocol/session.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'

interface TraceEvent {
  name?: string
  args?: { data?: { frames?: { frame: string; processId: number }[] } }
}

/** A page that is slower than this would hold up a trace for ten seconds. */
const ANSWER_LIMIT = 400
/** On a busy computer a page that does not hang can be this slow. */
const SLOW_ANSWER_LIMIT = 3000
/** For more pages than this, one trace that may be held up is quicker than one for each. */
const MAX_SINGLY = 4
/** Asked for, and not in the trace. */
const NOWHERE = 0

/** A document stays in its process, so what was found holds until the frame loads another one. */
const pids = new WeakMap<FrameDocument | Session, number>()
let isSearching = false

/** For each process that a page is spread over, the document at its top. */
export function topDocuments({ frames }: LivePage): FrameDocument[] {
  const bySession = new Map<Session, FrameDocument>()
  for (const document of frames.all()) {
    if (document.isMainFrame || !bySession.has(document.session)) bySession.set(document.session, document)
  }
  return [...bySession.values()]
}

/** Of a document, or of a window by its session; nothing until a trace has found it. */
export const tracedPid = (of: FrameDocument | Session): number | undefined => pids.get(of) || undefined

/** A trace begins with the process of every frame. That of a window covers all pages in it. */
async function traceFrames(session: Session): Promise<Map<string, number>> {
  const found = new Map<string, number>()
  const stop = session.on('Tracing.dataCollected', ({ value }) => {
    for (const { name, args } of value as TraceEvent[]) {
      if (name !== 'TracingStartedInBrowser') continue
      for (const { frame, processId } of args?.data?.frames ?? []) found.set(frame, processId)
    }
  })
  try {
    await session.send('Tracing.start', {
      traceConfig: {
        includedCategories: ['disabled-by-default-devtools.timeline'],
        excludedCategories: ['*'],
      },
    })
    await Promise.all([session.next('Tracing.tracingComplete'), session.send('Tracing.end')])
    return found
  } finally {
    stop()
  }
}

const hiddenPids = new Map<string, number>()

/** Of a page without a window, by its target: no list of the engine's has it. */
export async function pidOfHidden(engine: Engine, targetId: string): Promise<number | undefined> {
  if (!hiddenPids.has(targetId)) {
    const session = await engine.attach(targetId)
    try {
      const pid = (await traceFrames(session)).get(targetId)
      if (pid) hiddenPids.set(targetId, pid)
    } finally {
      engine.detach(session)
    }
  }
  return hiddenPids.get(targetId)
}

async function trace(session: Session, pages: readonly LivePage[]): Promise<Map<string, number>> {
  const documents = pages.flatMap(topDocuments)
  const found = await traceFrames(session)
  // Such a trace has lost its data, and says nothing about the documents: the next search asks again.
  if (found.size === 0) throw new Error('The trace names no frame.')
  for (const document of documents) pids.set(document, found.get(document.frameId) ?? NOWHERE)
  return found
}

const isUnknown = (page: LivePage) => topDocuments(page).some(document => !pids.has(document))

/** Gives the page once all its processes have answered. */
async function ping(page: LivePage, limit: number): Promise<LivePage> {
  await Promise.all(
    topDocuments(page).map(({ session }) => session.send('Runtime.evaluate', { expression: '0' }, limit)),
  )
  return page
}

/** In the order in which they answer. Those that hang come last, when their titles may be enough to tell them apart. */
async function traceSingly(stillUnknown: () => LivePage[]): Promise<void> {
  const tried = new Set<LivePage>()
  for (;;) {
    const left = stillUnknown().filter(page => !tried.has(page))
    if (left.length === 0) return
    const page = await Promise.any(left.map(each => ping(each, SLOW_ANSWER_LIMIT))).catch(() => left[0]!)
    tried.add(page)
    await trace(page.guest.session, [page]).catch(swallow)
  }
}

async function traceWindow(window: NativeWindow, pages: readonly LivePage[], wanted: () => LivePage[]) {
  const stillUnknown = () => wanted().filter(page => pages.includes(page) && isUnknown(page))
  if (stillUnknown().length <= MAX_SINGLY) {
    const allAnswer = await Promise.all(pages.map(page => ping(page, ANSWER_LIMIT))).catch(swallow)
    if (!allAnswer) return traceSingly(stillUnknown)
  }
  const found = await trace(window.session, pages)
  pids.set(window.session, found.get(window.targetId) ?? NOWHERE)
}

/**
 * Finds the processes of the `wanted` ones among all pages. The engine runs one trace at a time: a call
 * during a search does nothing.
 */
export function findProcesses(pages: readonly LivePage[], wanted: () => LivePage[]): Promise<void> {
  async function search(): Promise<void> {
    const unknown = wanted().filter(isUnknown)
    for (const window of new Set(unknown.map(({ guest }) => guest.window))) {
      const inWindow = pages.filter(({ guest }) => guest.window === window)
      await traceWindow(window, inWindow, wanted).catch(swallow)
    }
  }

  if (isSearching) return Promise.resolve()
  isSearching = true
  return search().finally(() => {
    isSearching = false
  })
}
