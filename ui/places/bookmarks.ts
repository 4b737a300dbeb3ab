import type { Place } from '../../messages/places/places.ts'
import { places } from './places.ts'

/** The bookmarks that match some words, or all of them: the one visited last comes first. */
export const findBookmarks = (words = ''): Promise<Place[]> =>
  places.searchPlaces(words, { searchBookmarks: true, newestFirst: true, limit: Number.POSITIVE_INFINITY })
