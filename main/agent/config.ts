import type { AgentConfig } from '../../messages/agent.ts'
import type { ConnectionInfo } from '../../messages/bridge.ts'
import type { Outcome } from '../../messages/define.ts'
import { settings } from '../settings/settings.ts'
import { CLAUDE_MODELS, claudeModel } from './claude/models.ts'
import { getEngine, isClaudeCodeFound, privateMode } from './engineChoice.ts'
import { outcomeOf } from './failures.ts'
import { claudeKey, otherKey } from './keys.ts'
import { privateRefusal } from './other/addresses.ts'
import { getOtherConfig, OTHER_PRESETS } from './other/otherConfig.ts'

const hasKey = async (): Promise<boolean> => Boolean(await claudeKey.read())

export const setKey = (key: unknown): Promise<Outcome> =>
  outcomeOf(async () => {
    await claudeKey.save(String(key ?? '').trim())
    return {}
  })

export function setClaudeModel(id: unknown): boolean {
  const model = CLAUDE_MODELS.find(each => each.id === id)
  if (model) settings.set('agentClaudeModel', model.id)
  return model !== undefined
}

/** What the panel's settings show of the engines. */
export async function getConfig(): Promise<Omit<AgentConfig, keyof ConnectionInfo>> {
  const other = getOtherConfig()
  return {
    engine: getEngine(),
    hasKey: await hasKey(),
    claudeFound: isClaudeCodeFound(),
    claudeModel: claudeModel().id,
    claudeModels: CLAUDE_MODELS.map(({ id, label }) => ({ id, label })),
    other,
    otherHasKey: Boolean(await otherKey.read()),
    otherReady: other.model !== '',
    otherIsPrivate: privateRefusal(other.baseUrl) === undefined,
    aiPrivate: privateMode(),
    otherPresets: OTHER_PRESETS.map(({ id, label, provider, baseUrl }) => ({ id, label, provider, baseUrl })),
  }
}

/** Whether the chosen engine has what it needs to begin a task. */
export async function isReady(): Promise<boolean> {
  const { engine, aiPrivate, hasKey, claudeFound, otherReady } = await getConfig()
  if (engine === 'other') return otherReady
  return !aiPrivate && (engine === 'api' ? hasKey : claudeFound)
}
