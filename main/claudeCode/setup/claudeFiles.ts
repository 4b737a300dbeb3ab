import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isRecord, type Outcome } from '../../../messages/define.ts'
import { messageOf } from '../../util/errors.ts'
import { readIfThere, replaceFile } from '../../util/foreignFiles.ts'
import { asRecord } from '../../util/json.ts'

type Fields = Record<string, unknown>

export const claudeSettingsPath = (): string =>
  join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'settings.json')

function readFields(file: string): Fields {
  try {
    return asRecord(JSON.parse(readIfThere(file) ?? '{}'))
  } catch {
    return {}
  }
}

/** The user's account and MCP servers. */
export const readClaudeConfig = (): Fields =>
  readFields(join(process.env.CLAUDE_CONFIG_DIR || homedir(), '.claude.json'))

function allowRulesOf(claudeSettings: Fields): unknown[] {
  const { allow } = asRecord(claudeSettings.permissions)
  return Array.isArray(allow) ? allow : []
}

export const allowRulePresent = (rule: string): boolean =>
  allowRulesOf(readFields(claudeSettingsPath())).includes(rule)

/** Tells Claude Code not to ask before these tools. A file that can't be understood is never touched. */
export function addAllowRule(rule: string): Outcome<{ changed: boolean }> {
  const file = claudeSettingsPath()
  let text: string | undefined
  let claudeSettings: unknown
  try {
    text = readIfThere(file)
  } catch (error) {
    return { ok: false, error: `Could not read ${file}: ${messageOf(error)}` }
  }
  try {
    claudeSettings = JSON.parse(text?.trim() || '{}')
  } catch {
    return {
      ok: false,
      error: `Claude Code's settings file has comments or a typo, so it was not changed: ${file}`,
    }
  }
  if (!isRecord(claudeSettings))
    return { ok: false, error: `Claude Code's settings file is not a JSON object: ${file}` }

  const rules = allowRulesOf(claudeSettings)
  if (rules.includes(rule)) return { ok: true, changed: false }
  claudeSettings.permissions = { ...asRecord(claudeSettings.permissions), allow: [...rules, rule] }
  try {
    mkdirSync(dirname(file), { recursive: true })
    if (text !== undefined) replaceFile(`${file}.bak-corvella`, text)
    replaceFile(file, `${JSON.stringify(claudeSettings, undefined, 2)}\n`)
    return { ok: true, changed: true }
  } catch (error) {
    return { ok: false, error: `Could not save ${file}: ${messageOf(error)}` }
  }
}
