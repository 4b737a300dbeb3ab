import type { Protocol } from 'devtools-protocol'
import type { Engine } from '../engine/engine.ts'
import { closeStrayWindows } from '../windows/strayWindows.ts'
import { WORKER_TYPES } from './initiators.ts'

export type OpenedTarget = Pick<Protocol.Target.TargetInfo, 'targetId' | 'openerId' | 'canAccessOpener'>

type Crash = { status: string; errorCode: number }

/** The engine's list of guests, from which an element's guest and a page's new window are told apart. */
export interface GuestTargets {
  /** The guest that shows this address, as soon as there is one. */
  at(url: string, limit: number): Promise<string>
  /** Its request tells of a guest that has no document yet. */
  isAt(url: string, targetId: string): void
  /** Windows that a page opened and that wait for a place, the oldest first. */
  takeOpenedBy(openerId: string): OpenedTarget | undefined
  /** The engine begins to load such a window at once. Says whether its request may leave; absent for all other frames. */
  mayOpenedLoad(frameId: string): Promise<boolean> | undefined
  settleOpened(targetId: string, mayLoad: boolean): void
  onCrash(targetId: string, listener: (crash: Crash) => void): () => void
}

export function listGuests(engine: Engine): GuestTargets {
  const waiting = new Map<string, (targetId: string) => void>()
  const crashListeners = new Map<string, (crash: Crash) => void>()
  const opened: OpenedTarget[] = []
  const undecided = new Map<string, { mayLoad: Promise<boolean>; decide(mayLoad: boolean): void }>()

  const isAt = (url: string, targetId: string) => waiting.get(url)?.(targetId)

  function onOpened(target: OpenedTarget): void {
    let decide!: (mayLoad: boolean) => void
    const mayLoad = new Promise<boolean>(resolve => {
      decide = resolve
    })
    opened.push(target)
    undecided.set(target.targetId, { mayLoad, decide })
  }

  function start(): void {
    const { browser } = engine
    opened.length = 0
    undecided.clear()
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type === 'other' && targetInfo.openerId) onOpened(targetInfo)
    })
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => {
      if (targetInfo.type === 'webview') isAt(targetInfo.url, targetInfo.targetId)
    })
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      const index = opened.findIndex(target => target.targetId === targetId)
      if (index >= 0) opened.splice(index, 1)
      undecided.get(targetId)?.decide(false)
      undecided.delete(targetId)
    })
    browser.on('Target.targetCrashed', ({ targetId, ...crash }) => crashListeners.get(targetId)?.(crash))
    closeStrayWindows(browser)
    // A guest is an "other" until its element has taken it.
    const filter = ['webview', 'other', 'page', ...WORKER_TYPES].map(type => ({ type }))
    browser
      .send('Target.setDiscoverTargets', { discover: true, filter })
      .catch(error => console.error('Pages can not be shown:', error))
  }

  start()
  engine.on('restarted', start)

  return {
    at(url, limit) {
      return new Promise((resolve, reject) => {
        const timer = setTimeout(() => settle(() => reject(new Error('The page could not be made'))), limit)
        const settle = (then: () => void) => {
          clearTimeout(timer)
          waiting.delete(url)
          then()
        }
        waiting.set(url, targetId => settle(() => resolve(targetId)))
      })
    },
    isAt,
    takeOpenedBy(openerId) {
      const index = opened.findIndex(target => target.openerId === openerId)
      return index < 0 ? undefined : opened.splice(index, 1)[0]
    },
    mayOpenedLoad: frameId => undecided.get(frameId)?.mayLoad,
    settleOpened(targetId, mayLoad) {
      undecided.get(targetId)?.decide(mayLoad)
      // A refused one stays refused for as long as it lasts.
      if (mayLoad) undecided.delete(targetId)
    },
    onCrash(targetId, listener) {
      crashListeners.set(targetId, listener)
      return () => crashListeners.delete(targetId)
    },
  }
}
