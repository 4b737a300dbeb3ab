import type { FolderEntry } from '../../../messages/windows/fileChooser.ts'
import type { FileFilter } from '../../../messages/windows/windows.ts'

export type SortKey = 'name' | 'size' | 'modified'
export interface Order {
  key: SortKey
  isDescending: boolean
}

const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Folders come first in every order, and what is equal goes by name. */
export function sortEntries(entries: FolderEntry[], { key, isDescending }: Order): FolderEntry[] {
  const direction = isDescending ? -1 : 1
  return entries.toSorted((a, b) => {
    if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1
    const byName = names.compare(a.name, b.name)
    const byKey = key === 'name' || (key === 'size' && a.isFolder) ? byName : a[key] - b[key]
    return direction * byKey || byName
  })
}

const takesAll = (filter: FileFilter | undefined): boolean => !filter || filter.extensions.includes('*')

export function matchesFilter(name: string, filter: FileFilter | undefined): boolean {
  const lower = name.toLowerCase()
  return (
    takesAll(filter) || filter!.extensions.some(extension => lower.endsWith(`.${extension.toLowerCase()}`))
  )
}

/** A name to save under, with the first ending of the chosen type when it has none of them. */
export function withExtension(name: string, filter: FileFilter | undefined): string {
  const extension = filter?.extensions[0]
  return !extension || matchesFilter(name, filter) ? name : `${name}.${extension}`
}
