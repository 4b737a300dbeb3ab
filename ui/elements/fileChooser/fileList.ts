import { clamp } from '../../../ext/clamp.ts'
import type { FolderEntry } from '../../../messages/windows/fileChooser.ts'
import { shortSizeText } from '../../util/sizeText.ts'
import { icon } from '../icon.ts'
import { make } from '../make.ts'
import { createTypeAhead } from '../typeAhead.ts'

const rowsOfAPage = 10

interface FileListOptions {
  allowsSeveral: boolean
  language: string
  onSelect(selected: FolderEntry[]): void
  /** Enter or a double click. */
  onOpen(entry: FolderEntry): void
}

/** The rows of a folder. Clicks, Shift, Ctrl, arrows and typed letters select as in any file manager. */
export class FileList {
  readonly element = document.createElement('div')
  readonly #options: FileListOptions
  readonly #date: Intl.DateTimeFormat
  #entries: FolderEntry[] = []
  #rows: HTMLElement[] = []
  #selected = new Set<number>()
  #current = -1
  /** Where a selection with Shift begins. */
  #anchor = 0
  #findTyped = createTypeAhead()

  constructor(options: FileListOptions) {
    this.#options = options
    this.#date = new Intl.DateTimeFormat(options.language, { dateStyle: 'medium', timeStyle: 'short' })
    this.element.className = 'file-list'
    this.element.role = 'listbox'
    this.element.ariaLabel = 'Files'
    this.element.ariaMultiSelectable = String(options.allowsSeveral)
    this.element.tabIndex = 0
    this.element.addEventListener('click', event => this.#onClick(event))
    this.element.addEventListener('dblclick', event => {
      const entry = this.#entries[this.#indexAt(event)]
      if (entry) options.onOpen(entry)
    })
    this.element.addEventListener('keydown', event => this.#onKey(event))
  }

  get selected(): FolderEntry[] {
    return this.#entries.filter((_, index) => this.#selected.has(index))
  }

  /** Shows other rows; the one with the given path is selected when it is among them. */
  show(entries: FolderEntry[], selectedPath?: string): void {
    this.#entries = entries
    this.#rows = entries.map((entry, index) => this.#drawRow(entry, index))
    this.#selected.clear()
    this.#current = -1
    this.#anchor = 0
    this.#findTyped = createTypeAhead()
    this.element.removeAttribute('aria-activedescendant')
    this.element.replaceChildren(...this.#rows)
    this.element.parentElement?.scrollTo(0, 0)
    const index = entries.findIndex(entry => entry.path === selectedPath)
    if (index >= 0) this.#select(index)
    else this.#options.onSelect([])
  }

  #drawRow(entry: FolderEntry, index: number): HTMLElement {
    const row = make(
      'div',
      'file-row',
      icon(entry.isFolder ? 'carbon:folder' : 'carbon:document'),
      make('span', 'file-name', entry.name),
      make('span', 'file-size', entry.isFolder ? '' : shortSizeText(entry.size, this.#options.language)),
      make('span', 'file-modified', this.#date.format(entry.modified)),
    )
    return Object.assign(row, { id: `file-row-${index}`, role: 'option', ariaSelected: 'false' })
  }

  #indexAt(event: Event): number {
    return this.#rows.indexOf((event.target as Element).closest<HTMLElement>('.file-row')!)
  }

  #onClick(event: MouseEvent): void {
    const index = this.#indexAt(event)
    if (index < 0) this.#mark(new Set())
    else if (event.ctrlKey || event.metaKey) this.#toggle(index)
    else this.#select(index, event.shiftKey)
  }

  #toggle(index: number): void {
    if (!this.#options.allowsSeveral) {
      this.#select(index)
      return
    }
    const selected = new Set(this.#selected)
    if (!selected.delete(index)) selected.add(index)
    this.#anchor = index
    this.#moveTo(index)
    this.#mark(selected)
  }

  #select(index: number, isRange = false): void {
    if (!isRange || !this.#options.allowsSeveral) this.#anchor = index
    const first = Math.min(this.#anchor, index)
    const length = Math.abs(this.#anchor - index) + 1
    this.#moveTo(index)
    this.#mark(new Set(Array.from({ length }, (_, offset) => first + offset)))
  }

  #moveTo(index: number): void {
    this.#current = index
    this.element.setAttribute('aria-activedescendant', `file-row-${index}`)
    this.#rows[index]?.scrollIntoView({ block: 'nearest' })
  }

  #mark(selected: Set<number>): void {
    for (const index of this.#selected) this.#rows[index]!.ariaSelected = 'false'
    for (const index of selected) this.#rows[index]!.ariaSelected = 'true'
    this.#selected = selected
    this.#options.onSelect(this.selected)
  }

  #onKey(event: KeyboardEvent): void {
    const last = this.#entries.length - 1
    if (last < 0) return
    const { key } = event
    const isCommand = event.ctrlKey || event.metaKey || event.altKey
    const steps: Partial<Record<string, number>> = {
      ArrowDown: this.#current + 1,
      ArrowUp: this.#current < 0 ? last : this.#current - 1,
      PageDown: this.#current + rowsOfAPage,
      PageUp: this.#current - rowsOfAPage,
      Home: 0,
      End: last,
    }
    const step = isCommand ? undefined : steps[key]
    const current = this.#entries[this.#current]
    const isLetter = key.length === 1 && !isCommand && !'/~'.includes(key)
    const names = this.#entries.map(entry => entry.name)
    const found = isLetter ? this.#findTyped(key, names, this.#current) : -1

    if (step !== undefined) this.#select(clamp(step, 0, last), event.shiftKey)
    else if (key === 'Enter' && current && !isCommand) this.#options.onOpen(current)
    else if (key === 'a' && isCommand && this.#options.allowsSeveral)
      this.#mark(new Set(this.#entries.keys()))
    else if (key === ' ' && event.ctrlKey && current) this.#toggle(this.#current)
    else if (found >= 0) this.#select(found)
    else return
    event.preventDefault()
  }
}
