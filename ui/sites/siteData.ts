import { tabs } from '../tabState/tabState.ts'
import { commandBus } from '../util/commandBus.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

const siteInfo = async () => (await import('./siteInfo.ts')).siteInfo
const openClearData = async () => (await import('./clearData.ts')).clearData.open()

/** Makes the address pill's icon the button of the site's popover, for as long as a site is shown. */
function hookIcon(): void {
  const icon = document.getElementById('omnibox-icon') as HTMLElement
  const isButton = () => 'site' in icon.dataset
  const announce = () => {
    icon.role = isButton() ? 'button' : null
    icon.tabIndex = isButton() ? 0 : -1
    icon.ariaLabel = isButton() ? 'View site information' : null
    icon.ariaHidden = isButton() ? null : 'true'
  }
  new MutationObserver(announce).observe(icon, { attributeFilter: ['data-site'] })
  announce()
  // Else the pill would turn into its editor.
  icon.addEventListener('mousedown', event => {
    if (!isButton() || event.button > 2) return
    event.preventDefault()
    event.stopPropagation()
  })
  icon.addEventListener('keydown', event => {
    if (!isButton() || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    icon.click()
  })
  icon.addEventListener('click', async event => {
    if (!isButton()) return
    event.stopPropagation()
    const popover = await siteInfo()
    popover.toggle()
  })
}

/** Brings the site's popover, Site settings and Clear browsing data when they are asked for. */
export const siteData = {
  initialize(): void {
    keybindings.defineShortcut('clearBrowsingData', openClearData)
    commandBus.handle('clear-browsing-data', openClearData)
    commandBus.handle('site-settings', async args =>
      (await import('./siteSettings.ts')).siteSettings.open(args),
    )
    commandBus.handle('site-info', async () => (await siteInfo()).open(tabs.getSelected()))
    webviews.bindIPC('showSiteSettings', () => commandBus.send('site-settings'))
    webviews.bindIPC('showClearBrowsingData', () => commandBus.send('clear-browsing-data'))
    hookIcon()
  },
}
