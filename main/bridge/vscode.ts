import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord, type Outcome } from '../../messages/define.ts'
import { messageOf } from '../util/errors.ts'
import { readIfThere, replaceFile } from '../util/foreignFiles.ts'

const NOT_FOUND = 'VS Code was not found on this computer. Copy the settings instead.'
const NOT_CHANGED =
  'Your VS Code mcp.json has comments or custom formatting, so it was not changed. Use "Copy VS Code settings" and paste them into it.'

function vscodeUserDir(): string {
  const settingsFolders: Partial<Record<NodeJS.Platform, string>> = {
    win32: process.env.APPDATA || join(homedir(), 'AppData', 'Roaming'),
    darwin: join(homedir(), 'Library', 'Application Support'),
  }
  return join(settingsFolders[process.platform] ?? join(homedir(), '.config'), 'Code', 'User')
}

/** Nothing for a file that could not be written back without a loss. */
function readConfig(file: string): Record<string, unknown> | undefined {
  try {
    const config: unknown = JSON.parse(readIfThere(file)?.trim() || '{}')
    return isRecord(config) && !Array.isArray(config.servers) ? config : undefined
  } catch {
    return undefined
  }
}

/** Puts the bridge's entry among the user's MCP servers. */
export function addToVSCode(entry: object, folder = vscodeUserDir()): Outcome<{ file: string }> {
  if (!existsSync(folder)) return { ok: false, error: NOT_FOUND }
  const file = join(folder, 'mcp.json')
  const config = readConfig(file)
  if (!config) return { ok: false, error: NOT_CHANGED }
  config.servers = { ...(isRecord(config.servers) && config.servers), corvella: entry }
  try {
    replaceFile(file, JSON.stringify(config, undefined, 2))
    return { ok: true, file }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
