import type { Place } from '../../messages/places/places.ts'
import { places } from '../places/places.ts'
import type { BookmarkSearch } from './bookmarkSearch.ts'

/** The bookmarks that match a search, or all of them: the one visited last comes first. */
export const findBookmarks = (
  { words, tags }: BookmarkSearch = { words: '', tags: [] },
  limit = Number.POSITIVE_INFINITY,
): Promise<Place[]> => places.searchPlaces(words, { searchBookmarks: true, newestFirst: true, tags, limit })
