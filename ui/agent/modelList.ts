import type { ModelEntry } from '../../messages/agent.ts'

const PULL = 'ollama pull qwen3:8b'

export const toolsFirst = (models: ModelEntry[]): ModelEntry[] =>
  models.toSorted((a, b) => Number(b.tools === true) - Number(a.tools === true))

export function modelLabel({ id, tools, vision }: ModelEntry): string {
  if (tools === null) return id
  if (!tools) return `${id} (no tools: cannot drive the browser)`
  return `${id} (${vision ? 'tools + images' : 'tools'})`
}

/** What the form says of a list that is in the order of `toolsFirst`. */
export function modelSummary(models: ModelEntry[], isOllama: boolean): string {
  const [first] = models
  if (!first) return `No models found on this server.${isOllama ? ` Download one: ${PULL}` : ''}`
  if (first.tools === null) return `${models.length} models found. Click the Model box to pick one.`
  const usable = models.filter(({ tools }) => tools).length
  const advice = usable === 0 ? ` Download one that can: ${PULL}` : ''
  return `${models.length} models found, ${usable} can drive the browser.${advice}`
}
