import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { searchbarPlugins } from '../searchbar/searchbarPlugins.ts'

const NAME = 'shortcutButtons'

const shortcuts: [icon: IconName, text: string][] = [
  ['carbon:recently-viewed', '!history '],
  ['carbon:star', '!bookmarks '],
  ['carbon:overflow-menu-horizontal', '!'],
]

function createButton(iconName: IconName, text: string, input: HTMLInputElement): HTMLElement {
  const button = make('button', 'searchbar-shortcut', icon(iconName))
  Object.assign(button, { type: 'button', tabIndex: -1, title: text })
  button.addEventListener('click', () => {
    input.value = text
    input.focus()
    searchbar.showResults(text)
  })
  return button
}

/** Leads from an empty address editor to the commands that list something. */
export const shortcutButtons = {
  initialize(): void {
    searchbarPlugins.register(NAME, {
      trigger: text => text === '',
      showResults: (_text, input) => () =>
        searchbarPlugins
          .getContainer(NAME)
          .append(...shortcuts.map(([iconName, text]) => createButton(iconName, text, input))),
    })
  },
}
