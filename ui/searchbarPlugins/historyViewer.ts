import { l } from '../../localization/index.ts'
import type { Place } from '../../messages/places/places.ts'
import { make } from '../elements/make.ts'
import { clearHistory, deleteVisited } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { formatRelativeDate } from '../searchbar/formatRelativeDate.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { type Draw, searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { urlParser } from '../util/urlParser.ts'
import { bangsPlugin } from './bangsPlugin.ts'

const NAME = 'bangs'
const MAX_ROWS = 1000

function createClearButton(): HTMLElement {
  const button = make('button', 'searchbar-floating-button button', l('clearHistory'))
  Object.assign(button, { type: 'button', tabIndex: -1 })
  button.addEventListener('click', async () => {
    if (await clearHistory()) searchbar.showResults('!history ')
  })
  return button
}

function drawHistory(found: readonly Place[], text: string): void {
  const container = searchbarPlugins.getContainer(NAME)
  const list = searchbarUtils.createLazyList(searchbar.el)

  let shownDate = ''
  for (const [index, place] of found.entries()) {
    const { url, title, lastVisit, isBookmarked } = place
    const date = formatRelativeDate(lastVisit)
    if (date !== shownDate) searchbarPlugins.addHeading(NAME, { text: date })
    shownDate = date

    const placeholder = list.createPlaceholder()
    container.append(placeholder)
    list.lazyRenderItem(placeholder, {
      title,
      secondaryText: urlParser.basicURL(urlParser.getSourceURL(url)),
      icon: isBookmarked ? 'carbon:star' : undefined,
      fakeFocus: index === 0 && text !== '',
      click: event => searchbar.openURL(url, event),
      delete: () => deleteVisited(place),
      showDeleteButton: true,
    })
  }
  // Behind the rows, so that the arrow keys do not come to it first.
  if (text === '' && found.length > 0) container.append(createClearButton())
}

async function showHistory(text: string): Promise<Draw> {
  const found = await places.searchPlaces(text, { newestFirst: true, limit: MAX_ROWS })
  return () => drawHistory(found, text)
}

async function openNewest(text: string): Promise<void> {
  if (text === '') return
  const [newest] = await places.searchPlaces(text, { newestFirst: true, limit: 1 })
  if (newest) searchbar.openURL(newest.url)
}

/** Lists the visited pages, the latest first. */
export const historyViewer = {
  initialize(): void {
    bangsPlugin.registerCustomBang({
      phrase: '!history',
      snippet: l('searchHistory'),
      icon: 'carbon:recently-viewed',
      showSuggestions: showHistory,
      fn: openNewest,
    })
  },
}
