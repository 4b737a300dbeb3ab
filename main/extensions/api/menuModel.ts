import type { ContextMenuFacts } from '../../../messages/tabs/pageEvents.ts'
import { textsOf } from '../../../platform/extensions/manifest.ts'
import { matches } from '../../../platform/extensions/shared/matchPatterns.ts'

/** As the extension gave it: only the id has been checked. */
export type MenuEntry = Record<string, unknown>

export interface RightClick
  extends Pick<ContextMenuFacts, 'linkURL' | 'srcURL' | 'mediaType' | 'selectionText'> {
  pageURL: string
  /** Empty in the top frame. */
  frameURL: string
  isEditable: boolean
}

function contextsOf({ selectionText, linkURL, isEditable, mediaType, frameURL }: RightClick): string[] {
  const special = [
    selectionText && 'selection',
    linkURL && 'link',
    isEditable && 'editable',
    ['image', 'video', 'audio'].includes(mediaType) && mediaType,
  ].filter(name => typeof name === 'string' && name !== '') as string[]
  return ['all', ...special, ...(frameURL ? ['frame'] : []), ...(special.length === 0 ? ['page'] : [])]
}

export function isShown(item: MenuEntry, click: RightClick): boolean {
  const fits = (patterns: unknown, url: string) =>
    textsOf(patterns).length === 0 || matches(textsOf(patterns), url)
  const wanted = textsOf(item.contexts)
  const target = click.linkURL || click.srcURL
  return (
    item.visible !== false &&
    contextsOf(click).some(name => (wanted.length > 0 ? wanted : ['page']).includes(name)) &&
    fits(item.documentUrlPatterns, click.pageURL) &&
    (!target || fits(item.targetUrlPatterns, target))
  )
}

/** Changes the marks as a click on the item does, and gives what the extension is told of the click. */
export function choose(item: MenuEntry, all: MenuEntry[], click: RightClick): Record<string, unknown> {
  const wasChecked = item.checked === true
  if (item.type === 'checkbox') item.checked = !wasChecked
  if (item.type === 'radio') {
    const group = all.filter(
      each => each.type === 'radio' && (each.parentId ?? null) === (item.parentId ?? null),
    )
    for (const each of group) each.checked = each === item
  }
  return {
    menuItemId: item.id,
    editable: click.isEditable,
    pageUrl: click.pageURL,
    parentMenuItemId: item.parentId,
    mediaType: click.mediaType === 'none' ? undefined : click.mediaType,
    linkUrl: click.linkURL || undefined,
    srcUrl: click.srcURL || undefined,
    frameUrl: click.frameURL || undefined,
    selectionText: click.selectionText || undefined,
    ...((item.type === 'checkbox' || item.type === 'radio') && { wasChecked, checked: item.checked }),
  }
}
