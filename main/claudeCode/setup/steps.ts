import type { ClaudeSetupStatus, ConnectionTest, PlaywrightStatus } from '../../../messages/claudeCode.ts'
import { isRecord, type Outcome } from '../../../messages/define.ts'
import type { CorvClaudeCode } from '../../bridge/corvClaudeCode.ts'
import { neighbours } from '../../neighbours.ts'
import { tabsPortInSettings, USUAL_RAW_PORT } from '../../settings/devToolsPorts.ts'
import { settings } from '../../settings/settings.ts'
import { asRecord } from '../../util/json.ts'
import { corvProfile } from '../../util/program.ts'
import { addServer, removeServer, runClaudeCommand } from '../commands.ts'
import { findClaude } from '../program.ts'
import { addAllowRule, allowRulePresent, readClaudeConfig } from './claudeFiles.ts'
import { readConnectionTest, readLiveTry } from './reports.ts'
import { openTerminal, quotePath } from './terminal.ts'

/** Claude Code need not ask before each action: the browser asks once for all of them. */
const ALLOW_RULE = 'mcp__corvella'
const PW_SERVER = 'corvella-playwright'
const PW_ALLOW_RULE = `mcp__${PW_SERVER}`
/** With a version, the package runner does not look for a newer one at every start. */
const PW_PACKAGE = '@playwright/mcp@0.0.83'

const INSTALLER_SITE = 'claude.ai'
const INSTALL = {
  windows: `irm https://${INSTALLER_SITE}/install.ps1 | iex`,
  others: `curl -fsSL https://${INSTALLER_SITE}/install.sh | bash`,
}

const LIVE_TASK =
  'Use the corvella browser tools to list the tabs open in my Corvella browser. Reply in one short sentence that starts with the word Connected and names the tabs.'

const isWindows = process.platform === 'win32'

function requireBridge(): CorvClaudeCode {
  if (!neighbours.corvClaudeCode) throw new Error('This build of Corvella has no Claude Code support.')
  return neighbours.corvClaudeCode
}

function requireClaude(): string {
  const program = findClaude()
  if (!program) throw new Error('Install Claude Code first.')
  return program
}

const playwrightEndpoint = () => `http://127.0.0.1:${tabsPortInSettings()}`
const isTabsPortOpen = () => neighbours.corvTabsPort !== undefined

const playwrightStatus = (entry: unknown): PlaywrightStatus => ({
  settingOn: Boolean(settings.get('playwrightPort')),
  active: isTabsPortOpen(),
  registered: JSON.stringify(entry ?? null).includes(playwrightEndpoint()),
  allowed: allowRulePresent(PW_ALLOW_RULE),
  endpoint: playwrightEndpoint(),
})

async function versionOf(program: string): Promise<string | null> {
  const { out, errOut } = await runClaudeCommand(program, ['--version'], 15_000)
  return /\d+\.\d+\.\d+/.exec(out + errOut)?.[0] ?? null
}

export async function status(): Promise<Outcome<ClaudeSetupStatus>> {
  const view = requireBridge()
  const program = view.find()
  const version = program && (await versionOf(program))
  const { oauthAccount, mcpServers } = readClaudeConfig()
  const { emailAddress } = asRecord(oauthAccount)
  const keyAccount = process.env.ANTHROPIC_API_KEY ? 'API key (ANTHROPIC_API_KEY)' : null
  const { corvella, [PW_SERVER]: playwrightEntry } = asRecord(mcpServers)
  const { listening, url, privateMode } = view.bridge()
  return {
    ok: true,
    platform: process.platform,
    installed: program !== null,
    version,
    signedIn: isRecord(oauthAccount) || keyAccount !== null,
    account: typeof emailAddress === 'string' ? emailAddress : keyAccount,
    bridge: { listening, url, privateMode },
    mainProfile: corvProfile.isDefault,
    registered: {
      present: Boolean(corvella),
      urlMatches: asRecord(corvella).url === url,
      tokenMatches: view.tokenMatches(asRecord(asRecord(corvella).headers).Authorization),
    },
    allowRule: allowRulePresent(ALLOW_RULE),
    playwright: playwrightStatus(playwrightEntry),
    alwaysAllowed: view.alwaysAllowed(),
    engine: view.engine(),
  }
}

export async function install(): Promise<Outcome & { command: string }> {
  const command = isWindows ? INSTALL.windows : INSTALL.others
  const banner = `Write-Host "Installing Claude Code (official installer from ${INSTALLER_SITE})..."; `
  const { ok } = await openTerminal('Install Claude Code', isWindows ? banner + command : command)
  return ok ? { ok, command } : { ok, error: 'Could not open a terminal.', command }
}

export const signin = (): Promise<Outcome> => openTerminal('Claude Code sign-in', quotePath(requireClaude()))

export const terminal = (): Promise<Outcome> => openTerminal('Claude Code', quotePath(requireClaude()))

export async function connect(): Promise<Outcome> {
  const view = requireBridge()
  if (!view.bridge().listening)
    return { ok: false, error: 'The browser connection is not running. It runs in the Main profile only.' }
  const added = await view.add()
  if (!added.ok) return added
  const allowed = addAllowRule(ALLOW_RULE)
  return allowed.ok ? { ok: true } : { ok: false, error: `Connected, but ${allowed.error}` }
}

/** The ports open and close only as the browser starts. */
export async function playwright(isOn: boolean): Promise<Outcome<{ restartNeeded: boolean }>> {
  if (!corvProfile.isDefault) return { ok: false, error: 'Playwright can only use your Main profile.' }
  const program = requireClaude()
  if (!isOn) {
    settings.set('playwrightPort', false)
    await removeServer(program, PW_SERVER)
    return { ok: true, restartNeeded: isTabsPortOpen() }
  }
  if (!settings.get('playwrightPort')) settings.set('playwrightPort', USUAL_RAW_PORT)
  const runner = isWindows ? ['cmd', '/c', 'npx'] : ['npx']
  const server = [...runner, '-y', PW_PACKAGE, '--cdp-endpoint', playwrightEndpoint()]
  const failure = await addServer(program, PW_SERVER, [PW_SERVER, '--', ...server])
  if (failure) return { ok: false, error: `Claude Code did not accept the Playwright connection: ${failure}` }
  const allowed = addAllowRule(PW_ALLOW_RULE)
  if (!allowed.ok) return { ok: false, error: `Added, but ${allowed.error}` }
  return { ok: true, restartNeeded: !isTabsPortOpen() }
}

export async function test(): Promise<Outcome<ConnectionTest>> {
  const result = await runClaudeCommand(requireClaude(), ['mcp', 'get', 'corvella'], 60_000)
  return { ok: true, ...readConnectionTest(result) }
}

export async function tryIt(): Promise<Outcome<{ answer: string }>> {
  const args = [
    // Titles of tabs can steer it, so it gets none of its own tools, which read files.
    ...['-p', LIVE_TASK, '--tools', ''],
    ...['--allowedTools', ALLOW_RULE, '--permission-mode', 'dontAsk', '--output-format', 'text'],
  ]
  return readLiveTry(await runClaudeCommand(requireClaude(), args, 180_000))
}
