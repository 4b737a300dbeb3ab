import { fromContent, fromWindow } from '../define.ts'
import type { ColorRecord } from '../tabState.ts'

/** A visited page, a bookmark, or both; there is one for each address. */
export interface Place {
  id: number
  url: string
  /** The address until a title is known. */
  title: string
  /** 0 for a bookmark that was never visited. */
  visitCount: number
  /** In ms since 1970. */
  lastVisit: number
  isBookmarked: boolean
  /** Never hold white space. */
  tags: readonly string[]
}

/** A place found by the text of its page. */
export interface FoundPlace extends Place {
  /** The words of the page around the best match. */
  searchSnippet?: string
  searchFragment?: TextFragment
}

/** Words of a page that a text fragment of an address can point to. */
export interface TextFragment {
  contextBefore?: string
  fragment: string
  contextAfter?: string
}

/** What can be written to a place. */
export interface PlaceFields {
  title?: string
  lastVisit?: number
  isBookmarked?: boolean
  tags?: readonly string[]
  color?: ColorRecord | null
  extractedText?: string
}

export interface PlaceSearchOptions {
  searchBookmarks?: boolean
  /** 100 when absent or 0. */
  limit?: number
  /** Gives the latest visited matches in place of the best ones. */
  newestFirst?: boolean
  /** For each of these a match has a tag that begins with it. */
  tags?: readonly string[]
}

export interface RankedTag {
  tag: string
  value: number
}

/** A place as sync compares it with other computers. */
export type PlaceSnapshot = Omit<Place, 'id'>

export interface PlacesSyncPart {
  places: PlaceSnapshot[]
  /** Where the next part begins; absent in the last one. */
  next?: number
  /** The latest sessions, this one last. */
  sessions: PlacesSession[]
}

/**
 * How far one session of the database has come; each opening begins another. A database that lacks a session, or a part
 * of it, was lost or put back from an old copy.
 */
export interface PlacesSession {
  id: string
  changes: number
  /** Pages that nobody had visited since then were forgotten in it, by the clock of that time. 0 for none. */
  forgotUntil: number
}

/** A change that came from another computer: one of the two deletions, or new fields. */
export interface PlacesSyncChange {
  url: string
  unbookmark?: boolean
  deleteHistory?: boolean
  fields?: Partial<Omit<PlaceSnapshot, 'url'>>
  /** The fields in which the larger value wins. */
  maxFields?: string[]
  /** The bookmark as sync has seen it; null for none. Another one by now is the user's, and stays. */
  expected?: { title: string; tags: string[] } | null
  /** The latest visit that sync has seen. A later one keeps the page in the history, and a page that is gone stays so. */
  seenUntil?: number
}

export interface PlacesSyncResult {
  applied: number
  /** Addresses that were left alone, as the user has changed them meanwhile. */
  skipped: string[]
  /** By address, titles that stayed although the change brought another one. */
  keptTitles: Record<string, string>
  /** After these changes. */
  session: PlacesSession
}

/** One address of another browser's bookmarks and history. */
export interface ImportItem {
  url: string
  title?: string
  bookmark?: boolean
  tags?: string[]
  /** When the bookmark was made. */
  added?: number
  visits?: number
  /** The latest visit. */
  last?: number
}

export interface ImportResult {
  written: number
  bookmarksAdded: number
  bookmarksExisting: number
  historyAdded: number
  historyExisting: number
}

export interface Failure {
  error: string
}

interface OfPage {
  pageData: { url: string }
}

interface OfTags {
  pageData: { tags: readonly string[] }
}

/** What a window can ask of the history service: the fields of each request, and its answer. */
export interface WindowPlacesActions {
  getPlace: { fields: OfPage; answer: Place | null }
  getAllPlaces: { fields: object; answer: Place[] }
  /** Answers once the change is stored. */
  updatePlace: {
    fields: {
      pageData: { url: string } & PlaceFields
      /** A page can get its title only after its visit. */
      flags?: { isNewVisit?: boolean; isLateTitle?: boolean }
    }
    answer: Failure | null
  }
  /** Removes a place, also a bookmark. */
  deleteHistory: { fields: OfPage; answer: Failure | null }
  /** Removes every place but the bookmarks. */
  deleteAllHistory: { fields: object; answer: Failure | null }
  /** Answers how many were removed, or -1 when that failed. */
  deleteHistorySince: { fields: { since?: number }; answer: number }
  searchPlaces: { fields: { text: string; options?: PlaceSearchOptions }; answer: Place[] }
  searchPlacesFullText: { fields: { text: string }; answer: FoundPlace[] }
  getPlaceSuggestions: { fields: { text?: string }; answer: Place[] }
  /** The visited sites whose hosts have no name from the Internet, as "http://wiki:8080". */
  getIntranetSites: { fields: object; answer: string[] }
  getSuggestedTags: { fields: OfPage; answer: string[] }
  getAllTagsRanked: { fields: OfPage; answer: RankedTag[] }
  getSuggestedItemsForTags: { fields: OfTags; answer: Place[] }
  autocompleteTags: { fields: OfTags; answer: string[] }
}

export interface PlacesActions extends WindowPlacesActions {
  /** Gives the places in parts, the latest visited first, and all as they are when the first part is asked for. */
  syncSnapshot: { fields: { from: number }; answer: PlacesSyncPart }
  /** Fails when another session has begun since the snapshot. */
  syncApply: {
    fields: { changes: PlacesSyncChange[]; session: string }
    answer: PlacesSyncResult | Failure
  }
  importPlaces: { fields: { items: ImportItem[] }; answer: ImportResult | Failure }
}

export type PlacesAction = keyof PlacesActions
export type PlacesFields<Action extends PlacesAction> = PlacesActions[Action]['fields']
export type PlacesAnswer<Action extends PlacesAction> = PlacesActions[Action]['answer']
export type PlacesRequest<Action extends PlacesAction = PlacesAction> = {
  [Name in Action]: { action: Name } & PlacesFields<Name>
}[Action]

export const placesMessages = {
  /** The visible text of a page that has loaded, or has changed its address by itself. */
  pageData: fromContent<{ extractedText: string }>(),
  placesRequest: fromWindow<
    PlacesRequest<keyof WindowPlacesActions>,
    PlacesAnswer<keyof WindowPlacesActions>
  >(),
  /** Replaces the last backup by all bookmarks as HTML text. */
  saveBookmarksBackup: fromWindow<string>(),
}

export interface PlacesNotices {
  /** History or bookmarks have changed, in whichever window or by an import; at most once in two seconds. */
  placesChanged: undefined
}
