import { isSameServer, type ModelEntry, type OtherConfig, type OtherForm } from '../../../messages/agent.ts'
import type { Outcome } from '../../../messages/define.ts'
import { settings } from '../../settings/settings.ts'
import { outcomeOf } from '../failures.ts'
import { otherKey } from '../keys.ts'
import { checkBaseUrl, isLocalHost, serverAddress } from './addresses.ts'
import { findPreset, getOtherConfig, readValues, trimAddress, trimmed } from './otherConfig.ts'
import { fetchJSON, listOtherModels, ollamaCapabilities, ollamaModels, privateBlocks } from './server.ts'

/** The saved key belongs to the saved address: it goes before another address comes. */
export const saveOther = (form: OtherForm): Promise<Outcome> =>
  outcomeOf(async () => {
    const values = readValues(form)
    checkBaseUrl(values.baseUrl)
    if (!isSameServer(values.baseUrl, getOtherConfig().baseUrl)) await otherKey.save('')
    settings.set('agentOther', values)
    if (typeof form.key === 'string') await otherKey.save(form.key.trim())
    return {}
  })

/** What the unsaved form describes. Fails for a server that Private mode forbids. */
async function draftOther(form: OtherForm): Promise<{ config: OtherConfig; key: string | undefined }> {
  const saved = getOtherConfig()
  const preset = findPreset(form.preset)
  const config: OtherConfig = {
    ...saved,
    ...(preset && { preset: preset.id, provider: preset.provider }),
    baseUrl: trimAddress(form.baseUrl) || saved.baseUrl,
    model: trimmed(form.model),
    vision: 'auto',
  }
  const refusal = privateBlocks(config)
  if (refusal) throw new Error(refusal)
  const mayUseSaved = isSameServer(config.baseUrl, saved.baseUrl)
  return { config, key: trimmed(form.key) || (mayUseSaved ? await otherKey.read() : undefined) }
}

export const listModels = (form: OtherForm): Promise<Outcome<{ models: ModelEntry[] }>> =>
  outcomeOf(async () => {
    const { config, key } = await draftOther(form)
    return { models: await listOtherModels(config, key) }
  })

async function testOllama(config: OtherConfig): Promise<string> {
  const { model } = config
  await ollamaModels(config)
  const can = await ollamaCapabilities(config, model, AbortSignal.timeout(10_000))
  if (!can) throw new Error(`Ollama is running but has no model "${model}". Run: ollama pull ${model}`)
  if (!can.includes('tools')) {
    throw new Error(
      `"${model}" cannot use tools, so it cannot drive the browser. Try qwen3:8b, llama3.1 or llama3.2.`,
    )
  }
  const sight = can.includes('vision') ? 'and see screenshots.' : '(text only, no screenshots).'
  return `Connected. ${model} can use tools ${sight}`
}

async function testOpenAI(config: OtherConfig, key: string | undefined): Promise<string> {
  const { model } = config
  const messages = [{ role: 'user', content: 'Reply with the word OK.' }]
  const body = { model, messages, max_tokens: 20, stream: false }
  await fetchJSON(config, '/chat/completions', { body, key, signal: AbortSignal.timeout(60_000) })
  return `Connected to ${model}.`
}

export const testOther = (form: OtherForm): Promise<Outcome<{ message: string }>> =>
  outcomeOf(async () => {
    if (!trimmed(form.model)) throw new Error('Choose a model first.')
    const { config, key } = await draftOther(form)
    const { protocol, hostname } = checkBaseUrl(serverAddress(config))
    const isInTheClear = key && protocol === 'http:' && !isLocalHost(hostname)
    const warning = isInTheClear ? ` Note: your API key goes to ${hostname} without encryption (http).` : ''
    const message = config.provider === 'ollama' ? await testOllama(config) : await testOpenAI(config, key)
    return { message: message + warning }
  })
