import type { Place } from '../../messages/places/places.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { make } from '../elements/make.ts'
import { textField } from '../elements/textField.ts'
import { toast } from '../elements/toast.ts'
import { places } from '../places/places.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { hasBarTag, isBarTag, parseTags, withBar } from './tags.ts'

const MAX_TITLE = 500

const overlay = makeOverlay({ id: 'corv-bmb-edit', title: 'Edit bookmark', icon: 'carbon:bookmark' })

function createForm(bookmark: Place): HTMLFormElement {
  const { url, tags } = bookmark
  const title = textField({ name: 'title', maxLength: MAX_TITLE, value: bookmark.title })
  title.dataset.autofocus = ''
  const tagText = textField({ name: 'tags', value: tags.filter(tag => !isBarTag(tag)).join(', ') })
  tagText.placeholder = 'work, reading'
  const onBar = make('input')
  onBar.type = 'checkbox'
  onBar.name = 'onBar'
  onBar.checked = hasBarTag(bookmark)

  const save = make('button', 'button primary', 'Save')
  const form = make(
    'form',
    'bookmark-form',
    make('label', 'labelled', 'Name', title),
    make('p', 'corv-sd-muted', url),
    make('label', 'labelled', 'Tags (comma separated)', tagText),
    make('label', 'check', onBar, 'Show on the bookmarks bar (tag "bar")'),
    buttonRow(button('Cancel', overlay.close), save),
  )
  form.noValidate = true
  form.addEventListener('submit', async event => {
    event.preventDefault()
    save.disabled = true
    const typed = parseTags(tagText.value).filter(tag => !isBarTag(tag))
    const failure = await places.updateItem(url, {
      title: title.value.trim() || url,
      tags: withBar([...typed, ...tags.filter(isBarTag)], onBar.checked),
    })
    save.disabled = false
    if (failure) toast('Could not save the bookmark.', true)
    else if (form.isConnected) overlay.close()
  })
  return form
}

/** Changes a bookmark's name and tags. */
export function editBookmark(bookmark: Place): void {
  overlay.show()
  overlay.body.replaceChildren(createForm(bookmark))
  overlay.focusFirst()
}
