import { createEmitter } from '../util/emitter.ts'
import { ipc } from '../util/ipc.ts'
import { urlParser } from '../util/urlParser.ts'
import { platformType } from '../util/windowState.ts'
import { webviews } from '../webviews/webviews.ts'
import { keybindings } from '../windows/keybindings.ts'
import { keyboardNavigationHelper } from './keyboardNavigationHelper.ts'
import { searchbarPlugins } from './searchbarPlugins.ts'
import { intranetAddress } from './typedAddress.ts'

/** What the address editor tells about a change of its text. */
export interface InputFlags {
  /** The change took text away: nothing is completed then. */
  isDeletion?: boolean
}

/** A text or an address that the user chose to open. */
export interface SelectedURL {
  url: string
  background: boolean
  inNewTab?: boolean
}

interface SearchbarEvents {
  'url-selected': [selection: SelectedURL]
}

const element = document.getElementById('searchbar') as HTMLElement
const events = createEmitter<SearchbarEvents>()

let associatedInput: HTMLInputElement | null = null

/** The result list under the address editor, and the one way in which the interface opens an address. */
export const searchbar = {
  el: element,
  events,

  /** The field that the list belongs to; null while it is hidden. */
  get associatedInput(): HTMLInputElement | null {
    return associatedInput
  },

  show(input: HTMLInputElement): void {
    associatedInput = input
    element.hidden = false
  },

  hide(): void {
    associatedInput = null
    element.hidden = true
    ipc.send('typedText', '')
    searchbarPlugins.clearAll()
  },

  /** Answers a typed text. */
  showResults(text: string, flags: InputFlags = {}): void {
    if (!associatedInput) return
    ipc.send('typedText', text)
    searchbarPlugins.run(text, associatedInput, flags)
    element.scrollTop = 0
  },

  /** True when the address opened in the background. */
  openURL(url: string, event?: MouseEvent | KeyboardEvent): boolean {
    if (searchbarPlugins.runURLHandlers(url)) return false
    const background = Boolean(platformType === 'mac' ? event?.metaKey : event?.ctrlKey)
    events.emit('url-selected', { url, background, inNewTab: event?.altKey })
    if (!background) webviews.focus()
    else if (element.contains(document.activeElement)) associatedInput?.focus()
    return background
  },

  /** Opens a text as it was typed or pasted. */
  openTyped: (text: string, event?: KeyboardEvent): boolean =>
    searchbar.openURL(intranetAddress(text) ?? text, event),

  initialize(): void {
    keybindings.defineShortcut('completeSearchbar', openCompleted)
  },
}

/** Opens a typed name as that of a site: "example" as example.com. */
function openCompleted(): void {
  if (!associatedInput || document.activeElement !== associatedInput) return
  const name = associatedInput.value.trim()
  if (!name) return
  const url = urlParser.isPossibleURL(name) ? name : urlParser.parse(`${name}.com`)
  events.emit('url-selected', { url, background: false })
}

// The keyboard stays in the field, wherever in the list the user presses.
element.addEventListener('mousedown', event => {
  if (!(event.target as Element).closest('input')) event.preventDefault()
})
// Whoever types on while a row has the focus means the field.
element.addEventListener('keydown', event => {
  const isCommand = event.ctrlKey || event.metaKey || event.altKey || event.defaultPrevented
  const isTyping = /^(?:.|Backspace)$/u.test(event.key) && !(event.target instanceof HTMLInputElement)
  if (isTyping && !isCommand) associatedInput?.focus()
})
searchbarPlugins.initialize(searchbar.openURL)
keyboardNavigationHelper.addToGroup('searchbar', element)
