import type { InstantAnswer } from '../../messages/searchbar.ts'
import { autocompleteURL, isStillTyped } from '../searchbar/autocomplete.ts'
import type { InputFlags } from '../searchbar/searchbar.ts'
import type { SearchbarItem } from '../searchbar/searchbarItem.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { urlParser } from '../util/urlParser.ts'
import { isDirectAnswer, mainItem, mapItem, topicItems } from './instantAnswerItems.ts'
import { mayAskEngine } from './mayAskEngine.ts'

const NAME = 'instantAnswers'
const MAX_HISTORY_ROWS = 4

const addRow = (item: SearchbarItem) => searchbarPlugins.addResult(NAME, item, { allowDuplicates: true })

function addSuggestedSite(url: string, text: string, input: HTMLInputElement, flags: InputFlags): void {
  const item: SearchbarItem = {
    icon: 'carbon:earth-filled',
    title: urlParser.basicURL(url),
    url,
    classList: ['ddg-answer'],
  }
  if (searchbarPlugins.getTopAnswer()) {
    searchbarPlugins.addResult(NAME, item)
    return
  }
  const completes = !flags.isDeletion && isStillTyped(input, text)
  const fakeFocus = completes && autocompleteURL(input, url) !== -1
  searchbarPlugins.setTopAnswer(NAME, { ...item, fakeFocus })
}

function draw(answer: InstantAnswer, text: string, input: HTMLInputElement, flags: InputFlags): void {
  const main = mainItem(text, answer)
  if (!main) topicItems(answer).forEach(addRow)
  else if (isDirectAnswer(answer)) searchbarPlugins.setTopAnswer(NAME, main)
  else addRow(main)

  const site = answer.Results[0]?.FirstURL
  if (site && searchbarPlugins.getResultCount('places') < MAX_HISTORY_ROWS) {
    addSuggestedSite(site, text, input, flags)
  }
  const map = mapItem(answer)
  if (map) searchbarPlugins.addResult(NAME, map)
}

/** Shows what DuckDuckGo knows about the typed text, while that is the search engine. */
export const instantAnswerPlugin = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      delay: 150,
      trigger: text => text.length > 3 && !urlParser.isPossibleURL(text) && mayAskEngine(text),
      async showResults(text, input, flags) {
        if (searchEngine.getCurrent().name !== 'DuckDuckGo') return undefined
        const answer = await ipc.invoke('getInstantAnswer', text).catch(swallow)
        return answer && (() => draw(answer, text, input, flags))
      },
    })
  },
}
