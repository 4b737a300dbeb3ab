import { askProgram } from '../../shared/program.ts'
import { note } from '../controls.ts'
import type { Section } from '../section.ts'

function importButton(): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'button'
  button.textContent = 'Import from another browser'
  button.addEventListener('click', () => askProgram({ message: 'showBrowserImport' }))
  return button
}

export const browserImport = (): Section => ({
  id: 'import',
  heading: 'Import bookmarks and history',
  icon: 'carbon:import-export',
  rows: [
    note(
      'Corvella reads the bookmarks and history of Chrome, Edge, Brave, Vivaldi, Opera, Chromium and Firefox on this ' +
        'computer, and bookmarks that any browser has exported as an HTML file.',
    ),
    importButton(),
  ],
})
