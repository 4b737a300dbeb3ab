import { mayLeadTo } from '../../ext/addresses.ts'
import { fillInWords } from '../../ext/searchEngines/searchEngines.ts'
import { fill, l } from '../../localization/index.ts'
import { saveAddress } from '../downloads/saveAddress.ts'
import type { MenuItem } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserParity } from '../tabs/browserParity.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { swallow } from '../util/debug.ts'
import { searchEngine } from '../util/searchEngine.ts'
import { settings } from '../util/settings/settings.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'
import type { PageClick } from './pageMenuSection.ts'

const LONGEST_HEADING = 60

const heading = (address: string): MenuItem => ({
  label: address.length > LONGEST_HEADING ? `${address.slice(0, LONGEST_HEADING)}...` : address,
  enabled: false,
})

function openTab(url: string, isPrivate: boolean): void {
  const openInBackground = settings.get('openTabsInForeground') !== true
  browserUI.addTab(tabs.add({ url, private: isPrivate }), { enterEditMode: false, openInBackground })
}

/** An embedded page counts as a link to itself. */
export function linkOf({ linkURL, frameURL, tab }: PageClick): string {
  const link = linkURL || (frameURL !== tab.url ? frameURL : '')
  return link === 'about:srcdoc' ? '' : link
}

export const imageOf = ({ mediaType, srcURL }: PageClick): string => (mediaType === 'image' ? srcURL : '')

/** The menu leads nowhere that a click in the page would not. */
const isInReach = (address: string, { tab }: PageClick): boolean =>
  address !== '' && mayLeadTo(address, urlParser.getSourceURL(tab.url))

export function linkItems(click: PageClick): MenuItem[] {
  const link = linkOf(click)
  const { tab } = click
  if (!isInReach(link, click)) return []
  // A mail address or a script is no page: a tab would search the web for it.
  if (!urlParser.isURL(link)) return [heading(link)]
  return [
    heading(link),
    ...(tab.private ? [] : [{ label: l('openInNewTab'), click: () => openTab(link, false) }]),
    { label: l('openInNewPrivateTab'), click: () => openTab(link, true) },
    { label: l('saveLinkAs'), click: () => saveAddress(tab.id, link) },
  ]
}

export function imageItems(click: PageClick): MenuItem[] {
  const image = imageOf(click)
  const { tab } = click
  if (!isInReach(image, click)) return []
  return [
    heading(image),
    { label: l('viewImage'), click: () => webviews.update(tab.id, image) },
    ...(tab.private ? [] : [{ label: l('openImageInNewTab'), click: () => openTab(image, false) }]),
    { label: l('openImageInNewPrivateTab'), click: () => openTab(image, true) },
    { label: l('saveImageAs'), click: () => saveAddress(tab.id, image) },
  ]
}

export function searchItems({ tab, selectionText }: PageClick): MenuItem[] {
  if (!selectionText) return []
  const { name, searchURL } = searchEngine.getCurrent()
  const click = () => {
    const url = fillInWords(searchURL, selectionText)
    browserUI.addTab(tabs.add({ url, private: tab.private }), { enterEditMode: false })
  }
  return [{ label: fill(l('searchWith'), { '%s': name }), click }]
}

/** What the address items of the clipboard section copy. */
function copyAddressItems(click: PageClick): MenuItem[] {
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

export function clipboardItems(click: PageClick): MenuItem[] {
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

export function navigationItems({ tab }: PageClick): MenuItem[] {
  return [
    { label: l('goBack'), click: () => void webviews.goBackIgnoringRedirects(tab.id).catch(swallow) },
    { label: l('goForward'), click: () => webviews.goForward(tab.id) },
  ]
}

export function developerItems({ tab, x, y }: PageClick): MenuItem[] {
  const source: MenuItem = { label: 'View page source', click: () => browserParity.viewSource(tab.id) }
  const inspect = { label: l('inspectElement'), click: () => webviews.call(tab.id, 'inspectElement', x, y) }
  return browserParity.sourceURLFor(tab.id) === undefined ? [inspect] : [source, inspect]
}
