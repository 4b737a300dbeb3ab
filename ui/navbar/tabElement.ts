import { withoutTurns } from '../../ext/cleanText.ts'
import { l } from '../../localization/index.ts'
import type { TabRecord } from '../../messages/tabState.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { neighbours } from '../neighbours.ts'
import { readerView } from '../readerView/readerView.ts'
import { BROWSER_ICON, setPicture } from '../util/pictures.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'
import { progressBar } from './progressBar.ts'
import { tabAudio } from './tabAudio.ts'

const MAX_TITLE_LENGTH = 500

function makeCloseButton(): HTMLButtonElement {
  const button = make('button', 'tab-icon tab-close-button', icon('carbon:close'))
  button.type = 'button'
  button.tabIndex = -1
  button.title = 'Close tab'
  return button
}

function makeNotSecureIcon(): HTMLElement {
  const element = icon('carbon:unlocked')
  element.classList.add('tab-icon', 'icon-tab-not-secure')
  element.title = l('connectionNotSecure')
  return element
}

function makeSiteIcon(): HTMLImageElement {
  const image = make('img', 'tab-favicon')
  image.alt = ''
  image.draggable = false
  image.addEventListener('error', () => setPicture(image, BROWSER_ICON))
  return image
}

/** A tab of the strip, still without its title and icons. */
export function makeTabElement(tab: TabRecord): HTMLElement {
  const element = make('div', 'tab-item')
  element.role = 'tab'
  element.tabIndex = -1
  element.dataset.tab = tab.id

  const iconArea = make('div', 'tab-icon-area')
  if (tab.private) {
    const privateIcon = icon('carbon:view-off')
    privateIcon.classList.add('tab-icon', 'icon-tab-is-private')
    iconArea.append(privateIcon)
  }
  iconArea.append(makeCloseButton())

  const titleContainer = make('div', 'title-container', make('span', 'title'))
  // A title that is too long loses its end, whichever way it is written.
  titleContainer.dir = 'auto'

  element.append(readerView.getButton(tab.id), tabAudio.getButton(tab.id), progressBar.create())
  element.append(iconArea, makeSiteIcon(), titleContainer)
  return element
}

export const isNewTab = ({ url }: TabRecord) => url === '' || url === urlParser.parse('zuli://newtab')

function titleOf(tab: TabRecord): string {
  const title = isNewTab(tab) ? '' : tab.title || (tab.loaded ? urlParser.getSourceURL(tab.url) : '')
  return (title || l('newTabLabel')).slice(0, MAX_TITLE_LENGTH)
}

function tooltipOf(tab: TabRecord): string {
  const notes = [
    tab.private && ` (${l('privateTab')})`,
    tab.pinned && ' (pinned)',
    webviews.waitingTabs.has(tab.id) && ' (waiting for your answer)',
  ]
  return withoutTurns(titleOf(tab)) + notes.filter(Boolean).join('')
}

function updateNotSecureIcon(element: HTMLElement, isSecure: boolean | undefined): void {
  const shown = element.querySelector('.icon-tab-not-secure')
  if (isSecure === true) shown?.remove()
  if (isSecure === false && !shown) element.querySelector('.tab-icon-area')?.append(makeNotSecureIcon())
}

function updatePermissionButtons(element: HTMLElement, tabId: string): void {
  const buttons = neighbours.permissionRequests?.getButtons(tabId) ?? []
  for (const shown of element.querySelectorAll<HTMLElement>('.permission-request-icon')) {
    if (!buttons.includes(shown)) shown.remove()
  }
  if (buttons.some(button => button.parentNode !== element)) element.prepend(...buttons)
}

function updateSiteIcon(image: HTMLImageElement, tab: TabRecord): void {
  const address = isNewTab(tab) ? undefined : tab.favicon?.url
  // A page that is still loading has no icon yet: until it has one, the last page's stays, as its title does.
  const isWaiting = !address && tab.loaded === false && !isNewTab(tab) && image.src !== ''
  if (!isWaiting) setPicture(image, address ?? BROWSER_ICON)
}

/** Makes a tab's element show what its record says. */
export function updateTabElement(element: HTMLElement, tab: TabRecord): void {
  element.title = tooltipOf(tab)
  element.classList.toggle('corv-pinned', tab.pinned === true)
  element.classList.toggle('is-asking', webviews.waitingTabs.has(tab.id))
  element.querySelector('.title')!.textContent = titleOf(tab)

  updateSiteIcon(element.querySelector<HTMLImageElement>('.tab-favicon')!, tab)
  tabAudio.updateButton(tab.id, element.querySelector<HTMLElement>('.tab-audio-button')!)
  updatePermissionButtons(element, tab.id)
  updateNotSecureIcon(element, tab.secure)
}
