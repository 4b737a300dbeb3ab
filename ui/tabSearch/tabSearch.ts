import { commandBus } from '../util/commandBus.ts'
import { keybindings } from '../windows/keybindings.ts'

const toggle = async () => (await import('./searchDialog.ts')).toggleTabSearch()

/** Brings the search for open tabs when it is asked for. */
export const tabSearch = {
  initialize(): void {
    keybindings.defineShortcut('showTabSearch', toggle)
    commandBus.handle('tab-search', toggle)

    const button = document.getElementById('corv-tab-search-button') as HTMLButtonElement
    button.title = `Search tabs${keybindings.hint('showTabSearch')}`
    button.ariaLabel = button.title
    // The keyboard is to go back to where it was, not to this button.
    button.addEventListener('mousedown', event => event.preventDefault())
    button.addEventListener('click', toggle)
  },
}
