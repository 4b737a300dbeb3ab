import type { AgentEngine } from './agent.ts'
import { fromWindow, type Outcome } from './define.ts'

export interface PlaywrightStatus {
  settingOn: boolean
  /** The tabs-only port listens in this run. */
  active: boolean
  registered: boolean
  allowed: boolean
  endpoint: string
}

/** How far Claude Code is set up. Of the bridge's token a window learns only whether Claude Code has it. */
export interface ClaudeSetupStatus {
  platform: string
  installed: boolean
  version: string | null
  signedIn: boolean
  account: string | null
  bridge: { listening: boolean; url: string; privateMode: boolean }
  mainProfile: boolean
  registered: { present: boolean; urlMatches: boolean; tokenMatches: boolean }
  allowRule: boolean
  playwright: PlaywrightStatus
  alwaysAllowed: boolean
  engine: AgentEngine
}

export interface ConnectionTest {
  connected: boolean
  detail: string
}

export const claudeCodeMessages = {
  'ccsetup:status': fromWindow<void, Outcome<ClaudeSetupStatus>>(),
  /** `command` is for the user to run by hand when no terminal opens. */
  'ccsetup:install': fromWindow<void, Outcome & { command?: string }>(),
  'ccsetup:signin': fromWindow<void, Outcome>(),
  'ccsetup:terminal': fromWindow<void, Outcome>(),
  'ccsetup:connect': fromWindow<void, Outcome>(),
  'ccsetup:playwright': fromWindow<boolean, Outcome<{ restartNeeded: boolean }>>(),
  'ccsetup:relaunch': fromWindow<void, boolean>(),
  'ccsetup:test': fromWindow<void, Outcome<ConnectionTest>>(),
  'ccsetup:tryIt': fromWindow<void, Outcome<{ answer: string }>>(),
}
