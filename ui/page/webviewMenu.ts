import { fillInWords } from '../../ext/searchEngines/searchEngines.ts'
import { fill, l } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import type { ContextMenuFacts } from '../../messages/tabs/pageEvents.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { settings } from '../util/settings/settings.ts'
import { tabRecord, webviews } from '../webviews/webviews.ts'

/** A right-click in a page. */
interface Click extends ContextMenuFacts {
  tab: TabRecord
  /** Words for the clicked one, when its spelling is wrong. */
  spellings: string[] | null
}

const LONGEST_HEADING = 60
const MAX_SPELLINGS = 3

const heading = (address: string): MenuItem => ({
  label: address.length > LONGEST_HEADING ? `${address.slice(0, LONGEST_HEADING)}...` : address,
  enabled: false,
})

function openTab(url: string, isPrivate: boolean): void {
  const openInBackground = settings.get('openTabsInForeground') !== true
  browserUI.addTab(tabs.add({ url, private: isPrivate }), { enterEditMode: false, openInBackground })
}

/** An embedded page counts as a link to itself. */
function linkOf({ linkURL, frameURL, tab }: Click): string {
  const link = linkURL || (frameURL !== tab.url ? frameURL : '')
  return link === 'about:srcdoc' ? '' : link
}

const imageOf = ({ mediaType, srcURL }: Click): string => (mediaType === 'image' ? srcURL : '')

function spellingItems({ tab, editedWord, spellings }: Click): MenuItem[] {
  if (!spellings) return []
  const items: MenuItem[] = spellings.slice(0, MAX_SPELLINGS).map(word => ({
    label: word,
    click: () => webviews.call(tab.id, 'replaceMisspelling', word),
  }))
  // What was written in a private tab leaves no trace.
  if (!tab.private) {
    const click = () => ipc.send('addWordToSpellCheckerDictionary', editedWord)
    items.push({ label: l('addToDictionary'), click })
  }
  return items
}

function linkItems(click: Click): MenuItem[] {
  const link = linkOf(click)
  const { tab } = click
  if (!link) return []
  return [
    heading(link),
    ...(tab.private ? [] : [{ label: l('openInNewTab'), click: () => openTab(link, false) }]),
    { label: l('openInNewPrivateTab'), click: () => openTab(link, true) },
    { label: l('saveLinkAs'), click: () => webviews.call(tab.id, 'downloadURL', link) },
  ]
}

function imageItems(click: Click): MenuItem[] {
  const image = imageOf(click)
  const { tab } = click
  if (!image) return []
  return [
    heading(image),
    { label: l('viewImage'), click: () => webviews.update(tab.id, image) },
    ...(tab.private ? [] : [{ label: l('openImageInNewTab'), click: () => openTab(image, false) }]),
    { label: l('openImageInNewPrivateTab'), click: () => openTab(image, true) },
    { label: l('saveImageAs'), click: () => webviews.call(tab.id, 'downloadURL', image) },
  ]
}

function searchItems({ tab, selectionText }: Click): MenuItem[] {
  if (!selectionText) return []
  const { name, searchURL } = searchEngine.getCurrent()
  const click = () => {
    const url = fillInWords(searchURL, selectionText)
    browserUI.addTab(tabs.add({ url, private: tab.private }), { enterEditMode: false })
  }
  return [{ label: fill(l('searchWith'), { '%s': name }), click }]
}

/** What the address items of the clipboard section copy. */
function copyAddressItems(click: Click): MenuItem[] {
  const link = linkOf(click)
  const copyItem = (label: string, text: string): MenuItem => ({
    label,
    click: () => void navigator.clipboard.writeText(text),
  })
  if (link.startsWith('mailto:')) {
    const [address] = link.slice('mailto:'.length).split('?')
    return address ? [copyItem(l('copyEmailAddress'), address)] : []
  }
  const address = link || (click.srcURL.startsWith('blob:') ? '' : click.srcURL)
  return address ? [copyItem(l('copyLink'), address)] : []
}

function clipboardItems(click: Click): MenuItem[] {
  const { tab, x, y, selectionText, editFlags } = click
  const items: MenuItem[] = []
  if (imageOf(click))
    items.push({ label: l('copy'), click: () => webviews.call(tab.id, 'copyImageAt', x, y) })
  else if (selectionText) items.push({ label: l('copy'), click: () => webviews.call(tab.id, 'edit', 'copy') })
  if (editFlags.canPaste) {
    items.push(
      { label: l('paste'), click: () => webviews.call(tab.id, 'edit', 'paste') },
      { label: l('pasteAndMatchStyle'), click: () => webviews.call(tab.id, 'edit', 'pasteAndMatchStyle') },
    )
  }
  return [...items, ...copyAddressItems(click)]
}

function navigationItems({ tab }: Click): MenuItem[] {
  return [
    { label: l('goBack'), click: () => void webviews.goBackIgnoringRedirects(tab.id).catch(swallow) },
    { label: l('goForward'), click: () => webviews.call(tab.id, 'goForward') },
  ]
}

function developerItems({ tab, x, y }: Click): MenuItem[] {
  const source: MenuItem = { label: 'View page source', click: () => browserParity.viewSource(tab.id) }
  const inspect = { label: l('inspectElement'), click: () => webviews.call(tab.id, 'inspectElement', x, y) }
  return browserParity.sourceURLFor(tab.id) === undefined ? [inspect] : [source, inspect]
}

const SECTIONS = [
  spellingItems,
  linkItems,
  imageItems,
  searchItems,
  clipboardItems,
  navigationItems,
  developerItems,
]

/** The menu of a page, for what was right-clicked in it. */
export const webviewMenu = {
  async showMenu(tabId: string, facts: ContextMenuFacts): Promise<void> {
    const [spellings, zoomFactor] = await Promise.all([
      facts.editedWord ? ipc.invoke('findSpellings', facts.editedWord) : null,
      webviews.callAsync(tabId, 'getZoomFactor'),
    ])
    const tab = tabRecord(tabId)
    if (!tab || tabId !== tabs.getSelected()) return
    const click: Click = { ...facts, tab, spellings }
    const { x, y } = webviews.getViewBounds()
    const at = { x: x + facts.x * zoomFactor, y: y + facts.y * zoomFactor }
    openMenu(
      SECTIONS.map(section => section(click)),
      at,
    )
  },

  initialize(): void {
    webviews.bindEvent('context-menu', (tabId, facts) => {
      webviewMenu.showMenu(tabId, facts).catch(error => console.error(error))
    })
  },
}
