import { l } from '../../localization/index.ts'
import type { Place } from '../../messages/places/places.ts'
import { make } from '../elements/make.ts'
import { type MenuItem, openMenu } from '../elements/menu.ts'
import { showPrompt } from '../elements/prompt.ts'
import { toast } from '../elements/toast.ts'
import { forgetPlace } from '../places/deleteHistory.ts'
import { places } from '../places/places.ts'
import { findBookmarks } from './bookmarks.ts'
import { parseTags, replaceTag } from './tags.ts'

interface TagOptions {
  /** A click takes a selected tag's button away; true when absent. */
  autoRemove?: boolean
  /** Offers a menu that changes the tag everywhere; called when that is done. */
  onModify?: () => void
}

async function changeAll(tag: string, change: (place: Place) => Promise<unknown>): Promise<void> {
  const tagged = (await findBookmarks()).filter(({ tags }) => tags.includes(tag))
  const failures = (await Promise.all(tagged.map(change))).filter(Boolean)
  if (failures.length > 0) toast("Some bookmarks couldn't be changed.", true)
}

async function rename(tag: string): Promise<void> {
  const answer = await showPrompt({
    title: l('bookmarksRenameTag'),
    values: [{ id: 'name', placeholder: l('bookmarksRenameTag') }],
    ok: l('dialogConfirmButton'),
    cancel: l('dialogSkipButton'),
    width: 500,
  })
  const names = answer ? parseTags(answer.name ?? '') : []
  if (names.length === 0) return
  await changeAll(tag, ({ url, tags }) => places.updateItem(url, { tags: replaceTag(tags, tag, ...names) }))
}

function menuOf(tag: string, onModify: () => void): MenuItem[] {
  const item = (label: string, act: () => Promise<void>): MenuItem => ({
    label,
    click: () => void act().then(onModify),
  })
  return [
    item(l('bookmarksRenameTag'), () => rename(tag)),
    item(l('bookmarksDeleteTag'), () =>
      changeAll(tag, ({ url, tags }) => places.updateItem(url, { tags: replaceTag(tags, tag) })),
    ),
    item(l('deleteBookmarksWithTag'), () => changeAll(tag, ({ url }) => forgetPlace(url))),
  ]
}

/** A tag as a button: one that a bookmark has or a filter asks for, or one that is offered. */
export function getTagElement(
  tag: string,
  selected: boolean,
  onClick: () => void,
  { autoRemove = true, onModify }: TagOptions = {},
): HTMLElement {
  const chip = make('button', '', tag)
  chip.type = 'button'
  chip.tabIndex = -1
  const mark = (isSelected: boolean) => {
    chip.className = `tag ${isSelected ? 'selected' : 'suggested'}`
    chip.ariaPressed = String(isSelected)
  }
  mark(selected)
  chip.addEventListener('click', () => {
    const wasSelected = chip.classList.contains('selected')
    onClick()
    if (!wasSelected) mark(true)
    else if (autoRemove) chip.remove()
  })
  if (onModify) {
    chip.addEventListener('contextmenu', event => {
      event.preventDefault()
      event.stopPropagation()
      openMenu([menuOf(tag, onModify)])
    })
  }
  return chip
}
