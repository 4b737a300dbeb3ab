import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

export const claudeCode = (): Section => ({
  id: 'claude-code',
  heading: 'Claude Code',
  icon: 'carbon:terminal',
  rows: [
    note(
      'Let Claude Code use this browser, and run the agent panel on your Claude plan. The set-up installs Claude Code, ' +
        'signs you in, connects it and tests the connection.',
    ),
    actionButton(
      'Set up Claude Code',
      () => askProgram({ message: 'showClaudeCodeSetup' }),
      'claude-code-setup-button',
    ),
  ],
})
