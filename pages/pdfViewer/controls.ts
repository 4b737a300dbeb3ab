import { debounce } from '../../ext/timing.ts'
import { settings } from '../shared/settings.ts'
import { byId, startSettingsMenu, startThemes } from '../shared/viewer/settingsMenu.ts'
import type { Column } from './column.ts'

const HIDE_DELAY = 600
const FIRST_SHOWN_FOR = 4000
const MIN_GUTTER = 64

function setControlsHidden(isHidden: boolean): void {
  for (const control of document.querySelectorAll('.viewer-ui')) control.classList.toggle('hidden', isHidden)
}

const showViewerUI = () => setControlsHidden(false)
const hideViewerUI = debounce(
  () => setControlsHidden(!document.querySelector('.side-gutter:hover')),
  HIDE_DELAY,
)

/** The controls beside the pages, which show while the pointer is there. */
export function startControls(download: () => void): void {
  for (const gutter of document.querySelectorAll('.side-gutter')) {
    gutter.addEventListener('mouseenter', showViewerUI)
    gutter.addEventListener('mouseleave', hideViewerUI)
  }
  byId('download-button').addEventListener('click', download)
  startSettingsMenu()
  startThemes({ day: 'pdfDayTheme', night: 'pdfNightTheme' }, theme => {
    byId('invert-pdf-section').hidden = theme !== 'dark'
  })

  const invert = byId<HTMLInputElement>('invert-pdf-checkbox')
  settings.listen('PDFInvertColors', stored => {
    invert.checked = stored === true
    document.body.dataset.invert = String(invert.checked)
  })
  invert.addEventListener('change', () => settings.set('PDFInvertColors', invert.checked))
}

/** Lets the user see once where the controls are. */
export function introduceControls(): void {
  showViewerUI()
  setTimeout(hideViewerUI, FIRST_SHOWN_FOR)
}

/** The controls keep their size at every zoom of the page, and the gutters end where the pages begin. */
export function fitControls(zoomLevel: number, pageWidth: number): void {
  const width = Math.round(Math.max(MIN_GUTTER, (innerWidth - pageWidth) / 2)) - 2
  // Set on the body, they would have the style of every page worked out anew.
  for (const { style } of document.querySelectorAll<HTMLElement>('.side-gutter')) {
    style.setProperty('--zoom-level', String(zoomLevel))
    style.setProperty('--gutter-width', `${width}px`)
  }
}

/** Shows which page is being read, and goes to the one that is typed in. Gives what brings it up to date. */
export function startPageCounter(column: Column): () => void {
  const container = byId('page-counter')
  const input = container.querySelector('input')!

  function update(): void {
    if (document.activeElement !== input) input.value = String(column.currentPage + 1)
  }

  byId('total').textContent = String(column.sheets.length)
  container.addEventListener('click', () => {
    input.focus()
    input.select()
  })
  input.addEventListener('change', () => {
    column.showPage(Number(input.value) - 1)
    input.blur()
  })
  input.addEventListener('blur', update)
  update()
  return update
}
