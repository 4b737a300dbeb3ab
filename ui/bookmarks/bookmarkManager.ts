import { l } from '../../localization/index.ts'
import type { Place } from '../../messages/places/places.ts'
import { make } from '../elements/make.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { deletePlace } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { siteIcons } from '../places/siteIcons.ts'
import { formatRelativeDate } from '../searchbar/formatRelativeDate.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import type { SearchbarItem } from '../searchbar/searchbarItem.ts'
import { type Draw, searchbarPlugins } from '../searchbar/searchbarPlugins.ts'
import { searchbarUtils } from '../searchbar/searchbarUtils.ts'
import { bangsPlugin } from '../searchbarPlugins/bangsPlugin.ts'
import { tabs } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { urlParser } from '../util/urlParser.ts'
import { bookmarkEditor } from './bookmarkEditor.ts'
import { type BookmarkSearch, parseBookmarkSearch, withoutTag } from './bookmarkSearch.ts'
import { findBookmarks } from './bookmarks.ts'
import { getTagElement } from './tagChip.ts'

const NAME = 'bangs'
const PHRASE = '!bookmarks'
const MAX_VISIBLE_TAGS = 12
const FEW_BOOKMARKS = 3
/** More than fill the list's first screen. Thousands of rows would hold up the next key: they wait for a pause. */
const FIRST_ROWS = 25
const PAUSE = 300

/** Searches the bookmarks for something else. */
function showList(text: string): void {
  const selected = tabs.getSelected()
  if (selected !== null) tabEditor.show(selected, `${PHRASE} ${text}`)
}

function getBookmarkListItemData(bookmark: Place, fakeFocus = false): SearchbarItem {
  const { url, title } = bookmark
  return {
    title,
    secondaryText: urlParser.basicURL(urlParser.getSourceURL(url)),
    icon: 'carbon:star',
    iconImage: siteIcons.get(url),
    classList: ['bookmark-item'],
    fakeFocus,
    click: event => searchbar.openURL(url, event),
    delete() {
      deletePlace(url)
    },
    button: {
      icon: 'carbon:edit',
      title: 'Edit bookmark',
      fn: button => showBookmarkEditor(url, button.closest<HTMLElement>('.bookmark-item')!),
    },
  }
}

function showBookmarkEditor(url: string, item: HTMLElement): void {
  bookmarkEditor.show(url, item, bookmark => {
    if (bookmark) {
      item.replaceWith(searchbarUtils.createItem(getBookmarkListItemData(bookmark)))
      return
    }
    deletePlace(url)
    item.remove()
  })
}

/** The tags that the list is filtered by, and those that it could be filtered by as well. */
function createTagBar(
  text: string,
  { words, tags }: BookmarkSearch,
  suggested: readonly string[],
): HTMLElement {
  const bar = make('div')
  bar.id = 'bookmark-tag-bar'
  const onModify = () => showList(text)
  const chip = (tag: string, selected: boolean, next: string) =>
    getTagElement(tag, selected, () => showList(next), { autoRemove: false, onModify })

  bar.append(...tags.map(tag => chip(tag, true, withoutTag(text, tag))))
  if (words === '') {
    const start = text && !text.endsWith(' ') ? `${text} ` : text
    const chips = suggested.map(tag => chip(tag, false, `${start}#${tag} `))
    for (const hidden of chips.slice(MAX_VISIBLE_TAGS)) hidden.classList.add('overflowing')
    bar.append(...chips)
    if (chips.length > MAX_VISIBLE_TAGS) bar.append(createMoreButton(bar))
  }
  // The arrow keys lead to the bookmarks: a tag can be typed.
  for (const each of bar.children) each.classList.add('ignores-keyboard-focus')
  return bar
}

function createMoreButton(bar: HTMLElement): HTMLElement {
  const more = getTagElement('…', false, () => {
    bar.classList.add('expanded')
    more.remove()
  })
  more.title = 'More tags'
  return more
}

/** Gives the function that adds rows to the list, with a heading wherever the date changes. */
function beginList(hasWords: boolean): (bookmarks: readonly Place[]) => void {
  const container = searchbarPlugins.getContainer(NAME)
  const list = searchbarUtils.createLazyList(searchbar.el)
  let shownDate = ''
  return bookmarks => {
    for (const bookmark of bookmarks) {
      const isFirst = shownDate === ''
      const date = formatRelativeDate(bookmark.lastVisit)
      if (date !== shownDate) searchbarPlugins.addHeading(NAME, { text: date })
      shownDate = date
      const placeholder = list.createPlaceholder()
      container.append(placeholder)
      list.lazyRenderItem(placeholder, getBookmarkListItemData(bookmark, hasWords && isFirst))
    }
  }
}

function drawImports(bookmarkCount: number): void {
  if (bookmarkCount < FEW_BOOKMARKS) {
    searchbarPlugins.addResult(NAME, {
      title: l('importBookmarks'),
      icon: 'carbon:upload',
      click: event => searchbar.openURL('!importbookmarks', event),
    })
  }
  searchbarPlugins.addResult(NAME, {
    title: 'Import from another browser...',
    icon: 'carbon:import-export',
    click() {
      tabEditor.hide()
      commandBus.send('browser-import')
    },
  })
}

const without = (all: readonly Place[], shown: readonly Place[]): Place[] => {
  const addresses = new Set(shown.map(({ url }) => url))
  return all.filter(({ url }) => !addresses.has(url))
}

const findSimilar = async ({ tags }: BookmarkSearch): Promise<Place[]> =>
  tags.length > 0 ? places.getSuggestedItemsForTags(tags) : []

function drawSimilar(similar: readonly Place[]): void {
  if (similar.length === 0) return
  searchbarPlugins.addHeading(NAME, { text: l('bookmarksSimilarItems') })
  const rows = similar.map(place => searchbarUtils.createItem(getBookmarkListItemData(place)))
  searchbarPlugins.getContainer(NAME).append(...rows)
}

async function showBookmarks(text: string): Promise<Draw> {
  const search = parseBookmarkSearch(text)
  const [first, suggestedTags] = await Promise.all([
    findBookmarks(search, FIRST_ROWS),
    places.autocompleteTags(search.tags),
  ])
  const isWhole = first.length < FIRST_ROWS

  return () => {
    const tagBar = createTagBar(text, search, suggestedTags)
    searchbarPlugins.getContainer(NAME).append(tagBar)
    const addRows = beginList(search.words !== '')
    addRows(first)
    if (isWhole && text === '') drawImports(first.length)

    setTimeout(async () => {
      // The bar is gone as soon as the list shows something else.
      if (!tagBar.isConnected) return
      const [found, similar] = await Promise.all([
        isWhole ? first : findBookmarks(search),
        findSimilar(search),
      ])
      if (!tagBar.isConnected) return
      addRows(without(found, first))
      if (!isWhole && text === '') drawImports(found.length)
      drawSimilar(without(similar, found))
    }, PAUSE)
  }
}

async function openNewest(text: string): Promise<void> {
  const search = parseBookmarkSearch(text)
  if (search.words === '') return
  const [newest] = await findBookmarks(search, 1)
  if (newest) searchbar.openURL(newest.url)
}

/** Lists the bookmarks and finds them by words and tags. */
export const bookmarkManager = {
  initialize(): void {
    bangsPlugin.registerCustomBang({
      phrase: PHRASE,
      snippet: l('searchBookmarks'),
      showSuggestions: showBookmarks,
      fn: openNewest,
    })
  },
}
