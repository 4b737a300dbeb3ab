import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

export const extensions = (): Section => ({
  id: 'extensions',
  heading: 'Extensions',
  icon: 'carbon:plug',
  rows: [
    note(
      'Add extensions from the Chrome Web Store, turn them on or off, or load and debug your own. Each profile has its ' +
        'own extensions.',
    ),
    actionButton(
      'Manage extensions',
      () => askProgram({ message: 'showExtensions' }),
      'extensions-manage-button',
    ),
  ],
})
