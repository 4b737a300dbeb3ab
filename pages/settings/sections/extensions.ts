import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

export const extensions = (): Section => ({
  id: 'extensions',
  heading: 'Extensions',
  icon: 'carbon:plug',
  rows: [
    note(
      'Add extensions from the Chrome Web Store, turn them on and off, or load your own from a folder. Each profile ' +
        'has a set of its own.',
    ),
    actionButton(
      'Manage extensions',
      () => askProgram({ message: 'showExtensions' }),
      'extensions-manage-button',
    ),
  ],
})
