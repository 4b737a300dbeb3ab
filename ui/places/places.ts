import type {
  Failure,
  FoundPlace,
  Place,
  PlaceFields,
  PlaceSearchOptions,
  PlacesAnswer,
  PlacesRequest,
  RankedTag,
  WindowPlacesActions,
} from '../../messages/places/places.ts'
import { ipc } from '../util/ipc.ts'

type Action = keyof WindowPlacesActions

let lastToggle: Promise<unknown> = Promise.resolve()

/** A change that did not reach the history service is answered like one that it could not store. */
const orFailure = (change: Promise<Failure | null>): Promise<Failure | null> =>
  change.catch((error: Error) => ({ error: error.message }))

/**
 * The window's way to its history and bookmarks. Every request goes through `sendMessage` or `invokeWithPromise` as
 * they stand here at that moment: who wants to know of changes may wrap them.
 */
export const places = {
  sendMessage(request: PlacesRequest<Action>): void {
    ipc.send('placesRequest', request)
  },

  /** Fails when the history service ends before it has answered. */
  invokeWithPromise<Name extends Action>(request: PlacesRequest<Name>): Promise<PlacesAnswer<Name>> {
    return ipc.invoke('placesRequest', request as PlacesRequest<Action>) as Promise<PlacesAnswer<Name>>
  },

  searchPlaces(text: string, { limit, ...options }: PlaceSearchOptions = {}): Promise<Place[]> {
    // Infinity does not survive the way to another process.
    const finite = limit && Math.min(limit, Number.MAX_SAFE_INTEGER)
    return places.invokeWithPromise({ action: 'searchPlaces', text, options: { ...options, limit: finite } })
  },

  searchPlacesFullText: (text: string): Promise<FoundPlace[]> =>
    places.invokeWithPromise({ action: 'searchPlacesFullText', text }),

  getPlaceSuggestions: (url: string): Promise<Place[]> =>
    places.invokeWithPromise({ action: 'getPlaceSuggestions', text: url }),

  getIntranetSites: (): Promise<string[]> => places.invokeWithPromise({ action: 'getIntranetSites' }),

  getItem: (url: string): Promise<Place | null> =>
    places.invokeWithPromise({ action: 'getPlace', pageData: { url } }),

  getAllItems: (): Promise<Place[]> => places.invokeWithPromise({ action: 'getAllPlaces' }),

  /** Changes a place, or makes one, without counting a visit. Settles once that is stored, or with the reason why not. */
  updateItem: (url: string, fields: PlaceFields): Promise<Failure | null> =>
    orFailure(places.invokeWithPromise({ action: 'updatePlace', pageData: { url, ...fields } })),

  /** Adds a tag to a known place, or takes it away. */
  toggleTag(url: string, tag: string): Promise<Failure | null> {
    const stored = tag.replace(/\s/g, '-')
    const toggle = async () => {
      const place = await places.getItem(url)
      if (!place) return null
      const others = place.tags.filter(other => other !== stored)
      const tags = others.length < place.tags.length ? others : [...others, stored]
      return places.updateItem(url, { tags })
    }
    // The second of two quick ones has to see what the first has done.
    const toggled = orFailure(lastToggle.then(toggle))
    lastToggle = toggled
    return toggled
  },

  getSuggestedTags: (url: string): Promise<string[]> =>
    places.invokeWithPromise({ action: 'getSuggestedTags', pageData: { url } }),

  getAllTagsRanked: (url: string): Promise<RankedTag[]> =>
    places.invokeWithPromise({ action: 'getAllTagsRanked', pageData: { url } }),

  getSuggestedItemsForTags: (tags: readonly string[]): Promise<Place[]> =>
    places.invokeWithPromise({ action: 'getSuggestedItemsForTags', pageData: { tags } }),

  autocompleteTags: (tags: readonly string[]): Promise<string[]> =>
    places.invokeWithPromise({ action: 'autocompleteTags', pageData: { tags } }),

  /** Removes a place, also a bookmark. */
  deleteHistory: (url: string): Promise<Failure | null> =>
    orFailure(places.invokeWithPromise({ action: 'deleteHistory', pageData: { url } })),

  /** Removes every place but the bookmarks. */
  deleteAllHistory: (): Promise<Failure | null> =>
    orFailure(places.invokeWithPromise({ action: 'deleteAllHistory' })),

  /** Gives the number of places removed, or -1 when that failed. */
  deleteHistorySince: (since: number): Promise<number> =>
    places.invokeWithPromise({ action: 'deleteHistorySince', since }).catch(() => -1),
}
