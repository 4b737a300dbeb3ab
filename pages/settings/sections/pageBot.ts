import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

export const pageBot = (): Section => ({
  id: 'page-bot',
  heading: 'Page Reply Bot',
  icon: 'carbon:chat-bot',
  rows: [
    note(
      'Let Claude answer customer messages on your Facebook Page, using your product information, files and website.',
    ),
    actionButton('Set up Page Reply Bot', () => askProgram({ message: 'showPageBotSettings' })),
  ],
})
