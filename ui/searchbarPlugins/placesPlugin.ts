import type { FoundPlace } from '../../messages/places/places.ts'
import { deleteVisited } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { readerDecision } from '../readerView/readerView.ts'
import { autocomplete, autocompleteURL, isStillTyped } from '../searchbar/autocomplete.ts'
import type { InputFlags } from '../searchbar/searchbar.ts'
import type { SearchbarItem } from '../searchbar/searchbarItem.ts'
import { type PluginName, searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { addressTyped } from '../searchbar/typedAddress.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { offerOpenTabs } from './openPages.ts'
import { addressOfPassage } from './passageAddress.ts'

/** Pages found by their names and by their texts together. */
const MAX_ROWS = 4

/** The text that the rows of `places` answer. */
let shownText = ''

/** Writes the page into the field: the words of an earlier search, the page's address, or a shorter one of its site. */
function complete(
  input: HTMLInputElement,
  { url }: FoundPlace,
  isFirst: boolean,
  mayAdd: boolean,
): 'page' | 'site' | undefined {
  const search = searchEngine.getSearch(url)
  if (isFirst && search?.engine === searchEngine.getCurrent().name) {
    return mayAdd && autocomplete(input, [[search.search]]).valid ? 'page' : undefined
  }
  return ({ 1: 'page', 0: 'site', [-1]: undefined } as const)[autocompleteURL(input, url, mayAdd)]
}

function describe(place: FoundPlace, text: string): SearchbarItem {
  const { url, title, tags, isBookmarked, searchSnippet, searchFragment } = place
  const search = searchEngine.getSearch(url)
  const names: SearchbarItem = search
    ? { title: search.search, secondaryText: search.engine, icon: 'carbon:search' }
    : {
        title: searchbarUtils.getShortAddress(url),
        secondaryText: searchbarUtils.getRealTitle(title),
        icon: readerDecision.shouldRedirect(url) === 1 ? 'carbon:notebook' : 'carbon:wikis',
      }
  return {
    ...names,
    ...(isBookmarked && { icon: 'carbon:star-filled' }),
    url: addressOfPassage(url, searchFragment),
    metadata: tags,
    descriptionBlock: searchSnippet,
    highlightedTerms: searchSnippet ? text.toLowerCase().split(' ').filter(Boolean) : [],
    delete: () => deleteVisited(place),
  }
}

function addPlace(name: PluginName, place: FoundPlace, text: string): void {
  const item = describe(place, text)
  const textActionButtons = offerOpenTabs(item.url ?? '')
  const [first] = textActionButtons
  searchbarPlugins.addResult(name, first ? { ...item, textActionButtons, click: first.fn } : item)
}

/** The place whose address is typed in whole, or that of its site: it is meant, however often others were visited. */
function findMeant(found: readonly FoundPlace[], text: string): FoundPlace | undefined {
  const typed = found.map(({ url }) => addressTyped(text, url))
  return found.find(({ url }, index) => typed[index] === url) ?? found.find((_, index) => typed[index])
}

function drawPlaces(
  found: readonly FoundPlace[],
  text: string,
  input: HTMLInputElement,
  flags: InputFlags,
): void {
  let completes = isStillTyped(input, text)
  const meant = findMeant(found, text)
  const rows = found.slice(0, MAX_ROWS)
  if (meant && !rows.includes(meant)) rows.splice(-1, 1, meant)
  for (const [index, place] of rows.entries()) {
    const completed =
      completes && (!meant || place === meant)
        ? complete(input, place, index === 0 && !meant, !flags.isDeletion)
        : undefined
    if (completed) completes = false
    if (completed === 'page') {
      searchbarPlugins.setTopAnswer('places', { ...describe(place, text), fakeFocus: true })
      continue
    }
    const url = input.dataset.autocompleteRef
    // Any other address that was typed in whole has a row of its own.
    if (completed === 'site' && URL.parse(url ?? '')?.pathname === '/') {
      const { host } = new URL(place.url)
      searchbarPlugins.setTopAnswer('places', { icon: 'carbon:wikis', title: host, url, fakeFocus: true })
    }
    addPlace('places', place, text)
  }
}

/** Finds visited pages and bookmarks: by address, title and tags at once, and by their texts when typing pauses. */
export const placesPlugin = {
  initialize(): void {
    const trigger = (text: string) => text !== '' && !text.startsWith('!')

    searchbarPlugins.register('places', {
      trigger,
      async showResults(text, input, flags) {
        const found = await places.searchPlaces(text)
        return () => {
          shownText = text
          drawPlaces(found, text, input, flags)
        }
      },
    })

    searchbarPlugins.register('fullTextPlaces', {
      trigger,
      delay: 200,
      async showResults(text) {
        const room = () => MAX_ROWS - searchbarPlugins.getResultCount('places')
        if (room() <= 0) return undefined
        const found = await places.searchPlacesFullText(text)
        if (text !== shownText) return undefined
        return () => {
          for (const place of found.slice(0, Math.max(0, room()))) addPlace('fullTextPlaces', place, text)
        }
      },
    })
  },
}
