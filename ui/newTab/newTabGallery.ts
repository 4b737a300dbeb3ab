import { button as makeButton } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'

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

function drawTile({ label, preview, icon: iconName, isSelected = false, choose }: GalleryTile): HTMLElement {
  const tile = document.createElement('button')
  tile.type = 'button'
  tile.className = 'ntp-bg-tile'
  tile.classList.toggle('selected', isSelected)
  tile.ariaPressed = String(isSelected)
  tile.addEventListener('click', choose)

  const picture = document.createElement('span')
  picture.className = 'ntp-bg-preview'
  if (preview) {
    const image = document.createElement('img')
    image.src = preview
    image.alt = ''
    image.loading = 'lazy'
    picture.append(image)
  } else if (iconName) {
    picture.append(icon(iconName))
  }
  const caption = document.createElement('span')
  caption.className = 'ntp-bg-label'
  caption.textContent = label
  tile.append(picture, caption)
  return tile
}

/** The panel above the picker button in which the user chooses the new tab page's background. */
export function createGallery(picker: HTMLButtonElement, { getTiles, getActions }: GalleryContent) {
  const panel = document.createElement('div')
  panel.id = 'ntp-bg-gallery'
  panel.role = 'dialog'
  panel.ariaLabel = 'Choose a background'
  panel.hidden = true

  const title = document.createElement('h2')
  title.textContent = 'Background'
  const closeButton = document.createElement('button')
  closeButton.type = 'button'
  closeButton.className = 'icon-button'
  closeButton.title = 'Close'
  closeButton.append(icon('carbon:close'))
  const head = document.createElement('div')
  head.className = 'ntp-bg-head'
  head.append(title, closeButton)
  const grid = document.createElement('div')
  grid.className = 'ntp-bg-grid'
  const actions = document.createElement('div')
  actions.className = 'ntp-bg-actions'
  panel.append(head, grid, actions)
  document.getElementById('ntp-content')?.append(panel)

  function render(): void {
    grid.replaceChildren(...getTiles().map(drawTile))
    actions.replaceChildren(...getActions().map(([caption, run]) => makeButton(caption, run)))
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
  closeButton.addEventListener('click', () => setOpen(false))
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
