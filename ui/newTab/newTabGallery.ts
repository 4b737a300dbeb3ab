import { button } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make, plainButton } from '../elements/make.ts'

export interface GalleryTile {
  label: string
  /** The address of a small picture; without one the tile is plain, or shows the icon. */
  preview?: string
  icon?: IconName
  isSelected?: boolean
  choose(): void
}

interface GalleryContent {
  getTiles(): GalleryTile[]
  getActions(): [caption: string, run: () => void][]
}

function pictureOf({ preview, icon: iconName }: GalleryTile): HTMLElement[] {
  if (preview) return [Object.assign(make('img'), { src: preview, alt: '', loading: 'lazy' })]
  return iconName ? [icon(iconName)] : []
}

function drawTile(tile: GalleryTile): HTMLElement {
  const { label, isSelected = false, choose } = tile
  const picture = make('span', 'ntp-bg-preview', ...pictureOf(tile))
  const element = plainButton('ntp-bg-tile', choose, picture, make('span', 'ntp-bg-label', label))
  element.classList.toggle('selected', isSelected)
  element.ariaPressed = String(isSelected)
  return element
}

/** The panel above the picker button in which the user chooses the new tab page's background. */
export function createGallery(picker: HTMLButtonElement, { getTiles, getActions }: GalleryContent) {
  const closeButton = iconButton('carbon:close', 'Close', () => setOpen(false))
  const grid = make('div', 'ntp-bg-grid')
  const actions = make('div', 'ntp-bg-actions')
  const head = make('div', 'ntp-bg-head', make('h2', '', 'Background'), closeButton)
  const panel = make('div', '', head, grid, actions)
  Object.assign(panel, {
    id: 'ntp-bg-gallery',
    role: 'dialog',
    ariaLabel: 'Choose a background',
    hidden: true,
  })
  document.getElementById('ntp-content')?.append(panel)

  function render(): void {
    grid.replaceChildren(...getTiles().map(drawTile))
    actions.replaceChildren(...getActions().map(([caption, run]) => button(caption, run)))
    actions.hidden = actions.childElementCount === 0
    const selected = grid.querySelector<HTMLElement>('.selected') ?? (grid.firstElementChild as HTMLElement)
    selected.focus()
  }

  let isOpen = false
  function setOpen(opens: boolean): void {
    isOpen = opens
    panel.hidden = !opens
    picker.ariaExpanded = String(opens)
    if (opens) render()
  }

  picker.addEventListener('click', () => setOpen(!isOpen))
  panel.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return
    setOpen(false)
    picker.focus()
  })
  document.addEventListener('mousedown', ({ target }) => {
    // The dialog in which a picture is chosen belongs to the gallery.
    const isInside = (target as Element).closest('#ntp-bg-gallery, #ntp-image-picker, dialog')
    if (isOpen && !isInside) setOpen(false)
  })

  return {
    /** Draws it anew if it is open. */
    refresh(): void {
      if (isOpen) render()
    },
  }
}
