import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { fromEngineAddress, type InternalPages } from '../internalPages.ts'
import {
  type ElementCommands,
  GUESTS,
  type GuestCommands,
  type GuestEvent,
  heldAddress,
  isHeldAddress,
  startAddress,
} from '../inWindow/guestWire.ts'
import type { Rectangle } from '../inWindow/wire.ts'
import type { Session } from '../protocol/session.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { Detour } from './detour.ts'
import { PassedEntries } from './passedEntries.ts'
import type { GuestTargets } from './targets.ts'

const FIRST_PAGE = /^(:?|about:blank#[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12})$/

/** The empty page that a guest starts on; that of a new window has no address. */
export const isFirstPage = (url: string): boolean => FIRST_PAGE.test(url) || isHeldAddress(url)

/** Takes a fifth of a second, and far longer on a busy computer. */
const MAKE_LIMIT = 20_000

type Commands = { [Name in keyof GuestCommands]: (...args: Parameters<GuestCommands[Name]>) => unknown }

/** Calls the window's half, which owns the elements. */
export async function callWindow<Name extends keyof GuestCommands>(
  window: NativeWindow,
  name: Name,
  ...args: Parameters<Commands[Name]>
): Promise<Awaited<ReturnType<GuestCommands[Name]>>> {
  const result = await window.evaluate(`${GUESTS}.${name}(...${JSON.stringify(args)})`)
  return result as Awaited<ReturnType<GuestCommands[Name]>>
}

type AfterId<Args> = Args extends [id: string, ...rest: infer Rest] ? Rest : never

export type GuestCall = <Name extends keyof ElementCommands>(
  name: Name,
  ...args: AfterId<Parameters<ElementCommands[Name]>>
) => Promise<void>

/** A live page of the engine: its element in a window and the protocol session of its top frame. */
export interface Guest {
  /** The element's name in the window. */
  readonly id: string
  readonly window: NativeWindow
  readonly partition: string
  readonly session: Session
  /** Also the id of its top frame; the same as long as the guest lives. */
  readonly targetId: string
  readonly passedEntries: PassedEntries
  readonly detour: Detour
  /** Comes before each load of the program's: no page can go to one of the browser's own by itself. */
  allow(engineAddress: string): void
  /** For all that it loads, also what comes in place of the page. */
  ignoresCache: boolean
  /** Takes what happens to the element. */
  onEvent: (event: GuestEvent) => void
  /** Has no effect once the guest is gone. */
  command: GuestCall
}

/** The address for which a frame begins to load. */
export const startedAddress = (
  { targetId, detour }: Guest,
  { frameId, url }: Protocol.Page.FrameStartedNavigatingEvent,
): string => fromEngineAddress((frameId === targetId && detour.address) || url)

export interface GuestMaker {
  /**
   * Makes a hidden guest on an empty page. With the address that it is sent to next it has none, and answers most calls
   * only with that page.
   */
  make(window: NativeWindow, partition: string, bounds: Rectangle, next?: string): Promise<Guest>
  /**
   * Takes over the window that a page asked for; `targetId` is the engine's name for it. Calls that `prepare` sends
   * reach the window's first document before its own scripts do.
   */
  adopt<Page>(
    opener: Guest,
    question: number,
    targetId: string,
    bounds: Rectangle,
    prepare: (guest: Guest) => Page,
  ): Promise<Page>
}

export function makeGuests(engine: Engine, targets: GuestTargets, internalPages: InternalPages): GuestMaker {
  const guests = new Map<string, Guest>()
  const watched = new WeakSet<NativeWindow>()

  function watch(window: NativeWindow): void {
    if (watched.has(window)) return
    watched.add(window)
    window.on('guest', (id, event) => guests.get(id)?.onEvent(event))
  }

  async function attach(
    id: string,
    window: NativeWindow,
    partition: string,
    targetId: string,
  ): Promise<Guest> {
    const session = await engine.attach(targetId)
    const guest: Guest = {
      id,
      window,
      partition,
      session,
      targetId,
      passedEntries: new PassedEntries(),
      detour: new Detour(session, targetId),
      allow: address => internalPages.allow(targetId, address),
      ignoresCache: false,
      onEvent: () => {},
      async command(name, ...args) {
        if (!session.isOpen) return
        const all = [id, ...args] as unknown as Parameters<Commands[typeof name]>
        await callWindow(window, name, ...all).catch(swallow)
      },
    }
    guests.set(id, guest)
    session.onEnd(() => guests.delete(id))
    return guest
  }

  return {
    async make(window, partition, bounds, next) {
      await window.whenHeard()
      watch(window)
      const id = randomUUID()
      // Not the id: extensions see addresses, and whoever knows the id can speak for the page's keys.
      const mark = randomUUID()
      const address = next === undefined ? startAddress(mark) : heldAddress(mark, next)
      try {
        const [guest] = await Promise.all([
          targets.at(address, MAKE_LIMIT).then(targetId => attach(id, window, partition, targetId)),
          callWindow(window, 'create', id, partition, bounds, address),
        ])
        return guest
      } catch (error) {
        callWindow(window, 'remove', id).catch(swallow)
        throw error
      }
    },

    async adopt({ window, partition }, question, targetId, bounds, prepare) {
      const id = randomUUID()
      const page = prepare(await attach(id, window, partition, targetId))
      await callWindow(window, 'adopt', id, partition, bounds, question)
      return page
    },
  }
}
