import { settings } from '../../settings/settings.ts'

export interface ClaudeModel {
  id: string
  label: string
  /** The server can hand a request that this model declines to another one. */
  fallbacks: boolean
}

/** The first is the default. */
export const CLAUDE_MODELS: readonly [ClaudeModel, ...ClaudeModel[]] = [
  { id: 'claude-opus-5-5', label: 'Claude Opus 5.5 (recommended)', fallbacks: true },
  { id: 'claude-sonnet-5-5', label: 'Claude Sonnet 5.5 (faster, cheaper)', fallbacks: true },
  { id: 'claude-haiku-5-5', label: 'Claude Haiku 5.5 (fastest, cheapest)', fallbacks: false },
  { id: 'claude-fable-5-1', label: 'Claude Fable 5.1 (most capable, costly)', fallbacks: true },
]

export const claudeModel = (): ClaudeModel =>
  CLAUDE_MODELS.find(({ id }) => id === settings.get('agentClaudeModel')) ?? CLAUDE_MODELS[0]
