import { l } from '../../localization/index.ts'
import type { Place } from '../../messages/places/places.ts'
import type { IconName } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { places } from '../places/places.ts'
import { autocomplete } from '../searchbar/autocomplete.ts'
import { getTagElement } from './tagChip.ts'
import { ADD_TAG, hasBarTag, isBarTag, parseTags, withBar } from './tags.ts'

/** Gets the bookmark as it was when the editor opened, or null when the user deletes it. */
type OnClose = (bookmark: Place | null) => void

interface Instance {
  bookmark: Place
  editor: HTMLElement
  onClose: OnClose
}

const MAX_SUGGESTIONS = 3

let currentInstance: Instance | undefined

function end(answer: (instance: Instance) => Place | null): void {
  const instance = currentInstance
  if (!instance) return
  currentInstance = undefined
  instance.editor.remove()
  instance.onClose(answer(instance))
}

const editorButton = (name: IconName, label: string, onClick: () => void): HTMLElement =>
  Object.assign(iconButton(name, label, onClick), { tabIndex: -1 })

/** The tags of a bookmark as buttons, with a switch for the bookmarks bar, which is a tag too. */
function createTagArea({ url, tags }: Place) {
  const area = make('div', 'tag-edit-area')
  const barToggle = make('button', 'bar-toggle')
  barToggle.type = 'button'
  barToggle.tabIndex = -1

  function showBarState(isOnBar: boolean): void {
    barToggle.textContent = isOnBar ? 'On the bookmarks bar' : 'Add to bookmarks bar'
    barToggle.title = `${isOnBar ? 'Remove it from' : 'Show it on'} the bookmarks bar (View > Show bookmarks bar)`
    barToggle.ariaPressed = String(isOnBar)
  }

  async function toggle(tag: string): Promise<void> {
    if (await places.toggleTag(url, tag)) toast("The tag couldn't be saved.", true)
    const place = isBarTag(tag) && (await places.getItem(url))
    if (place) showBarState(hasBarTag(place))
  }

  const chip = (tag: string, selected: boolean) => getTagElement(tag, selected, () => toggle(tag))

  barToggle.addEventListener('click', async () => {
    const place = await places.getItem(url)
    if (!place) return
    const isOnBar = !hasBarTag(place)
    if (await places.updateItem(url, { tags: withBar(place.tags, isOnBar) })) {
      toast("The bookmark couldn't be saved.", true)
      return
    }
    showBarState(isOnBar)
    for (const shown of area.querySelectorAll('.tag')) if (isBarTag(shown.textContent)) shown.remove()
    if (isOnBar) area.prepend(chip(ADD_TAG, true))
  })

  area.append(...tags.map(tag => chip(tag, true)))
  showBarState(hasBarTag({ tags }))

  return {
    area,
    barToggle,

    suggest(suggested: readonly string[]): void {
      const others = suggested.filter(tag => !tags.includes(tag)).slice(0, MAX_SUGGESTIONS)
      area.append(...others.map(tag => chip(tag, false)))
    },

    /** Adds typed tags, of which the bookmark may have some already. */
    async add(typed: string): Promise<void> {
      const known = (await places.getItem(url))?.tags ?? []
      for (const tag of parseTags(typed).filter(tag => !known.includes(tag))) {
        area.prepend(chip(tag, true))
        await toggle(tag)
      }
    },
  }
}

/** The field for new tags, completed with the ones that fit the page best. */
function createTagInput(url: string, add: (typed: string) => void): HTMLInputElement {
  const input = make('input', 'tag-input')
  input.placeholder = l('bookmarksAddTag')
  input.ariaLabel = input.placeholder
  input.spellcheck = false
  input.autocomplete = 'off'
  input.addEventListener('input', async event => {
    const { inputType, isComposing } = event as InputEvent
    if (isComposing || !inputType.startsWith('insert')) return
    const typed = input.value
    const ranked = await places.getAllTagsRanked(url)
    const candidates = ranked.map(({ tag }): [string] => [tag])
    if (input.value === typed) autocomplete(input, candidates)
  })
  const commit = () => {
    add(input.value)
    input.value = ''
  }
  input.addEventListener('change', commit)
  input.addEventListener('keydown', event => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    event.stopPropagation()
    commit()
  })
  return input
}

/** Edits the tags of one bookmark at a time, as a row of the result list. */
export const bookmarkEditor = {
  /** Takes the place of a row, which stays hidden behind it. Simplified, it suits a page that is on the screen anyway. */
  async show(
    url: string,
    replacedItem: HTMLElement,
    onClose: OnClose,
    { simplified = false } = {},
  ): Promise<void> {
    const bookmark = await places.getItem(url)
    // Meanwhile the user may have typed on, and the list shows something else.
    if (!bookmark || !replacedItem.isConnected) return
    end(previous => previous.bookmark)

    const tagArea = createTagArea(bookmark)
    const editor = make('div', 'bookmark-editor searchbar-item', tagArea.area, tagArea.barToggle)
    if (simplified) {
      editor.classList.add('simplified')
    } else {
      const { title } = bookmark
      editor.prepend(make('div', 'bookmark-names', make('span', '', title), make('small', '', url)))
      editor.append(editorButton('carbon:checkmark', 'Done', () => end(() => bookmark)))
    }
    editor.append(editorButton('carbon:trash-can', 'Delete bookmark', () => end(() => null)))
    replacedItem.hidden = true
    replacedItem.before(editor)
    currentInstance = { bookmark, editor, onClose }

    tagArea.suggest(await places.getSuggestedTags(url))
    const input = createTagInput(url, tagArea.add)
    tagArea.area.append(input)
    if (editor.isConnected) input.focus()
  },
}
