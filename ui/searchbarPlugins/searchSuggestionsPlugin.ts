import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { urlParser } from '../util/urlParser.ts'
import { mayAskEngine } from './mayAskEngine.ts'

const NAME = 'searchSuggestions'
const MAX_ROWS = 3
/** With more rows of others the list is long enough. */
const MAX_OTHER_ROWS = 3

const hasRoom = () =>
  searchbarPlugins.getResultCount() - searchbarPlugins.getResultCount(NAME) <= MAX_OTHER_ROWS

/** Lists what the search engine proposes for the typed text. */
export const searchSuggestionsPlugin = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      delay: 50,
      trigger: text => text !== '' && !text.startsWith('!') && mayAskEngine(text),
      async showResults(text) {
        const { name, suggestionsURL } = searchEngine.getCurrent()
        if (!suggestionsURL || !hasRoom()) return undefined
        const suggestions = await ipc.invoke('getSearchSuggestions', { engine: name, text }).catch(() => [])
        if (!hasRoom()) return undefined
        return () => {
          for (const suggestion of suggestions.slice(0, MAX_ROWS)) {
            searchbarPlugins.addResult(NAME, {
              icon: urlParser.isPossibleURL(suggestion) ? 'carbon:earth-filled' : 'carbon:search',
              title: suggestion,
              url: suggestion,
            })
          }
        }
      },
    })
  },
}
