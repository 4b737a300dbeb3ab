import type { FoundPlace, Place, PlacesSession } from '../../messages/places/places.ts'
import { standInTitle } from '../../messages/tabs/pageEvents.ts'
import { isDamage, openDatabase, type PlaceDraft, type PlacesDatabase, setAside } from './database.ts'
import { fullTextPlacesSearch } from './fullTextSearch.ts'
import { PlaceList } from './placeList.ts'
import { TagIndex } from './tagIndex.ts'

/** A place as it stands before its first visit. */
export const createPlace = (url: string, now: number): PlaceDraft => ({
  url,
  title: url,
  visitCount: 0,
  lastVisit: now,
  isBookmarked: false,
  tags: [],
})

/** Whether a bookmark has a name of its own, which no visit may take from it. */
export const hasOwnName = ({ isBookmarked, title, url }: PlaceDraft): boolean =>
  isBookmarked && !['', url, standInTitle(url)].includes(title)

/** Tags as they are stored: never empty, never with white space. */
export const formatTags = (tags: readonly unknown[]): string[] =>
  tags.map(tag => String(tag).replace(/\s/g, '-')).filter(Boolean)

interface Changes {
  save?: PlaceDraft[]
  remove?: Place[]
  forgetUntil?: number
}

export type PlaceStore = ReturnType<typeof openPlaceStore>

/** Moves a damaged database away and starts a new one with the places that are still known. */
function startAnew(file: string, known: readonly Place[], onDamage: (aside: string) => void): PlacesDatabase {
  onDamage(setAside(file))
  const database = openDatabase(file)
  database.transaction(() => database.restore(known))
  return database
}

function load(
  file: string,
  onDamage: (aside: string) => void,
): { database: PlacesDatabase; places: Place[] } {
  const places: Place[] = []
  let database: PlacesDatabase | undefined
  try {
    database = openDatabase(file)
    for (const place of database.readAll()) places.push(place)
  } catch (error) {
    database?.close()
    if (!isDamage(error)) throw error
    database = startAnew(file, places, onDamage)
  }
  return { database, places }
}

/**
 * The places in their file and in memory. Both change together: first the file, then, once the change is safe on the
 * disk, the list and the tag index. A damaged file is moved away, `onDamage` gets its new name, and a new one goes
 * on with all places that are still known; only the texts of their pages are lost.
 */
export function openPlaceStore(file: string, onDamage: (aside: string) => void) {
  const loaded = load(file, onDamage)
  let { database } = loaded
  const historyInMemoryCache = new PlaceList(loaded.places)
  const tagIndex = new TagIndex()
  for (const place of loaded.places) tagIndex.addPage(place)

  function withDatabase<Result>(work: (database: PlacesDatabase) => Result): Result {
    try {
      return work(database)
    } catch (error) {
      if (!isDamage(error)) throw error
      database.close()
      database = startAnew(file, historyInMemoryCache.all(), onDamage)
      return work(database)
    }
  }

  return {
    historyInMemoryCache,
    tagIndex,

    /** Stores all of it or, with an error, nothing. `forgetUntil`: what is removed is only too old. */
    commit({ save = [], remove = [], forgetUntil }: Changes): void {
      const saved = withDatabase(database =>
        database.transaction(() => {
          if (forgetUntil !== undefined) database.forgetUntil(forgetUntil)
          for (const place of remove) database.remove(place)
          return save.map(place => database.save(place))
        }),
      )
      for (const place of remove) tagIndex.removePage(place)
      historyInMemoryCache.remove(remove)
      for (const place of saved) {
        const known = historyInMemoryCache.get(place.url)
        if (known) tagIndex.removePage(known)
        tagIndex.addPage(place)
        historyInMemoryCache.put(place)
      }
    },

    sessions(): PlacesSession[] {
      return withDatabase(database => database.sessions())
    },

    searchTexts(query: string): Promise<FoundPlace[]> {
      return fullTextPlacesSearch(historyInMemoryCache, withDatabase, query)
    },

    purge(shrinks?: boolean): void {
      withDatabase(database => database.purge(shrinks))
    },

    close(): void {
      database.close()
    },
  }
}
