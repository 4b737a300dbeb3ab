import { isDeepStrictEqual } from 'node:util'
import type {
  ImportItem,
  ImportResult,
  Place,
  PlaceSnapshot,
  PlacesSyncChange,
  PlacesSyncPart,
  PlacesSyncResult,
} from '../../messages/places/places.ts'
import type { PlaceDraft } from './database.ts'
import { createPlace, formatTags, hasOwnName, type PlaceStore } from './placeStore.ts'
import { normBookmark } from './syncedValues.ts'

const MAX_CHANGES = 500
/** So many places reach the main process without holding it up. */
const SNAPSHOT_PART = 2000
const MAX_ITEMS = 1000

/** Gives what sync compares with other computers. */
export function createSnapshots({ historyInMemoryCache, sessions }: PlaceStore) {
  let places: Place[] = []
  return (from: number): PlacesSyncPart => {
    if (from === 0) places = historyInMemoryCache.all().sort((a, b) => b.lastVisit - a.lastVisit)
    const end = from + SNAPSHOT_PART
    const part = places.slice(from, end).map(({ id, ...snapshot }): PlaceSnapshot => snapshot)
    const isLast = end >= places.length
    if (isLast) places = []
    return { places: part, sessions: sessions(), ...(!isLast && { next: end }) }
  }
}

/** The first elements of a batch that name an address. */
const usable = <Item extends { url: string }>(batch: unknown, limit: number): Item[] =>
  Array.isArray(batch) ? batch.slice(0, limit).filter(item => typeof item?.url === 'string') : []

/** A place after its new fields came from another computer. */
function merge(place: PlaceDraft, { fields = {}, maxFields = [] }: PlacesSyncChange): PlaceDraft {
  const merged = { ...place }
  const { title, lastVisit, visitCount, isBookmarked, tags } = fields
  const hasVisit = Number.isFinite(lastVisit)
  if (hasVisit && maxFields.includes('lastVisit')) {
    // Of a place that was never visited it says when it was made.
    const known = place.visitCount > 0 ? place.lastVisit : 0
    if (typeof title === 'string' && lastVisit! >= known && !hasOwnName(place)) merged.title = title
    merged.lastVisit = Math.max(known, lastVisit!)
  } else {
    if (typeof title === 'string') merged.title = title
    if (hasVisit) merged.lastVisit = lastVisit!
  }
  if (Number.isFinite(visitCount)) {
    merged.visitCount = maxFields.includes('visitCount')
      ? Math.max(place.visitCount, visitCount!)
      : visitCount!
  }
  if (typeof isBookmarked === 'boolean') merged.isBookmarked = isBookmarked
  if (Array.isArray(tags)) merged.tags = formatTags(tags)
  return merged
}

/** A place after a change; nothing when it is to be deleted. */
function applyChange(place: PlaceDraft, change: PlacesSyncChange): PlaceDraft | undefined {
  if (change.unbookmark) {
    return place.visitCount > 0 ? { ...place, isBookmarked: false, tags: [] } : undefined
  }
  if (change.deleteHistory) return place.isBookmarked ? { ...place, visitCount: 0 } : undefined
  return merge(place, change)
}

/** Whether the user has changed a place since sync has read it. */
function hasMovedOn(place: PlaceDraft | undefined, change: PlacesSyncChange): boolean {
  const { expected, seenUntil } = change
  if (seenUntil !== undefined) {
    const isVisited = place !== undefined && place.visitCount > 0
    return change.deleteHistory ? isVisited && place.lastVisit > seenUntil : !isVisited
  }
  if (expected === undefined) return false
  return !isDeepStrictEqual(place?.isBookmarked ? normBookmark(place) : null, expected)
}

/** Writes what other computers changed; `applied` counts the changes that took effect. */
export function corvSyncApply(store: PlaceStore, changes: unknown, now: number): PlacesSyncResult {
  const { historyInMemoryCache } = store
  const results = new Map<string, PlaceDraft | undefined>()
  const skipped: string[] = []
  const keptTitles: [url: string, title: string][] = []
  let applied = 0
  for (const change of usable<PlacesSyncChange>(changes, MAX_CHANGES)) {
    const { url } = change
    const known = historyInMemoryCache.get(url)
    const place = results.has(url) ? results.get(url) : known
    if (hasMovedOn(place, change)) {
      skipped.push(url)
      continue
    }
    if (!place && (change.unbookmark || change.deleteHistory)) continue
    // With a last visit of 0 a new place takes over whatever the other computer knows.
    const created = { ...createPlace(url, change.maxFields?.length ? 0 : now), id: known?.id }
    const result = applyChange(place ?? created, change)
    const title = change.fields?.title
    if (result && title !== undefined && result.title !== title) keptTitles.push([url, result.title])
    results.set(url, result)
    applied++
  }
  const deleted = [...results].filter(([, place]) => !place).map(([url]) => historyInMemoryCache.get(url))
  store.commit({
    save: [...results.values()].filter(place => place !== undefined),
    remove: deleted.filter(place => place !== undefined),
  })
  return { applied, skipped, keptTitles: Object.fromEntries(keptTitles), session: store.sessions().at(-1)! }
}

const positive = (value: unknown): number => (Number.isFinite(value) ? Math.max(Number(value), 0) : 0)

/** Merges another browser's bookmarks and history; doing it twice changes nothing. */
export function corvImportPlaces(store: PlaceStore, items: unknown, now: number): ImportResult {
  const result = { written: 0, bookmarksAdded: 0, bookmarksExisting: 0, historyAdded: 0, historyExisting: 0 }
  const save: PlaceDraft[] = []
  const byUrl = new Map(usable<ImportItem>(items, MAX_ITEMS).map(item => [item.url, item]))
  byUrl.delete('')

  for (const item of byUrl.values()) {
    const last = positive(item.last)
    const visits = Math.floor(positive(item.visits))
    const known = store.historyInMemoryCache.get(item.url)
    const place = { ...(known ?? createPlace(item.url, last || positive(item.added) || now)) }
    let isChanged = !known

    if (item.title && (place.title === '' || place.title === place.url)) {
      isChanged ||= item.title !== place.title
      place.title = item.title
    }
    if (item.bookmark === true) {
      result[place.isBookmarked ? 'bookmarksExisting' : 'bookmarksAdded']++
      const tags = new Set([...place.tags, ...formatTags(item.tags ?? [])])
      isChanged ||= !place.isBookmarked || tags.size > place.tags.length
      place.isBookmarked = true
      place.tags = [...tags]
    }
    if (visits > 0 && last > 0) {
      result[place.visitCount > 0 ? 'historyExisting' : 'historyAdded']++
      isChanged ||= visits > place.visitCount || last > place.lastVisit
      place.visitCount = Math.max(place.visitCount, visits)
      place.lastVisit = Math.max(place.lastVisit, last)
    }
    if (isChanged) save.push(place)
  }

  store.commit({ save })
  return { ...result, written: save.length }
}
