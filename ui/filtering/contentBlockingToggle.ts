import { hostOf, isWebAddress } from '../../ext/addresses.ts'
import { coversHost, readFiltering, requestDomainIsException } from '../../ext/settings/filtering.ts'
import { l } from '../../localization/index.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { openMenu } from '../elements/menu.ts'
import { tabs } from '../tabState/tabState.ts'
import { settings } from '../util/settings/settings.ts'
import { webviews } from '../webviews/webviews.ts'

const filtering = () => readFiltering(settings.get('filtering'))
const addressOf = (tabId: string) => tabs.get(tabId)?.url ?? ''

/** The setting travels ahead of the reload, which therefore follows it already. */
function setBlocking(url: string, isOn: boolean): void {
  const host = hostOf(url)
  const tabId = tabs.getSelected()
  if (!isWebAddress(url) || tabId === null) return
  const before = filtering()
  const others = before.exceptionDomains.filter(listed => !coversHost(listed, host))
  if (isOn) settings.set('filtering', { ...before, exceptionDomains: others })
  else if (!requestDomainIsException(before, host))
    settings.set('filtering', { ...before, exceptionDomains: [...others, host] })
  webviews.call(tabId, 'reload')
}

/** The shield in the address editor, which frees the tab's site from content blocking. */
export const contentBlockingToggle = {
  enableBlocking: (url: string): void => setBlocking(url, true),
  disableBlocking: (url: string): void => setBlocking(url, false),

  isBlockingEnabled: (url: string): boolean =>
    URL.canParse(url) && !requestDomainIsException(filtering(), hostOf(url)),

  create(): HTMLElement {
    const button = make(
      'button',
      'icon-button tab-editor-button content-blocking-button ignores-keyboard-focus',
      icon('carbon:manage-protection'),
    )
    button.type = 'button'
    button.tabIndex = -1
    button.title = l('settingsPrivacyHeading')
    button.ariaLabel = button.title
    button.ariaHasPopup = 'menu'
    button.addEventListener('click', () => contentBlockingToggle.showMenu(button))
    return button
  },

  showMenu(button: HTMLElement): void {
    const tabId = tabs.getSelected()
    if (tabId === null) return
    const url = addressOf(tabId)
    const checked = contentBlockingToggle.isBlockingEnabled(url)
    const click = () => {
      setBlocking(url, !checked)
      contentBlockingToggle.update(tabId, button)
    }
    openMenu([[{ type: 'checkbox', label: l('enableBlocking'), checked, click }]])
  },

  update(tabId: string, button: HTMLElement): void {
    const url = addressOf(tabId)
    button.hidden = !isWebAddress(url) || filtering().blockingLevel === 0
    button.style.opacity = contentBlockingToggle.isBlockingEnabled(url) ? '1' : '0.4'
  },
}
