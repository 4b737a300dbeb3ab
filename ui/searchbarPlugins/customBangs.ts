import { l } from '../../localization/index.ts'
import { toast } from '../elements/toast.ts'
import { contentBlockingToggle } from '../filtering/contentBlockingToggle.ts'
import { isNewTab } from '../navbar/tabElement.ts'
import { neighbours } from '../neighbours.ts'
import { clearHistory } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { bookmarkOf } from '../places/tabBookmark.ts'
import { tabs } from '../tabState/tabState.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { bangsPlugin, type CustomBang } from './bangsPlugin.ts'
import { taskBangs } from './taskBangs.ts'

/** By then the page stands where its picture was. */
const PAGE_IS_BACK_AFTER = 400

const onSelectedTab =
  (run: (tabId: string, text: string) => void) =>
  (text: string): void => {
    const selected = tabs.getSelected()
    if (selected !== null) run(selected, text)
  }

const addressOf = (tabId: string): string => tabs.get(tabId)?.url ?? ''

async function importBookmarks(): Promise<void> {
  const converter = neighbours.bookmarkConverter
  try {
    const html = await converter?.openFile()
    if (html !== undefined) toast(`Bookmarks imported: ${await converter?.import(html)}`)
  } catch (error) {
    toast((error as Error).message, true)
  }
}

async function exportBookmarks(): Promise<void> {
  const text = await neighbours.bookmarkConverter?.exportAll()
  if (text) await ipc.invoke('saveTextFile', { name: 'bookmarks.html', text })
}

/** Keeps the tags that the bookmark has. */
async function addBookmark(tabId: string, text: string): Promise<void> {
  const tab = tabs.get(tabId)!
  if (isNewTab(tab)) return
  const words = text.split(/\s+/).map(word => word.replace('#', ''))
  const { url, known } = await bookmarkOf(tab.url)
  const tags = new Set([...(known?.tags ?? []), ...words.filter(Boolean)])
  const fields = { isBookmarked: true, tags: [...tags], ...(!known && { title: tab.title }) }
  if (await places.updateItem(url, fields)) toast("The bookmark couldn't be saved.", true)
}

const pageBangs = (): CustomBang[] => [
  {
    phrase: '!settings',
    snippet: l('viewSettings'),
    icon: 'carbon:settings',
    isAction: true,
    fn: onSelectedTab(tabId => webviews.update(tabId, 'zuli://settings')),
  },
  {
    phrase: '!back',
    snippet: l('goBack'),
    isAction: true,
    fn: onSelectedTab(tabId => void webviews.goBackIgnoringRedirects(tabId).catch(swallow)),
  },
  {
    phrase: '!forward',
    snippet: l('goForward'),
    isAction: true,
    fn: onSelectedTab(tabId => webviews.goForward(tabId)),
  },
  {
    phrase: '!screenshot',
    snippet: l('takeScreenshot'),
    icon: 'carbon:image',
    isAction: true,
    fn: onSelectedTab(id => setTimeout(() => ipc.send('saveViewCapture', { id }), PAGE_IS_BACK_AFTER)),
  },
  {
    phrase: '!clearhistory',
    snippet: l('clearHistory'),
    icon: 'carbon:trash-can',
    isAction: true,
    fn: clearHistory,
  },
]

const blockingBangs = (): CustomBang[] => [
  {
    phrase: '!enableblocking',
    snippet: l('enableBlocking'),
    isAction: true,
    fn: onSelectedTab(tabId => contentBlockingToggle.enableBlocking(addressOf(tabId))),
  },
  {
    phrase: '!disableblocking',
    snippet: l('disableBlocking'),
    isAction: true,
    fn: onSelectedTab(tabId => contentBlockingToggle.disableBlocking(addressOf(tabId))),
  },
]

const bookmarkFileBangs = (): CustomBang[] => [
  {
    phrase: '!importbookmarks',
    snippet: l('importBookmarks'),
    icon: 'carbon:upload',
    isAction: true,
    fn: importBookmarks,
  },
  {
    phrase: '!exportbookmarks',
    snippet: l('exportBookmarks'),
    icon: 'carbon:download',
    isAction: true,
    fn: exportBookmarks,
  },
]

/** The commands that come with the browser. */
export const customBangs = {
  initialize(): void {
    const addBookmarkBang: CustomBang = {
      phrase: '!addbookmark',
      snippet: l('addBookmark'),
      icon: 'carbon:star',
      fn: onSelectedTab(addBookmark),
    }
    const all = [...pageBangs(), ...blockingBangs(), ...taskBangs(), ...bookmarkFileBangs(), addBookmarkBang]
    all.forEach(bangsPlugin.registerCustomBang)
  },
}
