import { deleteVisited } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { tabs } from '../tabState/tabState.ts'

const NAME = 'placeSuggestions'
const MAX_ROWS = 4

/** The page that the user comes from: a new tab stands behind it. */
function currentAddress(): string {
  const index = tabs.getSelectedIndex()
  if (index === null) return ''
  return tabs.getAtIndex(index)?.url || tabs.getAtIndex(index - 1)?.url || ''
}

/** Offers pages that were visited lately while nothing is typed. */
export const placeSuggestionsPlugin = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: text => text === '',
      async showResults() {
        const suggested = await places.getPlaceSuggestions(currentAddress())
        return () => {
          const open = new Set(tabs.get().map(tab => tab.url))
          for (const place of suggested.filter(({ url }) => !open.has(url)).slice(0, MAX_ROWS)) {
            const { url, title } = place
            searchbarPlugins.addResult(NAME, {
              icon: 'carbon:recently-viewed',
              title: searchbarUtils.getShortAddress(url),
              secondaryText: searchbarUtils.getRealTitle(title),
              url,
              delete: () => deleteVisited(place),
            })
          }
        }
      },
    })
  },
}
