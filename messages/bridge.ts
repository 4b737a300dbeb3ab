import { fromWindow, type Outcome } from './define.ts'

/** How outside apps reach the browser. The only way by which the bridge's and the phone's token get to a window. */
export interface ConnectionInfo {
  bridgeUrl: string
  bridgePort: number
  bridgeListening: boolean
  bridgeLan: boolean
  lanUrls: { name: string; url: string }[]
  /** Texts to copy; those for other computers are empty without an address in the network. */
  vscodeLocal: string
  vscodeLan: string
  genericLocal: string
  genericLan: string
  addCommand: string
  addCommandLan: string
  phoneClaude: boolean
  phoneLanAddresses: string[]
  phoneCode: string
  claudeFoundHere: boolean
  debugPortOn: boolean
  vscodeDebug: string
}

/** The new token opens the browser at once. One that is not saved is gone after a restart, and the old one is back. */
export type RenewedToken = ConnectionInfo & { isSaved: boolean }

export const bridgeMessages = {
  'agent:setBridgeLan': fromWindow<boolean, ConnectionInfo>(),
  'agent:regenerateBridgeToken': fromWindow<void, RenewedToken>(),
  'agent:setPhoneClaude': fromWindow<boolean, ConnectionInfo>(),
  'agent:regeneratePhoneToken': fromWindow<void, RenewedToken>(),
  'agent:forgetBridgeApprovals': fromWindow<void, boolean>(),
  'agent:addToVSCode': fromWindow<void, Outcome<{ file: string }>>(),
  'agent:addToClaudeCode': fromWindow<void, Outcome>(),
}
