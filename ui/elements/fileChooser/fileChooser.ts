import { l } from '../../../localization/index.ts'
import type {
  ChooserPlace,
  FileChooserRequest,
  FolderEntry,
  FolderListing,
  FoundPath,
} from '../../../messages/windows/fileChooser.ts'
import type { FileFilter } from '../../../messages/windows/windows.ts'
import { ipc, startRecord } from '../../util/ipc.ts'
import { button, openDialog } from '../dialog.ts'
import type { IconName } from '../icon.ts'
import { iconButton } from '../iconButton.ts'
import { ignoreQuickClicks, ignoreTyping } from '../ignoreTyping.ts'
import { make } from '../make.ts'
import { showMessageBox } from '../messageBox.ts'
import { showPrompt } from '../prompt.ts'
import { FileList } from './fileList.ts'
import { matchesFilter, type Order, type SortKey, sortEntries, withExtension } from './fileOrder.ts'
import { PathBar } from './pathBar.ts'

const placeIcons: Record<ChooserPlace['kind'], IconName> = {
  home: 'carbon:home',
  desktop: 'carbon:laptop',
  documents: 'carbon:document',
  downloads: 'carbon:download',
  root: 'carbon:data-base',
}

const columns: [SortKey, string][] = [
  ['name', 'Name'],
  ['size', 'Size'],
  ['modified', 'Modified'],
]

/** An Enter that comes sooner after a key or another folder was meant for what was there before. */
const PAUSE = 500

/** Lets the user choose files or folders of this computer, or a name to save under. */
export function showFileChooser(request: FileChooserRequest): Promise<string[]> {
  const usualTitle =
    request.mode === 'save' ? 'Save as' : request.canChoose.files ? 'Open' : 'Choose a folder'
  return openDialog<string[]>({
    id: request.session,
    title: request.title || usualTitle,
    width: 800,
    className: 'file-chooser',
    dismissed: [],
    draw(panel, answer) {
      const chooser = new FileChooser(request, answer)
      if (request.isUnexpected) ignoreTyping(panel)
      if (request.isForPage) ignoreQuickClicks(panel, chooser.cancel)
      chooser.draw(panel)
    },
  })
}

class FileChooser {
  readonly cancel = button(l('dialogSkipButton'), () => this.#answer([]))
  readonly #request: FileChooserRequest
  readonly #answer: (paths: string[]) => void
  readonly #isSaving: boolean
  readonly #pathBar = new PathBar({
    onOpen: path => this.#open(path),
    onTyped: text => this.#openTyped(text),
    onCancel: () => this.#focusMain(),
  })
  readonly #list: FileList
  readonly #places: HTMLElement
  readonly #head: HTMLElement
  readonly #status = make('p', 'file-status')
  readonly #name = make('input', 'field file-save-name')
  readonly #type = make('select', 'field file-type')
  readonly #confirm: HTMLButtonElement
  #order: Order = { key: 'name', isDescending: false }
  #showsHidden = false
  #listing: FolderListing | undefined
  /** Counts the folders asked for: of several answers only the last one's is shown. */
  #visits = 0
  /** When a key was pressed or a folder shown last. */
  #changedAt = 0
  /** Whether the shown folder is a choice by itself. */
  #isMeant = false

  constructor(request: FileChooserRequest, answer: (paths: string[]) => void) {
    this.#request = request
    this.#answer = answer
    this.#isSaving = request.mode === 'save'
    this.#list = new FileList({
      allowsSeveral: request.canChoose.several,
      language: startRecord.language,
      onSelect: selected => this.#onSelect(selected),
      onOpen: entry => this.#openEntry(entry),
    })
    this.#places = make('nav', 'file-places', ...request.places.map(place => this.#drawPlace(place)))
    this.#head = make('div', 'file-head', ...columns.map(column => this.#drawColumn(...column)))
    this.#confirm = button(request.buttonLabel || (this.#isSaving ? 'Save' : 'Open'), () => this.#choose())
    this.#confirm.classList.add('primary')
  }

  draw(panel: HTMLElement): void {
    const { canChoose, filters, name, folder } = this.#request
    const bar = make(
      'div',
      'file-bar',
      iconButton('carbon:arrow-up', 'Parent folder (Alt+Up)', () => this.#openParent()),
      this.#pathBar.element,
      iconButton('carbon:view', 'Show hidden files (Ctrl+H)', () => this.#toggleHidden()),
    )
    if (this.#isSaving || canChoose.folders) {
      bar.append(iconButton('carbon:folder-add', 'New folder', () => this.#createFolder()))
    }
    this.#places.ariaLabel = 'Places'
    this.#status.role = 'status'

    const foot = make('div', 'file-foot')
    if (this.#isSaving) {
      foot.append(this.#name)
      this.#prepareName(name)
    } else {
      this.#list.element.autofocus = true
    }
    if (filters.length > 0) {
      foot.append(this.#type)
      this.#type.ariaLabel = 'File type'
      this.#type.append(...filters.map(filter => new Option(filter.name)))
      this.#type.addEventListener('change', () => this.#drawList())
    }
    foot.append(this.cancel, this.#confirm)

    panel.append(
      bar,
      this.#places,
      make('div', 'file-table', this.#head, this.#list.element),
      this.#status,
      foot,
    )
    panel.addEventListener('keydown', event => this.#onKey(event))
    this.#open(folder, name)
  }

  #prepareName(name: string): void {
    this.#name.ariaLabel = 'Name'
    this.#name.placeholder = 'Name'
    this.#name.value = name
    this.#name.spellcheck = false
    this.#name.autofocus = true
    // The ending is seldom what somebody wants to change. A page's title may have a dot, and then has words behind it.
    const stem = name.replace(/(?<=.)\.\w+$/, '')
    this.#name.addEventListener('focus', () => this.#name.setSelectionRange(0, stem.length), { once: true })
    this.#name.addEventListener('input', () => this.#updateConfirm())
    this.#name.addEventListener('keydown', event => {
      if (event.key === 'Enter' && !event.isComposing) this.#choose()
    })
  }

  #drawPlace({ kind, name, path }: ChooserPlace): HTMLElement {
    const place = button(name, () => this.#open(path), placeIcons[kind])
    place.className = 'file-place'
    place.dataset.path = path
    return place
  }

  #drawColumn(key: SortKey, caption: string): HTMLElement {
    const column = button(caption, () => {
      this.#order = { key, isDescending: this.#order.key === key && !this.#order.isDescending }
      this.#drawList(this.#list.selected[0]?.path)
    })
    column.className = `file-${key}`
    column.title = `Sort by ${caption.toLowerCase()}`
    return column
  }

  get #filter(): FileFilter | undefined {
    return this.#request.filters[Math.max(0, this.#type.selectedIndex)]
  }

  async #open(path: string, selectedName?: string): Promise<void> {
    const visit = ++this.#visits
    const listing = await this.#ask(ipc.invoke('listFolder', { session: this.#request.session, path }))
    if (!listing || visit !== this.#visits) return
    this.#listing = listing
    this.#isMeant = visit > 1 || !this.#request.isForPage
    this.#changedAt = performance.now()
    this.#pathBar.show(listing.crumbs)
    for (const place of this.#places.querySelectorAll<HTMLElement>('.file-place')) {
      place.ariaCurrent = String(place.dataset.path === listing.path)
    }
    this.#drawList(listing.entries.find(entry => entry.name === selectedName)?.path)
  }

  #drawList(selectedPath?: string): void {
    const { canChoose } = this.#request
    const { entries = [], left = 0 } = this.#listing ?? {}
    const shown = entries.filter(
      entry =>
        (this.#showsHidden || !entry.isHidden) &&
        (entry.isFolder || (canChoose.files && matchesFilter(entry.name, this.#filter))),
    )
    for (const [index, [key]] of columns.entries()) {
      const direction = this.#order.isDescending ? 'descending' : 'ascending'
      this.#head.children[index]!.setAttribute('data-order', key === this.#order.key ? direction : '')
    }
    this.#list.show(sortEntries(shown, this.#order), selectedPath)
    const more = left > 0 ? `${left} more files are not shown. Ctrl+L takes a name or path.` : ''
    const lacksFiles = shown.length === 0 && !this.#isSaving && !canChoose.folders
    const advice =
      canChoose.folders && !this.#isMeant ? 'Select a folder in the list or in the path above.' : more
    this.#status.textContent = lacksFiles ? 'Nothing to choose here.' : advice
  }

  #onSelect(selected: FolderEntry[]): void {
    const [entry] = selected
    if (this.#isSaving && entry && !entry.isFolder) this.#name.value = entry.name
    this.#updateConfirm()
  }

  /** A page could get the folder that is shown first, with all in it, from somebody who only goes ahead. */
  get #shownFolder(): string | undefined {
    return this.#request.canChoose.folders && this.#isMeant ? this.#listing?.path : undefined
  }

  #updateConfirm(): void {
    const hasChoice = this.#isSaving
      ? this.#name.value.trim()
      : this.#list.selected.length > 0 || this.#shownFolder
    this.#confirm.disabled = !hasChoice
  }

  #openEntry(entry: FolderEntry): void {
    if (entry.isFolder) this.#open(entry.path)
    else this.#choose()
  }

  #openParent(): void {
    const [folder, parent] = this.#listing?.crumbs.toReversed() ?? []
    if (folder && parent) this.#open(parent.path, folder.name)
  }

  /** What the dialog is about: a name to save under, or the files to choose from. */
  #focusMain(): void {
    const main = this.#isSaving ? this.#name : this.#list.element
    main.focus()
  }

  /** A typed path leads to a folder, or is the choice itself. */
  async #openTyped(text: string): Promise<void> {
    const found = await this.#find(text)
    if (!found) return
    if (found.is === 'folder') {
      await this.#open(found.path)
      this.#focusMain()
    } else if (this.#isSaving && found.is !== 'nowhere') {
      this.#name.value = found.name
      await this.#open(found.folder, found.name)
      this.#focusMain()
    } else if (found.is === 'file' && this.#request.canChoose.files) {
      this.#answer([found.path])
    } else {
      this.#status.textContent = `There is no “${found.path}”.`
      this.#pathBar.edit(text)
    }
  }

  async #choose(): Promise<void> {
    if (this.#isSaving) {
      await this.#save()
      return
    }
    const { canChoose } = this.#request
    const { selected } = this.#list
    const [first] = selected
    if (!first) {
      if (this.#shownFolder) this.#answer([this.#shownFolder])
    } else if (first.isFolder && selected.length === 1 && !canChoose.folders) {
      this.#open(first.path)
    } else {
      const allowed = selected.filter(entry => (entry.isFolder ? canChoose.folders : canChoose.files))
      if (allowed.length > 0) this.#answer(allowed.map(entry => entry.path))
    }
  }

  async #save(): Promise<void> {
    const text = this.#name.value.trim()
    const typed = text && (await this.#find(text))
    if (!typed) return
    if (typed.is === 'folder') {
      this.#name.value = this.#request.name
      await this.#open(typed.path)
      return
    }
    const target = await this.#find(withExtension(typed.path, this.#filter))
    if (!target) return
    if (target.is === 'folder' || target.is === 'nowhere') {
      this.#status.textContent =
        target.is === 'folder' ? `“${target.name}” is a folder.` : `There is no folder “${target.folder}”.`
      return
    }
    if (target.is === 'file' && !(await mayReplace(target))) return
    this.#answer([target.path])
  }

  async #createFolder(): Promise<void> {
    const folder = this.#listing?.path
    if (!folder) return
    const typed = await showPrompt({
      title: 'New folder',
      values: [{ id: 'name', placeholder: 'Name' }],
      ok: 'Create',
    })
    if (typed === '') return
    const { session } = this.#request
    const created = await this.#ask(ipc.invoke('createFolder', { session, folder, name: typed.name ?? '' }))
    if (created) await this.#open(created)
  }

  #toggleHidden(): void {
    this.#showsHidden = !this.#showsHidden
    this.#drawList(this.#list.selected[0]?.path)
  }

  #onKey(event: KeyboardEvent): void {
    const { key, timeStamp, repeat } = event
    const isInList = event.target === this.#list.element
    const isCommand = event.ctrlKey || event.metaKey
    const isSeen = this.#list.selected.length > 0 || (!repeat && timeStamp - this.#changedAt > PAUSE)
    this.#changedAt = timeStamp
    if ((key === 'ArrowUp' && event.altKey) || (key === 'Backspace' && isInList)) this.#openParent()
    else if (isCommand && key === 'l') this.#pathBar.edit()
    else if (isCommand && key === 'h') this.#toggleHidden()
    else if (key === 'Enter' && isInList && isSeen && !event.defaultPrevented) this.#choose()
    else if (isInList && !isCommand && (key === '/' || key === '~')) this.#pathBar.edit(key)
    else return
    event.preventDefault()
  }

  #find(text: string): Promise<FoundPath | undefined> {
    const { session, folder } = this.#request
    return this.#ask(ipc.invoke('findPath', { session, folder: this.#listing?.path ?? folder, text }))
  }

  /** Waits for an answer of the main process; a failure is told at the foot of the list. */
  async #ask<Answer>(answer: Promise<Answer>): Promise<Answer | undefined> {
    try {
      return await answer
    } catch (error) {
      this.#status.textContent = error instanceof Error ? error.message : String(error)
      return undefined
    }
  }
}

async function mayReplace({ name }: FoundPath): Promise<boolean> {
  const replace = 0
  const chosen = await showMessageBox({
    type: 'warning',
    message: `Replace “${name}”?`,
    detail: 'A file of this name is already there. Its content would be lost.',
    buttons: ['Replace', l('dialogSkipButton')],
    defaultId: 1,
  })
  return chosen === replace
}
