import type { ClaudeSetupStatus, ConnectionTest } from '../../messages/claudeCode.ts'

export type StepId = 'install' | 'signin' | 'bridge' | 'connect' | 'test'

export interface SetupStep {
  id: StepId
  title: string
  done: boolean
  failed?: boolean
  detail: string
  /** The caption of the button that gets it done. */
  action?: string | undefined
}

export const isBridgeReady = ({ bridge }: ClaudeSetupStatus): boolean =>
  bridge.listening && !bridge.privateMode

const isRegistered = ({ registered }: ClaudeSetupStatus) =>
  registered.present && registered.urlMatches && registered.tokenMatches

export const isConnected = (status: ClaudeSetupStatus): boolean => isRegistered(status) && status.allowRule

function signInDetail({ signedIn, account, installed }: ClaudeSetupStatus): string {
  if (signedIn) return account ? `Signed in as ${account}.` : 'Signed in.'
  return installed
    ? 'Sign in once with your Claude account (Pro, Max, Team or Enterprise) or an API key.'
    : 'Install Claude Code first.'
}

function bridgeDetail(status: ClaudeSetupStatus): string {
  if (isBridgeReady(status)) return `Connection running at ${status.bridge.url}.`
  if (!status.mainProfile)
    return 'Claude Code can only use your Main profile. Open Corvella in the Main profile and run this setup there.'
  return status.bridge.privateMode
    ? 'Private mode is on in the agent panel (shield button). Turn it off so Claude Code may use the browser.'
    : 'The connection is not running. Restart Corvella and try again.'
}

function connectDetail(status: ClaudeSetupStatus): string {
  if (isConnected(status)) {
    const ending = status.alwaysAllowed ? ' (you chose "Always allow").' : '.'
    return `Added for all your projects (terminal and VS Code). Claude Code will not ask before each browser action: Corvella asks you once instead${ending}`
  }
  if (isRegistered(status))
    return 'Connected, but Claude Code still asks before every browser action. Press Connect so Corvella asks you once instead.'
  return status.registered.present
    ? 'Claude Code has an old or different connection (for example after "New token"). Connect again to update it.'
    : 'Not added yet.'
}

function testDetail(test: ConnectionTest | undefined): string {
  if (!test) return 'Claude Code itself connects to the browser and reports back.'
  if (test.connected) return `Claude Code connected to this browser: ${test.detail || 'Connected'}.`
  return test.detail || 'Claude Code could not connect.'
}

export function steps(status: ClaudeSetupStatus, test: ConnectionTest | undefined): SetupStep[] {
  const { installed, signedIn, version, registered } = status
  const offerIf = (isOffered: boolean, caption: string) => (isOffered ? caption : undefined)
  return [
    {
      id: 'install',
      title: 'Claude Code is installed',
      done: installed,
      detail: installed ? `Version ${version ?? '?'} found on this computer.` : 'Not found on this computer.',
      action: offerIf(!installed, 'Install Claude Code'),
    },
    {
      id: 'signin',
      title: 'Signed in to Claude',
      done: signedIn,
      detail: signInDetail(status),
      action: offerIf(installed && !signedIn, 'Sign in'),
    },
    {
      id: 'bridge',
      title: 'This browser is ready to connect',
      done: isBridgeReady(status),
      detail: bridgeDetail(status),
    },
    {
      id: 'connect',
      title: 'Claude Code knows this browser',
      done: isConnected(status),
      detail: connectDetail(status),
      action: offerIf(
        !isConnected(status) && installed && isBridgeReady(status),
        registered.present ? 'Update connection' : 'Connect',
      ),
    },
    {
      id: 'test',
      title: 'Connection test',
      done: test?.connected === true,
      failed: test?.connected === false,
      detail: testDetail(test),
      action: offerIf(isConnected(status), test ? 'Test again' : 'Test'),
    },
  ]
}
