import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { HOST_PAGE } from '../extensions/manifest.ts'
import type { Platform } from '../index.ts'
import { isFirstPage } from '../pages/guest.ts'
import type { LivePage } from '../pages/livePage.ts'
import type { PageView } from '../pages/pageView.ts'
import type { EngineTask } from '../services/engineHelper.ts'
import { withinLimit } from '../timeLimit.ts'
import { findProcesses, pidOfHidden, topDocuments, tracedPid } from './frameProcesses.ts'
import { type ProcessFigures, readProcesses } from './processFigures.ts'

export type { ProcessFigures }

/** What a process of the engine works for. */
export type Occupant =
  | { kind: 'page'; page: PageView }
  /** A frame of another site. */
  | { kind: 'frame'; page: PageView; url: string }
  | { kind: 'worker'; url: string }
  /** Also those through which we reach the engine. */
  | { kind: 'extension'; url: string; isWorker: boolean }
  /** "layer" is the spare page. */
  | { kind: 'window' | 'devTools' | 'layer' }

export type Placed = Occupant & { pid: number | undefined }

export interface ProcessPicture {
  processes: ProcessFigures[]
  occupants: Placed[]
}

type Target = Protocol.Target.TargetInfo

/** What takes longer serves a later picture. */
const TRACE_LIMIT = 2000
const GUEST_TASK = /^webview: /i
const WINDOW_TASK = /^App: /

/** The engine names each task by its kind, a colon, and a title or an address. */
const nameIn = (title: string) => title.slice(title.indexOf(': ') + 2)

/** A page chooses its own title, so a title counts only while no other page has it. */
function placeGuests(tasks: EngineTask[], guests: Target[], pages: LivePage[]): Map<string, number> {
  const placed = new Map<string, number>()
  const free = tasks.flatMap(({ pid, titles }) =>
    titles.filter(title => GUEST_TASK.test(title)).map(title => ({ pid, title: nameIn(title) })),
  )
  const titleOf = (id: string) => guests.find(({ targetId }) => targetId === id)?.title
  for (const { guest, frames } of pages) {
    const pid = frames.main && tracedPid(frames.main)
    if (!pid) continue
    placed.set(guest.targetId, pid)
    const own = free.findIndex(task => task.pid === pid && task.title === titleOf(guest.targetId))
    if (own >= 0) free.splice(own, 1)
  }
  const open = guests.filter(({ targetId }) => !placed.has(targetId))
  const taken = new Set(placed.values())
  for (const { targetId, title } of open) {
    const [task, ...more] = free.filter(each => each.title === title && !taken.has(each.pid))
    const isOnly = more.length === 0 && open.filter(each => each.title === title).length === 1
    if (task && isOnly) placed.set(targetId, task.pid)
  }
  return placed
}

/** The engine names a worker only in a process of its own. Otherwise it runs beside a page of its site. */
function pidBeside(url: string, ofPages: Placed[]): number | undefined {
  const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).hostname : '')
  const addressOf = (each: Placed) => (each.kind === 'page' ? each.page.url : 'url' in each ? each.url : '')
  const ofSite = ofPages.filter(each => hostOf(addressOf(each)) === hostOf(url))
  const pids = new Set(ofSite.map(({ pid }) => pid))
  return pids.size === 1 ? [...pids][0] : undefined
}

function placeOthers(tasks: EngineTask[], targets: Target[], ofPages: Placed[]): Placed[] {
  const free = tasks.flatMap(({ pid, titles }) =>
    titles.filter(title => !GUEST_TASK.test(title)).map(title => ({ pid, name: nameIn(title) })),
  )
  function take(...names: string[]): number | undefined {
    const index = free.findIndex(({ name }) => names.includes(name))
    return index < 0 ? undefined : free.splice(index, 1)[0]?.pid
  }

  return targets.flatMap(({ type, url, title }): Placed[] => {
    if (type === 'other') return []
    if (url.startsWith('chrome-extension://'))
      return [{ kind: 'extension', url, isWorker: type === 'service_worker', pid: take(url, title) }]
    if (type === 'service_worker') return [{ kind: 'worker', url, pid: take(url) ?? pidBeside(url, ofPages) }]
    return type === 'page' && url.startsWith('devtools://') ? [{ kind: 'devTools', pid: take(title) }] : []
  })
}

/** Background pages of extensions and the like. Ours, through which we reach the engine, have nothing to name. */
async function placeHidden(engine: Engine, targets: Target[]): Promise<Placed[]> {
  const placed: Placed[] = []
  for (const { type, url, targetId } of targets) {
    if (type !== 'other' || !url.startsWith('chrome-extension://') || url.endsWith(HOST_PAGE)) continue
    const pid = await withinLimit(pidOfHidden(engine, targetId).catch(swallow), TRACE_LIMIT)
    placed.push({ kind: 'extension', url, isWorker: false, pid })
  }
  return placed
}

/** Every process of the browser, and what runs in which. */
export async function pictureProcesses({
  engine,
  helper,
  pages,
  windows,
}: Platform): Promise<ProcessPicture> {
  const filter = ['webview', 'service_worker', 'background_page', 'page', 'other'].map(type => ({ type }))
  const tasks = await helper.processes()
  const { targetInfos } = await engine.browser.send('Target.getTargets', { filter })
  const guests = targetInfos.filter(({ type }) => type === 'webview')
  const running = pages.all().flatMap(page => (page.live ? [{ page, live: page.live }] : []))
  const livePages = running.map(({ live }) => live)

  function unsurePages(): LivePage[] {
    const sure = placeGuests(tasks, guests, livePages)
    return livePages.filter(live => topDocuments(live).length > 1 || !sure.has(live.guest.targetId))
  }
  await withinLimit(findProcesses(livePages, unsurePages), TRACE_LIMIT)
  const placed = placeGuests(tasks, guests, livePages)

  const ofPages = running.flatMap(({ page, live }): Placed[] => [
    { kind: 'page', page, pid: placed.get(live.guest.targetId) },
    ...topDocuments(live)
      .filter(({ isMainFrame }) => !isMainFrame)
      .map((document): Placed => ({ kind: 'frame', page, url: document.url, pid: tracedPid(document) })),
  ])
  const spares = guests
    .filter(
      ({ url, targetId }) => isFirstPage(url) && !livePages.some(({ guest }) => guest.targetId === targetId),
    )
    .map(({ targetId }): Placed => ({ kind: 'layer', pid: placed.get(targetId) }))
  const windowPids = new Set([
    ...tasks.filter(({ titles }) => titles.some(title => WINDOW_TASK.test(title))).map(({ pid }) => pid),
    ...windows.all().map(window => (window.isLoaded ? tracedPid(window.session) : undefined)),
  ])
  const ofWindows = [...windowPids].map((pid): Placed => ({ kind: 'window', pid }))
  return {
    processes: await readProcesses(engine, tasks),
    occupants: [
      ...ofWindows,
      ...ofPages,
      ...spares,
      ...placeOthers(tasks, targetInfos, ofPages),
      ...(await placeHidden(engine, targetInfos)),
    ],
  }
}

const CRASH_LIMIT = 5000

/** Ends the process of a page, also one that hangs, with all that runs in it. */
export async function endProcessOf(page: PageView): Promise<void> {
  const session = page.live?.guest.session
  if (!session) return
  // The call has no answer but the crash, with which every call that waits fails.
  const hasEnded = new Promise<boolean>(resolve => {
    const stop = session.on('Inspector.targetCrashed', () => {
      stop()
      resolve(true)
    })
    session.onEnd(() => resolve(true))
  })
  session.tell('Page.crash')
  if (!(await withinLimit(hasEnded, CRASH_LIMIT))) throw new Error('It does not respond.')
}
