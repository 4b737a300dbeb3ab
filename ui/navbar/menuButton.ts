import { applicationMenu } from '../commands/applicationMenu.ts'
import { keybindings } from '../commands/keybindings.ts'
import { openMenu } from '../elements/menu.ts'

const button = document.getElementById('menu-button') as HTMLButtonElement

/** Opens the browser's whole menu. */
export const menuButton = {
  showSecondaryMenu(): void {
    openMenu(applicationMenu.getSections(), button)
  },

  initialize(): void {
    button.addEventListener('click', menuButton.showSecondaryMenu)
    keybindings.defineShortcut('showMenu', menuButton.showSecondaryMenu)
  },
}
