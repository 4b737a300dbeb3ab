import { handle } from '../../platform/router.ts'
import { neighbours } from '../neighbours.ts'
import { serverEntry } from '../util/bearer.ts'
import { corvProfile } from '../util/program.ts'
import { forgetBridgeApprovals } from './approval.ts'
import { corvClaudeCode } from './corvClaudeCode.ts'
import { restartBridge } from './server.ts'
import { bridge, bridgeUrl, openBridgeRecord } from './state.ts'

const connections = () => import('./connections.ts')

/** Lets Claude Code, other MCP apps and the phone use the browser. Only the main profile listens. */
export function initialize(): void {
  openBridgeRecord()
  neighbours.corvClaudeCode = corvClaudeCode
  neighbours.claudeCode = {
    isFound: () => corvClaudeCode.find() !== null,
    run: async (...task) => (await import('./claudeEngine.ts')).runClaudeCode(...task),
  }

  handle('agent:getConfig', async () => (await connections()).panelConfig())
  handle('agent:setBridgeLan', async isOn => (await connections()).setBridgeLan(isOn === true))
  handle('agent:setPhoneClaude', async isOn => (await connections()).setPhoneClaude(isOn === true))
  handle('agent:regenerateBridgeToken', async () => (await connections()).newBridgeToken())
  handle('agent:regeneratePhoneToken', async () => (await connections()).newPhoneToken())
  handle('agent:forgetBridgeApprovals', () => {
    forgetBridgeApprovals()
    return true
  })
  handle('agent:addToVSCode', async () =>
    (await import('./vscode.ts')).addToVSCode(serverEntry(bridgeUrl(), bridge.token)),
  )
  handle('agent:addToClaudeCode', corvClaudeCode.add)

  if (corvProfile.isDefault) restartBridge()
}
