import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

export const browserImport = (): Section => ({
  id: 'import',
  heading: 'Import bookmarks and history',
  icon: 'carbon:import-export',
  rows: [
    note(
      'Corvella reads the bookmarks and history of Chrome, Edge, Brave, Vivaldi, Opera, Chromium and Firefox on this ' +
        'computer, and bookmarks that any browser has exported as an HTML file. Passwords come over as a CSV file, which ' +
        'the other browser exports.',
    ),
    actionButton('Import from another browser', () => askProgram({ message: 'showBrowserImport' })),
  ],
})
