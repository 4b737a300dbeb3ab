import type { FolderListing } from '../../../messages/windows/fileChooser.ts'
import { make, plainButton } from '../make.ts'

interface PathBarOptions {
  onOpen(path: string): void
  /** A path or name that was typed and confirmed. */
  onTyped(text: string): void
  /** The field has closed without one. */
  onCancel(): void
}

/** The way to a folder as a row of buttons, which turns into a field to type a path in. */
export class PathBar {
  readonly element = document.createElement('nav')
  readonly #options: PathBarOptions
  readonly #field = document.createElement('input')
  #crumbs: FolderListing['crumbs'] = []

  constructor(options: PathBarOptions) {
    this.#options = options
    this.element.className = 'path-bar'
    this.element.ariaLabel = 'Folder'
    this.element.addEventListener('click', event => {
      if (event.target === this.element) this.edit()
    })
    this.#field.className = 'field'
    this.#field.ariaLabel = 'Path'
    this.#field.spellcheck = false
    this.#field.addEventListener('blur', () => this.#draw())
    this.#field.addEventListener('keydown', event => this.#onKey(event))
  }

  /** The user may type a path before the first folder has been read. */
  show(crumbs: FolderListing['crumbs']): void {
    this.#crumbs = crumbs
    if (document.activeElement !== this.#field) this.#draw()
  }

  #draw(): void {
    this.element.replaceChildren(...this.#crumbs.map(crumb => this.#drawCrumb(crumb)))
    this.element.scrollLeft = this.element.scrollWidth
  }

  /** Without a text the folder's own path stands there, to be copied or replaced. */
  edit(text?: string): void {
    this.element.replaceChildren(this.#field)
    this.#field.value = text ?? this.#crumbs.at(-1)?.path ?? ''
    this.#field.focus()
    if (text === undefined) this.#field.select()
  }

  #drawCrumb({ name, path }: FolderListing['crumbs'][number]): HTMLElement {
    const crumb = plainButton('crumb', () => this.#options.onOpen(path), make('span', '', name))
    if (path === this.#crumbs.at(-1)?.path) crumb.ariaCurrent = 'location'
    return crumb
  }

  #onKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    // Escape leaves the field here, not the whole dialog.
    event.preventDefault()
    const { value } = this.#field
    this.#draw()
    if (event.key === 'Enter' && value.trim()) this.#options.onTyped(value.trim())
    else this.#options.onCancel()
  }
}
