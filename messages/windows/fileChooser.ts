import { fromAnyWindow } from '../define.ts'
import type { FileFilter } from './windows.ts'

/** What the main process asks a window to choose. */
export interface FileChooserRequest {
  /** Named in every message about this chooser; without a chooser that is open nobody reads a folder. */
  session: string
  mode: 'open' | 'save'
  title?: string
  buttonLabel?: string
  filters: FileFilter[]
  canChoose: { files: boolean; folders: boolean; several: boolean }
  /** Where it begins, and the name it proposes. */
  folder: string
  name: string
  places: ChooserPlace[]
  /** A page has brought it up, and may have its own button where that of the chooser comes. */
  isForPage?: boolean
  /** It came while the user was typing. What they go on typing chooses nothing. */
  isUnexpected?: boolean
}

export interface ChooserPlace {
  kind: 'home' | 'desktop' | 'documents' | 'downloads' | 'root'
  name: string
  path: string
}

export interface FolderEntry {
  name: string
  path: string
  isFolder: boolean
  isHidden: boolean
  /** In bytes. */
  size: number
  /** In ms. */
  modified: number
}

export interface FolderListing {
  path: string
  /** The way from the root to this folder, which is the last of them. */
  crumbs: { name: string; path: string }[]
  entries: FolderEntry[]
  /** How many more there are, when the folder is too large to be shown whole. */
  left: number
}

export interface FoundPath {
  path: string
  folder: string
  name: string
  /** "nowhere": its folder does not exist either. */
  is: 'folder' | 'file' | 'nothing' | 'nowhere'
}

export const fileChooserMessages = {
  listFolder: fromAnyWindow<{ session: string; path: string }, FolderListing>(),
  /** Reads a typed name or path as seen from a folder. */
  findPath: fromAnyWindow<{ session: string; folder: string; text: string }, FoundPath>(),
  /** Answers the new folder's path. */
  createFolder: fromAnyWindow<{ session: string; folder: string; name: string }, string>(),
}

/** Drawn by the window above its pages; the answer holds the chosen paths, none after a cancel. */
export interface FileChooserQuestions {
  showFileChooser: { data: FileChooserRequest; answer: string[] }
}
