import type { AgentConfig } from '../../messages/agent.ts'
import type { ConnectionInfo, RenewedToken } from '../../messages/bridge.ts'
import { getConfig } from '../agent/config.ts'
import { findClaude } from '../claudeCode/program.ts'
import { neighbours } from '../neighbours.ts'
import { tabsPortInSettings } from '../settings/devToolsPorts.ts'
import { settings } from '../settings/settings.ts'
import { bearer, makeToken, serverEntry } from '../util/bearer.ts'
import { corvProfile } from '../util/program.ts'
import { lanAddresses } from './addresses.ts'
import { forgetBridgeApprovals } from './approval.ts'
import { phoneCode } from './phone/link.ts'
import { stopPhoneRun } from './phone/relay.ts'
import { restartBridge } from './server.ts'
import { bridge, bridgeState, bridgeUrl, changeBridge, lanAllowed, phoneAllowed } from './state.ts'

const indented = (value: object) => JSON.stringify(value, undefined, 2)

function snippetsFor(url: string | undefined): { vscode: string; generic: string; command: string } {
  if (!url) return { vscode: '', generic: '', command: '' }
  const servers = { corvella: serverEntry(url, bridge.token) }
  return {
    vscode: indented({ servers }),
    generic: indented({ mcpServers: servers }),
    command: `claude mcp add --scope user --transport http corvella ${url} --header "Authorization: ${bearer(bridge.token)}"`,
  }
}

function connectionInfo(): ConnectionInfo {
  const addresses = lanAllowed() || phoneAllowed() ? lanAddresses() : []
  const lanUrls = lanAllowed()
    ? addresses.map(({ name, address }) => ({ name, url: bridgeUrl(address) }))
    : []
  const local = snippetsFor(bridgeUrl())
  const lan = snippetsFor(lanUrls[0]?.url)
  return {
    bridgeUrl: bridgeUrl(),
    bridgePort: bridge.port,
    bridgeListening: bridgeState.isListening,
    bridgeLan: lanAllowed(),
    lanUrls,
    vscodeLocal: local.vscode,
    vscodeLan: lan.vscode,
    genericLocal: local.generic,
    genericLan: lan.generic,
    addCommand: local.command,
    addCommandLan: lan.command,
    phoneClaude: phoneAllowed(),
    phoneLanAddresses: phoneAllowed() ? addresses.map(({ address }) => address) : [],
    phoneCode: phoneCode(),
    claudeFoundHere: findClaude() !== null,
    debugPortOn: Boolean(settings.get('playwrightPort')),
    vscodeDebug: indented({
      type: 'chrome',
      request: 'attach',
      name: 'Attach to Corvella',
      // On the engine's own port our tabs are no pages.
      port: tabsPortInSettings(),
      // biome-ignore lint/suspicious/noTemplateCurlyInString: VS Code fills this in
      webRoot: '${workspaceFolder}',
    }),
  }
}

/** All that the panel's settings show. */
export const panelConfig = async (): Promise<AgentConfig> => ({ ...connectionInfo(), ...(await getConfig()) })

export async function setBridgeLan(isOn: boolean): Promise<ConnectionInfo> {
  if (corvProfile.isDefault) {
    settings.set('agentBridgeLan', isOn)
    await restartBridge()
  }
  return connectionInfo()
}

export async function setPhoneClaude(isOn: boolean): Promise<ConnectionInfo> {
  if (corvProfile.isDefault) {
    settings.set('phoneClaude', isOn)
    if (!isOn) stopPhoneRun()
    await restartBridge()
    neighbours.corvSyncNotify?.('tabs')
  }
  return connectionInfo()
}

export async function newBridgeToken(): Promise<RenewedToken> {
  forgetBridgeApprovals()
  const isSaved = await changeBridge({ token: makeToken() })
  return { ...connectionInfo(), isSaved }
}

export async function newPhoneToken(): Promise<RenewedToken> {
  stopPhoneRun()
  const isSaved = await changeBridge({ phoneToken: makeToken() })
  neighbours.corvSyncNotify?.('tabs')
  return { ...connectionInfo(), isSaved }
}
