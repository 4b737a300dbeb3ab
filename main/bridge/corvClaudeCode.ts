import type { Outcome } from '../../messages/define.ts'
import { getEngine, privateMode } from '../agent/engineChoice.ts'
import { withoutKey } from '../agent/failures.ts'
import { findClaude } from '../claudeCode/program.ts'
import { isBearerOf, serverEntry } from '../util/bearer.ts'
import { alwaysAllowed } from './approval.ts'
import { phoneLink } from './phone/link.ts'
import { bridge, bridgeState, bridgeUrl } from './state.ts'

/** Registers the bridge with the user's Claude Code, for all their projects. */
async function addToClaudeCodeNow(): Promise<Outcome> {
  const program = findClaude()
  if (!program) return { ok: false, error: 'Claude Code was not found on this computer.' }
  const { addServerPrivately } = await import('../claudeCode/commands.ts')
  const { token } = bridge
  const failure = await addServerPrivately(program, 'corvella', serverEntry(bridgeUrl(), token))
  if (failure === undefined) return { ok: true }
  return {
    ok: false,
    error: `${withoutKey(failure, token)} Use "Copy VS Code settings" or the Claude Code command instead.`,
  }
}

/** The bridge as the set-up and sync see it. It never hands out the bridge's token. */
export const corvClaudeCode = {
  find: findClaude,
  add: addToClaudeCodeNow,
  bridge: () => ({
    url: bridgeUrl(),
    port: bridge.port,
    listening: bridgeState.isListening,
    privateMode: privateMode(),
  }),
  tokenMatches: (authorization: unknown): boolean => isBearerOf(authorization, bridge.token),
  engine: getEngine,
  alwaysAllowed,
  phoneLink,
}

export type CorvClaudeCode = typeof corvClaudeCode
