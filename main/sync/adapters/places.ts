import { isDeepStrictEqual } from 'node:util'
import type {
  PlaceSnapshot,
  PlacesSession,
  PlacesSyncChange,
  PlacesSyncPart,
} from '../../../messages/places/places.ts'
import type { Places } from '../../places/index.ts'
import {
  type BookmarkValue,
  type HistoryValue,
  normBookmark,
  normHistory,
} from '../../places/syncedValues.ts'
import { RULES } from '../collections/index.ts'
import {
  type Adapter,
  ApplyError,
  type ApplyResult,
  HISTORY_AGE,
  type LocalSnapshot,
  type PulledChange,
  type RunContext,
} from '../records.ts'
import { eachInSlices } from '../slices.ts'
import { answerOf } from './waiting.ts'

export interface PlacesService {
  request: Places['request']
  /** The service tells nobody what sync writes. */
  tellChange(): void
}

interface PlacesRows {
  places: PlaceSnapshot[]
  sessions: PlacesSession[]
}

const PLACES_BATCH = 500
/** Of the history only the pages that were visited last are sent. */
const HISTORY_CAP = 20_000
const LIMIT = 60_000
const LATE = 'the history service did not answer'

/** Bookmarks and history live in the same rows, which a run reads once for both. */
export function createPlacesAdapters({ request, tellChange }: PlacesService) {
  const snapshots = new WeakMap<AbortSignal, Promise<PlacesRows>>()
  /** Of the run's latest snapshot: what follows from it must not be written to another database. */
  const sessionOf = new WeakMap<AbortSignal, string>()

  async function readAll({ signal }: RunContext): Promise<PlacesRows> {
    const places: PlaceSnapshot[] = []
    let from: number | undefined = 0
    let sessions: PlacesSession[] = []
    while (from !== undefined) {
      const part: PlacesSyncPart = await answerOf(request('syncSnapshot', { from }), signal, LIMIT, LATE)
      for (const place of part.places) places.push(place)
      sessions = part.sessions
      from = part.next
    }
    sessionOf.set(signal, sessions.at(-1)!.id)
    return { places, sessions }
  }

  function placesSnapshot(run: RunContext): Promise<PlacesRows> {
    const known = run.isAnew ? undefined : snapshots.get(run.signal)
    const rows = known ?? readAll(run)
    snapshots.set(run.signal, rows)
    return rows
  }

  /** `written` has what became of the changes for which there is nothing to write. */
  async function placesApply(
    changes: readonly PlacesSyncChange[],
    written: ApplyResult['written'],
    { signal }: RunContext,
  ): Promise<ApplyResult> {
    const result: ApplyResult = { written }
    if (changes.length === 0) return result
    snapshots.delete(signal)
    const session = sessionOf.get(signal)!
    try {
      for (let start = 0; start < changes.length; start += PLACES_BATCH) {
        const batch = changes.slice(start, start + PLACES_BATCH)
        const asked = request('syncApply', { changes: batch, session })
        const answer = await answerOf(asked, signal, LIMIT, LATE)
        if ('error' in answer) throw new Error(`history update failed: ${answer.error}`)
        result.store = answer.session
        for (const { url, fields } of batch) {
          const title = answer.keptTitles[url]
          // Sent back and forth for ever, were it taken for a change of this computer.
          const readback = title === undefined ? undefined : { ...fields, title }
          if (!answer.skipped.includes(url)) written.set(url, { seen: fields !== undefined, readback })
        }
      }
    } catch (error) {
      throw new ApplyError(error, result)
    } finally {
      if (result.store) tellChange()
    }
    return result
  }

  const bookmarks: Adapter = {
    ...RULES.bookmarks,
    async snapshot(run) {
      const { places, sessions } = await placesSnapshot(run)
      const L = new Map<string, unknown>()
      await eachInSlices(places, place => {
        if (place.isBookmarked && bookmarks.validKey(place.url)) L.set(place.url, normBookmark(place))
      })
      return { L, store: sessions }
    },
    async apply(changes, run) {
      const written: ApplyResult['written'] = new Map()
      const toWrite: PlacesSyncChange[] = []
      await eachInSlices(changes, ({ k: url, v, deleted, local }) => {
        if (!deleted && isDeepStrictEqual(v, local)) {
          written.set(url, { seen: true })
          return
        }
        const expected = (local as BookmarkValue | undefined) ?? null
        const fields = { ...(v as BookmarkValue), isBookmarked: true }
        toWrite.push({ url, expected, ...(deleted ? { unbookmark: true } : { fields }) })
      })
      return placesApply(toWrite, written, run)
    },
  }

  const history: Adapter = {
    ...RULES.history,
    async snapshot(run): Promise<LocalSnapshot> {
      const { places, sessions } = await placesSnapshot(run)
      const oldest = run.sync.clock.now() - HISTORY_AGE
      const L = new Map<string, unknown>()
      const pushable = new Set<string>()
      await eachInSlices(places, place => {
        const isVisited = place.visitCount > 0 && place.lastVisit > oldest
        const value = isVisited && history.validKey(place.url) ? normHistory(place) : undefined
        if (!value) return
        if (L.size < HISTORY_CAP) pushable.add(place.url)
        L.set(place.url, value)
      })
      return { L, pushable, store: sessions }
    },
    async apply(changes, run) {
      const oldest = run.sync.clock.now() - HISTORY_AGE
      const written: ApplyResult['written'] = new Map()
      const toWrite: PlacesSyncChange[] = []
      await eachInSlices(changes, change => {
        const value = change.v as HistoryValue | undefined
        if (!value) toWrite.push(forget(change, oldest))
        else if (value.lastVisit < oldest) written.set(change.k, { seen: false })
        else if (isDeepStrictEqual(value, change.local)) written.set(change.k, { seen: true })
        else toWrite.push(visit(change, value))
      })
      return placesApply(toWrite, written, run)
    },
  }
  return { bookmarks, history }
}

const lastVisitOf = ({ local }: PulledChange): number | undefined =>
  (local as HistoryValue | undefined)?.lastVisit

const visit = (change: PulledChange, fields: HistoryValue): PlacesSyncChange => ({
  url: change.k,
  fields: { ...fields },
  maxFields: ['lastVisit', 'visitCount'],
  seenUntil: lastVisitOf(change),
})

const forget = (change: PulledChange, oldest: number): PlacesSyncChange => ({
  url: change.k,
  deleteHistory: true,
  seenUntil: lastVisitOf(change) ?? oldest,
})
