import { l } from '../../localization/index.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { isNewTab } from '../navbar/tabElement.ts'
import { neighbours } from '../neighbours.ts'
import { deletePlace } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { bookmarkOf } from '../places/tabBookmark.ts'
import { isOnItsWay } from '../places/visitRecorder.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { tabs } from '../tabState/tabState.ts'
import { urlParser } from '../util/urlParser.ts'
import { bookmarkEditor } from './bookmarkEditor.ts'

const NAME = 'simpleBookmarkTagInput'

function showState(star: HTMLElement, isBookmarked: boolean): void {
  star.ariaPressed = String(isBookmarked)
  star.replaceChildren(icon(isBookmarked ? 'carbon:star-filled' : 'carbon:star'))
}

const isBoundTo = (star: HTMLElement, tabId: string) =>
  star.dataset.tab === tabId && searchbar.associatedInput

/** Saves the page of the tab, and offers tags for it at the top of the result list. */
async function press(star: HTMLElement): Promise<void> {
  const tabId = star.dataset.tab ?? ''
  const tab = tabs.get(tabId)
  if (!tab || isNewTab(tab)) return
  // A bookmark without a title gets that of the page with the visit.
  const title = isOnItsWay(tabId) ? '' : tab.title
  searchbarPlugins.clearAll()
  // Before the page is there, its address stands as it was typed.
  const { url, known } = await bookmarkOf(urlParser.normalize(tab.url))
  // A bookmark may have a name that the user gave it.
  if (
    !known?.isBookmarked &&
    (await places.updateItem(url, { isBookmarked: true, ...(title && { title }) }))
  ) {
    toast("The bookmark couldn't be saved.", true)
    return
  }
  if (!isBoundTo(star, tabId)) return
  showState(star, true)

  const place = make('div')
  searchbarPlugins.getContainer(NAME).append(place)
  const onClose = async (bookmark: unknown) => {
    if (bookmark) return
    await deletePlace(url)
    showState(star, false)
    searchbar.showResults('')
    searchbar.associatedInput?.focus()
  }
  await bookmarkEditor.show(url, place, onClose, { simplified: true })
}

/** The star in the address editor. */
const bookmarkStar = {
  press,

  create(): HTMLElement {
    const star = make('button', 'icon-button tab-editor-button bookmarks-button ignores-keyboard-focus')
    star.type = 'button'
    star.tabIndex = -1
    star.title = l('addBookmark')
    star.ariaLabel = star.title
    showState(star, false)
    star.addEventListener('click', () => press(star))
    return star
  },

  async update(tabId: string, star: HTMLElement): Promise<void> {
    const tab = tabs.get(tabId)
    star.dataset.tab = tabId
    star.hidden = !tab || isNewTab(tab)
    if (!tab || star.hidden) return
    const { known } = await bookmarkOf(tab.url)
    if (star.dataset.tab === tabId) showState(star, known?.isBookmarked === true)
  },
}

searchbarPlugins.register(NAME, {})
neighbours.bookmarkStar = bookmarkStar
