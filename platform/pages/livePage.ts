import { randomUUID } from 'node:crypto'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { type BoundKey, type FrameStart, START, type ToFrame } from '../inPage/wire.ts'
import type { InternalPages } from '../internalPages.ts'
import type { Rectangle } from '../inWindow/wire.ts'
import { WORLD_START, type WorldStart } from '../pageWorld/wire.ts'
import type { Session } from '../protocol/session.ts'
import { withinLimit } from '../timeLimit.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'
import { Frames } from './frames.ts'
import { type Guest, makeGuests } from './guest.ts'
import { clearPartition } from './partitionData.ts'
import type { GuestTargets } from './targets.ts'
import { areSilent, notePrinting, unload } from './unload.ts'
import { keepScriptWorlds, type ScriptWorlds } from './worlds.ts'

/** A guest with the layer's scripts in its frames. */
export interface LivePage {
  guest: Guest
  frames: Frames
  /** It came with a page, the one that another page opened. */
  isAdopted: boolean
}

/** What runs in every frame before the page's own scripts: hidden from them, and in their world. */
export interface FrameScripts {
  isolated: string
  pageWorld: string
}

export interface WantedPage {
  partition: string
  bounds: Rectangle
  /** What each of its documents is told first, by name. */
  standing?: ReadonlyMap<string, ToFrame>
  /** The web address that the page is sent to as soon as it is there. */
  firstAddress?: string
}

/** How a guest comes by its first page, and what it is told at once. */
interface GuestKind extends Pick<WantedPage, 'standing'> {
  isAdopted?: boolean
  isHeld?: boolean
}

export interface LivePages {
  open(window: NativeWindow, wanted: WantedPage): Promise<LivePage>
  adopt(
    opener: LivePage,
    question: number,
    targetId: string,
    wanted: Pick<WantedPage, 'bounds' | 'standing'>,
  ): Promise<LivePage>
  /** Lets the page say its last words, unseen and unheard. */
  retire(page: LivePage): Promise<void>
  /**
   * Ends the page, one that hangs without its last words. The last one of a private partition takes all of the partition's
   * data with it.
   */
  end(page: LivePage, hangs?: boolean): Promise<void>
  /** Whether another page than this one doesn't answer either. */
  areOthersSilent(page: LivePage): Promise<boolean>
  /** Makes a page ahead of its use, as most of the time to a new tab's first page goes into that. */
  prepare(window: NativeWindow, partition: string, bounds: Rectangle): void
  setBoundKeys(keys: readonly BoundKey[]): void
  addWorld: ScriptWorlds['add']
}

export const isPrivate = (partition: string): boolean => !partition.startsWith('persist:')

const CLEAR_LIMIT = 3000

export function keepLivePages(
  engine: Engine,
  targets: GuestTargets,
  internalPages: InternalPages,
  scripts: FrameScripts,
  onSession: (session: Session) => void,
): LivePages {
  const maker = makeGuests(engine, targets, internalPages)
  const live = new Map<Guest, Frames>()
  const prepared = new Map<NativeWindow, { partition: string; page: Promise<LivePage | undefined> }>()
  const worlds = keepScriptWorlds()
  let boundKeys: readonly BoundKey[] = []
  const channel = randomUUID()

  const pageWorldSource = ({ partition }: Guest) => {
    const start: WorldStart = { channel, isPrivate: isPrivate(partition) }
    return `{const ${WORLD_START}=${JSON.stringify(start)};${scripts.pageWorld}}`
  }

  const source = ({ id }: Guest) => {
    const start: FrameStart = { boundKeys, channel, secret: id }
    return `globalThis.${START}=${JSON.stringify(start)};${scripts.isolated}`
  }

  /** Sends all calls at once; `isSet` settles with their answers, which can take as long as the page's server. */
  function settle(
    guest: Guest,
    { isAdopted = false, isHeld = false, standing }: GuestKind,
  ): { page: LivePage; isSet: Promise<void> } {
    const { session, targetId } = guest
    const ownSource = () => source(guest)
    const frames = new Frames(engine, targetId, internalPages, ownSource, each => {
      each.tell('Page.addScriptToEvaluateOnNewDocument', {
        source: pageWorldSource(guest),
        runImmediately: true,
      })
      worlds.serve(each, guest.partition, isAdopted && each === session)
      onSession(each)
    })
    for (const [name, message] of standing ?? []) frames.tellAll(name, message, true)
    live.set(guest, frames)
    notePrinting(frames)
    session.onEnd(() => live.delete(guest))
    // The first, empty page has the keyboard for as long as the real one waits for its server.
    const isSet = frames
      .watch(session, isAdopted || isHeld ? Number.POSITIVE_INFINITY : undefined)
      .then(() => frames.takeUp(session))
    return { page: { guest, frames, isAdopted }, isSet }
  }

  async function make(
    window: NativeWindow,
    { partition, bounds, standing, firstAddress }: WantedPage,
  ): Promise<LivePage> {
    // A window that goes while one of its guests is being made takes the whole engine with it.
    if (window.isClosing) throw new Error('The window is closing')
    const isHeld = firstAddress !== undefined && live.size === 0
    const making = maker.make(window, partition, bounds, isHeld ? firstAddress : undefined)
    const stopHolding = window.onClose(async () => {
      await making
    })
    // The window's own script would keep the guest waiting, whose page the user is waiting for.
    if (isHeld) engine.holdPages('script', making)
    const { page, isSet } = settle(await making.finally(stopHolding), { isHeld, standing })
    if (isHeld) isSet.catch(swallow)
    else await isSet
    return page
  }

  async function takePrepared(window: NativeWindow, partition: string): Promise<LivePage | undefined> {
    const spare = prepared.get(window)
    if (spare?.partition !== partition) return undefined
    prepared.delete(window)
    const page = await spare.page
    return page?.guest.session.isOpen ? page : undefined
  }

  const areOthersSilent = ({ guest }: LivePage) => areSilent([...live].filter(([each]) => each !== guest))

  async function retire(page: LivePage): Promise<void> {
    await page.guest.command('retire')
    await unload(page, () => areOthersSilent(page))
  }

  return {
    retire,
    areOthersSilent,

    async open(window, wanted) {
      const page = await takePrepared(window, wanted.partition)
      if (!page) return make(window, wanted)
      await page.guest.command('setBounds', wanted.bounds)
      return page
    },

    adopt: (opener, question, targetId, { bounds, standing }) =>
      maker.adopt(opener.guest, question, targetId, bounds, guest => {
        const { page, isSet } = settle(guest, { isAdopted: true, standing })
        // It answers only once its first document is there, however long the server takes.
        isSet.catch(swallow)
        return page
      }),

    async end(page, hangs = false) {
      const { guest } = page
      if (!live.delete(guest)) return
      const isLast = ![...live.keys()].some(({ partition }) => partition === guest.partition)
      await (hangs ? guest.command('retire') : retire(page))
      if (isPrivate(guest.partition) && isLast) {
        const clearing = clearPartition(guest).catch(() => guest.command('clear'))
        await withinLimit(clearing, CLEAR_LIMIT)
      }
      await guest.command('remove')
    },

    prepare(window, partition, bounds) {
      if (isPrivate(partition) || prepared.has(window) || window.isClosed) return
      const page = make(window, { partition, bounds }).catch(swallow)
      prepared.set(window, { partition, page })
    },

    addWorld: worlds.add,

    setBoundKeys(keys) {
      boundKeys = keys
      for (const frames of live.values()) frames.renewScripts({ type: 'boundKeys', keys })
    },
  }
}
