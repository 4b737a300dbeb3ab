import { openMenu } from '../elements/menu.ts'
import { keybindings } from '../windows/keybindings.ts'
import { applicationMenu } from './applicationMenu.ts'

const button = document.getElementById('menu-button') as HTMLButtonElement

/** Opens the browser's whole menu. */
export const menuButton = {
  showSecondaryMenu(): void {
    openMenu(applicationMenu.getSections(), button)
  },

  initialize(): void {
    // The menu's Edit items act where the keyboard is, and it goes back there.
    button.addEventListener('mousedown', event => event.preventDefault())
    button.addEventListener('click', menuButton.showSecondaryMenu)
    keybindings.defineShortcut('showMenu', menuButton.showSecondaryMenu)
  },
}
