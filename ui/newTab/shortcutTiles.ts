import { withScheme } from '../../ext/addresses.ts'
import { make } from '../elements/make.ts'
import { textField } from '../elements/textField.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { settings } from '../util/settings/settings.ts'
import {
  getShortcuts,
  isShortcutAddress,
  MAX_NAME_LENGTH,
  MAX_SHORTCUTS,
  MAX_URL_LENGTH,
  type Shortcut,
  saveShortcuts,
} from './shortcuts.ts'

const stop = (event: Event) => event.stopPropagation()

function makePlate({ name, icon }: Shortcut): HTMLElement {
  const [letter = '?'] = name
  const plate = make('span', 'ntp-tile-plate')
  const showLetter = () => plate.replaceChildren(letter.toUpperCase())
  if (!icon) {
    showLetter()
    return plate
  }
  const picture = make('img', 'ntp-tile-icon')
  picture.alt = ''
  picture.draggable = false
  picture.addEventListener('error', showLetter)
  picture.src = icon
  plate.append(picture)
  return plate
}

function makeRemoveButton({ name, url }: Shortcut): HTMLElement {
  const button = make('button', 'ntp-tile-remove', '×')
  button.type = 'button'
  button.title = `Remove ${name}`
  button.ariaLabel = button.title
  button.addEventListener('mousedown', stop)
  button.addEventListener('click', event => {
    event.stopPropagation()
    event.preventDefault()
    saveShortcuts(getShortcuts().filter(shortcut => shortcut.url !== url))
  })
  return button
}

function makeTile(shortcut: Shortcut): HTMLElement {
  const { name, url } = shortcut
  const tile = make('a', 'ntp-tile')
  tile.href = url
  tile.draggable = false
  tile.title = `${name} - ${url.replace(/^https:\/\//, '')}`
  tile.append(makePlate(shortcut), make('span', 'ntp-tile-label', name), makeRemoveButton(shortcut))

  const open = (event: MouseEvent, background: boolean) => {
    event.preventDefault()
    event.stopPropagation()
    searchbar.events.emit('url-selected', { url, background })
  }
  tile.addEventListener('click', event => open(event, event.ctrlKey || event.metaKey))
  tile.addEventListener('auxclick', event => {
    if (event.button === 1) open(event, true)
  })
  return tile
}

function findFault(name: string, url: string): string | undefined {
  if (!name) return 'Give the shortcut a name.'
  if (!isShortcutAddress(url)) return 'Use a web address starting with http:// or https://.'
  if (getShortcuts().some(shortcut => shortcut.url === url)) return 'That address is already a shortcut.'
  return undefined
}

/** The tile at the end of the row, with the form that it opens. */
function addShortcutTile(): HTMLElement {
  const container = make('div', 'ntp-add-tile')
  const opener = make('button', 'ntp-tile')
  opener.type = 'button'
  opener.title = 'Add shortcut'
  opener.append(make('span', 'ntp-tile-plate', '+'), make('span', 'ntp-tile-label', 'Add shortcut'))

  const name = textField({ placeholder: 'Name', ariaLabel: 'Shortcut name', maxLength: MAX_NAME_LENGTH })
  const address = textField({
    placeholder: 'https://example.com',
    ariaLabel: 'Shortcut URL',
    maxLength: MAX_URL_LENGTH,
  })
  const fault = make('p', 'ntp-tile-fault')
  fault.role = 'status'
  const cancel = make('button', 'button', 'Cancel')
  cancel.type = 'button'
  const buttons = make('div', 'ntp-tile-buttons')
  buttons.append(cancel, make('button', 'button primary', 'Save'))
  const form = make('form', 'ntp-tile-form')
  form.noValidate = true
  form.hidden = true
  form.append(name, address, fault, buttons)
  container.append(opener, form)

  const show = (isOpen: boolean) => {
    opener.hidden = isOpen
    form.hidden = !isOpen
    fault.textContent = ''
    form.reset()
    if (!isOpen) return
    name.focus()
    form.scrollIntoView({ block: 'nearest' })
  }
  const close = () => {
    show(false)
    opener.focus()
  }
  opener.addEventListener('click', () => show(true))
  cancel.addEventListener('click', close)
  form.addEventListener('submit', event => {
    event.preventDefault()
    const shortcut = { name: name.value.trim(), url: withScheme(address.value), icon: null }
    fault.textContent = findFault(shortcut.name, shortcut.url) ?? ''
    if (!fault.textContent) saveShortcuts([...getShortcuts(), shortcut])
  })

  for (const type of ['click', 'mousedown', 'keypress', 'keyup']) container.addEventListener(type, stop)
  container.addEventListener('keydown', event => {
    // The window's shortcuts must not act while the user types.
    event.stopPropagation()
    if (event.key === 'Escape' && !form.hidden) close()
  })
  return container
}

/** The user's sites on the new tab page. */
export const shortcutTiles = {
  renderShortcuts(): void {
    const shortcuts = getShortcuts()
    const tiles = shortcuts.map(makeTile)
    if (shortcuts.length < MAX_SHORTCUTS) tiles.push(addShortcutTile())
    document.getElementById('ntp-shortcuts')?.replaceChildren(...tiles)
  },

  initialize(): void {
    settings.listen('ntpShortcuts', shortcutTiles.renderShortcuts)
  },
}
