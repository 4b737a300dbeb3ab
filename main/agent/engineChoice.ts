import { type AgentEngine, ENGINES } from '../../messages/agent.ts'
import { neighbours } from '../neighbours.ts'
import { settings } from '../settings/settings.ts'

const isEngine = (value: unknown): value is AgentEngine => ENGINES.includes(value as AgentEngine)

export const isClaudeCodeFound = (): boolean => neighbours.claudeCode?.isFound() ?? false

export function getEngine(): AgentEngine {
  const chosen = settings.get('agentEngine')
  if (isEngine(chosen)) return chosen
  return isClaudeCodeFound() ? 'claude-code' : 'api'
}

export function setEngine(engine: unknown): boolean {
  if (isEngine(engine)) settings.set('agentEngine', engine)
  return isEngine(engine)
}

/** Nothing of the user's goes to an AI outside their own network. */
export const privateMode = (): boolean => settings.get('aiPrivate') === true

export const setPrivateMode = (isOn: boolean): void => settings.set('aiPrivate', isOn)
