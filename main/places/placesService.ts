import { hostOf } from '../../ext/addresses.ts'
import { hasPublicSuffix } from '../../ext/publicSuffixes/publicSuffixes.ts'
import type { PlacesAction, PlacesAnswer, PlacesFields, PlacesRequest } from '../../messages/places/places.ts'
import { messageOf } from '../util/errors.ts'
import { corvImportPlaces, corvSyncApply, createSnapshots } from './batches.ts'
import { createChangeNotice } from './changeNotice.ts'
import { best, calculateHistoryScore } from './historyScore.ts'
import { searchPlaces } from './historySearch.ts'
import { createPlace, formatTags, hasOwnName, openPlaceStore } from './placeStore.ts'

const DAY = 24 * 60 * 60 * 1000
const maxItemAge = 42 * DAY
const MAX_SUGGESTIONS = 100
const PURGE_DELAY = 2000

/** Only the search through the texts lets other requests pass it. */
type Answering<Action extends PlacesAction> = Action extends 'searchPlacesFullText'
  ? Promise<PlacesAnswer<Action>>
  : PlacesAnswer<Action>

type Actions = { [Action in PlacesAction]: (fields: PlacesFields<Action>) => Answering<Action> }

export interface PlacesListeners {
  /** Places changed on a window's or the import's behalf; never for what sync wrote itself. */
  onChange(): void
  /** The database was damaged and stands under this name now; a new one goes on. */
  onDamage(aside: string): void
}

export type PlacesService = ReturnType<typeof createPlacesService>

/** Opens the history of a profile. Requests are answered one at a time, each after its change is on the disk. */
export function createPlacesService(file: string, { onChange, onDamage }: PlacesListeners) {
  const store = openPlaceStore(file, onDamage)
  const { historyInMemoryCache, tagIndex } = store
  const corvSyncPing = createChangeNotice(onChange)
  const corvSyncSnapshot = createSnapshots(store)

  /** Turns a failed change into its answer: nothing of it was stored. */
  function attempt<Answer>(
    change: () => Answer,
    failed: (error: string) => Answer,
    ...log: string[]
  ): Answer {
    try {
      return change()
    } catch (error) {
      console.error(...log, error)
      return failed(messageOf(error))
    }
  }

  const visited = (isMeant: (lastVisit: number) => boolean) =>
    historyInMemoryCache.all().filter(({ isBookmarked, lastVisit }) => !isBookmarked && isMeant(lastVisit))

  let purgeTimer: ReturnType<typeof setTimeout> | undefined

  function purge(shrinks = false): void {
    clearTimeout(purgeTimer)
    purgeTimer = undefined
    attempt(
      () => store.purge(shrinks),
      () => undefined,
      'purging the history failed',
    )
  }

  function deleteHistorySince(since: number): number {
    const remove = visited(lastVisit => lastVisit >= since)
    store.commit({ remove })
    historyInMemoryCache.sort()
    corvSyncPing()
    // Whoever clears it expects that the file does not keep it.
    purge(since === 0)
    return remove.length
  }

  function forgetOld(): void {
    const forgetUntil = Date.now() - maxItemAge
    const remove = visited(lastVisit => lastVisit < forgetUntil)
    if (remove.length > 0) store.commit({ remove, forgetUntil })
    historyInMemoryCache.sort()
  }

  const actions: Actions = {
    getPlace: ({ pageData }) => historyInMemoryCache.get(pageData.url) ?? null,

    getAllPlaces: () => historyInMemoryCache.all(),

    updatePlace({ pageData, flags }) {
      const { url, tags, ...fields } = pageData
      const change = () => {
        const known = historyInMemoryCache.get(url)
        if (flags?.isLateTitle && (!known || hasOwnName(known))) return null
        const place = { ...(known ?? createPlace(url, Date.now())), ...fields }
        if (tags) place.tags = formatTags(tags)
        if (flags?.isNewVisit) {
          if (known && hasOwnName(known)) place.title = known.title
          place.visitCount++
          // A visit while the clock is months behind must not make the page one to be forgotten.
          place.lastVisit = Math.max(place.lastVisit, Date.now())
        }
        store.commit({ save: [place] })
        corvSyncPing()
        return null
      }
      return attempt(change, error => ({ error }), 'failed to update history.', 'page url was:', url)
    },

    deleteHistory({ pageData }) {
      const change = () => {
        const place = historyInMemoryCache.get(pageData.url)
        if (place) {
          store.commit({ remove: [place] })
          // The user may be deleting one page after the other.
          purgeTimer ??= setTimeout(purge, PURGE_DELAY)
        }
        corvSyncPing()
        return null
      }
      return attempt(change, error => ({ error }), 'deleting from the history failed')
    },

    deleteAllHistory() {
      const change = () => {
        deleteHistorySince(0)
        return null
      }
      return attempt(change, error => ({ error }), 'clearing the history failed')
    },

    deleteHistorySince({ since }) {
      const start = Number.isFinite(since) ? Math.max(since!, 0) : 0
      return attempt(
        () => deleteHistorySince(start),
        () => -1,
        'clearing the history failed',
      )
    },

    searchPlaces: ({ text, options }) =>
      searchPlaces(historyInMemoryCache, text.toLowerCase(), options ?? {}, Date.now()),

    searchPlacesFullText: ({ text }) =>
      store.searchTexts(text.toLowerCase()).catch(error => {
        console.error('searching the page texts failed', error)
        return []
      }),

    getPlaceSuggestions() {
      const weekAgo = Date.now() - 7 * DAY
      const recent = historyInMemoryCache.all().filter(({ lastVisit }) => lastVisit > weekAgo)
      return best(recent, MAX_SUGGESTIONS, place => calculateHistoryScore(place))
    },

    getIntranetSites() {
      const origins = historyInMemoryCache.all().map(({ url }) => /^https?:\/\/[^/]+/.exec(url)?.[0] ?? '')
      return [...new Set(origins)].filter(origin => origin && !hasPublicSuffix(hostOf(origin)))
    },

    getSuggestedTags({ pageData }) {
      const place = historyInMemoryCache.get(pageData.url)
      return place ? tagIndex.getSuggestedTags(place) : []
    },

    getAllTagsRanked({ pageData }) {
      const place = historyInMemoryCache.get(pageData.url)
      return place ? tagIndex.getAllTagsRanked(place) : []
    },

    getSuggestedItemsForTags: ({ pageData }) =>
      tagIndex.getSuggestedItemsForTags(historyInMemoryCache.all(), pageData.tags),

    autocompleteTags: ({ pageData }) => tagIndex.autocompleteTags(pageData.tags, Date.now()),

    syncSnapshot: ({ from }) => corvSyncSnapshot(from),

    syncApply({ changes, session }) {
      const change = () => {
        if (store.sessions().at(-1)!.id !== session) throw new Error('the history was opened anew')
        return corvSyncApply(store, changes, Date.now())
      }
      return attempt<PlacesAnswer<'syncApply'>>(change, error => ({ error }), 'sync: applying changes failed')
    },

    importPlaces({ items }) {
      const change = () => {
        const result = corvImportPlaces(store, items, Date.now())
        if (result.written > 0) corvSyncPing()
        return result
      }
      return attempt<PlacesAnswer<'importPlaces'>>(change, error => ({ error }), 'import: saving failed')
    },
  }

  return {
    handleRequest<Action extends PlacesAction>(request: PlacesRequest<Action>): Answering<Action> {
      const answer: (fields: PlacesFields<Action>) => Answering<Action> = actions[request.action]
      return answer(request)
    },

    /** Forgets what nobody visited for six weeks. */
    cleanupHistoryDatabase(): void {
      attempt(forgetOld, () => undefined, 'removing old history failed')
    },

    close(): void {
      if (purgeTimer) purge()
      store.close()
    },
  }
}
