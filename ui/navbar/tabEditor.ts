import { l } from '../../localization/index.ts'
import { contentBlockingToggle } from '../filtering/contentBlockingToggle.ts'
import { neighbours } from '../neighbours.ts'
import { keyboardNavigationHelper } from '../searchbar/keyboardNavigationHelper.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import { learnIntranet } from '../searchbar/typedAddress.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { urlParser } from '../util/urlParser.ts'
import { webviews } from '../webviews/webviews.ts'

const container = document.getElementById('tab-editor') as HTMLElement
const input = document.getElementById('tab-editor-input') as HTMLInputElement

let star: HTMLElement | undefined
let shield: HTMLElement | undefined
let isShown = false
/** The page's address, if the editor was opened with it. */
let offered: string | undefined
let editedTab = ''
let isTyped = false
/** A text of several lines is being pasted as one. */
let isJoining = false
/** What was typed for tabs that the user has left since. */
const unfinished = new Map<string, string>()

/** The address as the user knows it: that of the page itself, when a viewer shows it. */
function addressOf(tabId: string): string {
  const address = urlParser.getSourceURL(tabs.get(tabId)?.url ?? '')
  return address === 'zuli://newtab' ? '' : address
}

/** The address pill while its text is edited. The result list opens under it. */
export const tabEditor = {
  container,
  input,

  get star(): HTMLElement | undefined {
    return star
  },

  get isShown(): boolean {
    return isShown
  },

  /** Opens on a tab of the shown task, with its address or with another text to start from. */
  show(tabId: string, editingValue = '', showsResults = true): void {
    container.hidden = false
    isShown = true
    isTyped = false
    editedTab = tabId
    unfinished.delete(tabId)
    if (star) neighbours.bookmarkStar?.update(tabId, star)
    if (shield) contentBlockingToggle.update(tabId, shield)
    document.body.classList.add('is-edit-mode')

    offered = editingValue ? undefined : addressOf(tabId)
    input.value = offered ?? editingValue
    input.focus()
    if (!editingValue) input.select()
    input.scrollLeft = 0

    searchbar.show(input)
    if (showsResults) searchbar.showResults(editingValue)
    learnIntranet()
  },

  /** Gives the keyboard to the page, unless something else has taken it already. */
  hide(): void {
    if (!isShown) return
    const hasFocus = [container, searchbar.el].some(element => element.contains(document.activeElement))
    container.hidden = true
    isShown = false
    input.blur()
    searchbar.hide()
    document.body.classList.remove('is-edit-mode')
    if (hasFocus) webviews.focus()
  },

  /** Keeps what was typed for its tab, as the user turns to another one. */
  leaveTab(nextTab: string): void {
    if (!isShown || !isTyped || editedTab === nextTab || !tasks.getTaskContainingTab(editedTab)) return
    const end = shownCompletion() === undefined ? undefined : (input.selectionStart ?? undefined)
    unfinished.set(editedTab, input.value.slice(0, end))
  },

  hasUnfinished: (tabId: string): boolean => unfinished.has(tabId),

  /** Opens on a tab to which the user comes back. */
  resume(tabId: string): void {
    const typed = unfinished.get(tabId)
    tabEditor.show(tabId, typed)
    isTyped = typed !== undefined
  },

  /** The user turns to the page itself, and not to what they were typing for its tab. */
  forget(tabId: string): void {
    unfinished.delete(tabId)
  },

  /** What was typed has done its work. */
  finish(): void {
    isTyped = false
  },

  initialize(): void {
    input.placeholder = l('searchbarPlaceholder')
    star = neighbours.bookmarkStar?.create()
    shield = contentBlockingToggle.create()
    container.append(...(star ? [star] : []), shield)
    keyboardNavigationHelper.addToGroup('searchbar', container)

    input.addEventListener('input', event => {
      const { isComposing, inputType } = event as InputEvent
      // What is typed can be the same address.
      offered = undefined
      isTyped = true
      // Nothing is added to what is pasted either: "/pull/12" is whole.
      const isDeletion = inputType.includes('delete') || inputType === 'insertFromPaste' || isJoining
      if (!isComposing) searchbar.showResults(input.value, { isDeletion })
    })
    input.addEventListener('paste', pasteJoined)
    input.addEventListener('compositionend', () => searchbar.showResults(input.value))
    input.addEventListener('keypress', event => {
      if (event.key === 'Enter') openTyped(event)
      else typeThroughCompletion(event)
    })
    // The engine makes no key press of it.
    input.addEventListener('keydown', event => {
      if (event.key === 'Enter' && event.altKey) openTyped(event)
    })
    document.getElementById('webviews')?.addEventListener('click', tabEditor.hide)
    tasks.on('tab-destroyed', tabId => void unfinished.delete(tabId))
    // The next page may arrive after the user has asked for its address.
    tasks.on('tab-updated', (...[tabId, key]) => {
      if (key === 'url' && isUntouched() && tabId === tabs.getSelected() && addressOf(tabId) !== offered)
        tabEditor.show(tabId)
    })
    // A press in a page can be told after the one that followed it has opened the editor, or another tab.
    webviews.bindEvent('input-event', (tabId, { at }) => {
      if (tabId === webviews.selectedId && !corvellaWindow.isOvertaken(at)) tabEditor.hide()
    })
    addEventListener('focusin', ({ target }) => {
      if (target instanceof Element && target.closest('.popover, #findinpage-bar, #agent-panel'))
        tabEditor.hide()
    })
  },
}

/** The page's address stands there as it was offered, all of it selected. */
function isUntouched(): boolean {
  const { selectionStart, selectionEnd, value } = input
  const isAllSelected = selectionStart === 0 && selectionEnd === value.length
  const { activeElement } = document
  // A page that has just come can take the keyboard for a moment.
  const hasKeyboard =
    activeElement === input || activeElement === document.body || webviews.isPage(activeElement)
  return isShown && hasKeyboard && value === offered && isAllSelected
}

function pasteJoined(event: ClipboardEvent): void {
  const text = event.clipboardData?.getData('text/plain') ?? ''
  const joined = urlParser.joinLines(text)
  if (joined === text) return
  event.preventDefault()
  isJoining = true
  document.execCommand('insertText', false, joined)
  isJoining = false
}

/** What stands in the field is a completion, and not only begins like one. */
function shownCompletion(): string | undefined {
  const { autocompleteText } = input.dataset
  return autocompleteText?.toLowerCase() === input.value.toLowerCase() ? autocompleteText : undefined
}

function openTyped(event: KeyboardEvent): void {
  event.preventDefault()
  // With the key held the text is completed to an address, which is a shortcut of its own.
  if (event.ctrlKey || event.metaKey || !input.value.trim()) return
  const completion = shownCompletion()
  const address = completion && (input.dataset.autocompleteRef || completion)
  if (address) searchbar.openURL(address, event)
  else searchbar.openTyped(input.value, event)
}

/**
 * A typed character that the completion offers anyway takes one off the selected rest: the completion stays as it is,
 * however fast the user types.
 */
function typeThroughCompletion(event: KeyboardEvent): void {
  const { selectionStart, selectionEnd, value } = input
  if (selectionStart === null || selectionEnd !== value.length || shownCompletion() === undefined) return
  // Before its path and its parameters an address is whole, and may be meant without them.
  const isWhole = /^(?:https?:\/\/)?[^/]+$/i.test(value.slice(0, selectionStart + 1))
  const isEnd = (isWhole ? /^[/?#]/ : /^[?#]/).test(value.slice(selectionStart + 1))
  if (event.key !== value[selectionStart] || isEnd) return
  event.preventDefault()
  input.setSelectionRange(selectionStart + 1, value.length)
  searchbar.showResults(value.slice(0, selectionStart + 1))
}
