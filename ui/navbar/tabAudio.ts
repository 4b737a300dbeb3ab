import { icon } from '../elements/icon.ts'
import { onSelectedTab } from '../tabState/tabState.ts'
import { tabRecord, updateTab, webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'

const muteIcon = 'carbon:volume-mute'
const volumeIcon = 'carbon:volume-up'

/** The speaker on a tab that plays sound, which also mutes it. */
export const tabAudio = {
  getButton(tabId: string): HTMLElement {
    const button = document.createElement('div')
    button.className = 'tab-icon tab-audio-button'
    button.role = 'button'
    button.dataset.tab = tabId
    button.append(icon(volumeIcon))
    button.addEventListener('click', event => {
      event.stopPropagation()
      tabAudio.toggleAudio(tabId)
    })
    tabAudio.updateButton(tabId, button)
    return button
  },

  updateButton(tabId: string, button: HTMLElement): void {
    const tab = tabRecord(tabId)
    button.hidden = !tab?.muted && !tab?.hasAudio
    button.title = tab?.muted ? 'Unmute tab' : 'Mute tab'
    button.firstElementChild?.classList.toggle(muteIcon, tab?.muted === true)
    button.firstElementChild?.classList.toggle(volumeIcon, tab?.muted !== true)
  },

  toggleAudio(tabId: string): void {
    const tab = tabRecord(tabId)
    if (!tab?.hasAudio && !tab?.muted) return
    webviews.call(tabId, 'setAudioMuted', !tab.muted)
    updateTab(tabId, { muted: !tab.muted })
  },

  initialize(): void {
    keybindings.defineShortcut('toggleTabAudio', onSelectedTab(tabAudio.toggleAudio))
    webviews.bindEvent('media-started-playing', tabId => updateTab(tabId, { hasAudio: true }))
    webviews.bindEvent('media-paused', tabId => updateTab(tabId, { hasAudio: false }))
  },
}
