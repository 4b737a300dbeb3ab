import { clamp } from '../../../ext/clamp.ts'
import type { OtherConfig, OtherForm, OtherPreset, VisionChoice } from '../../../messages/agent.ts'
import { isRecord } from '../../../messages/define.ts'
import { settings } from '../../settings/settings.ts'

/** `vision`: the service's models usually see images. */
type Preset = OtherPreset & { vision?: true }

const openAIStyle = (id: string, label: string, baseUrl: string): Preset => ({
  id,
  label,
  provider: 'openai',
  baseUrl,
})

export const OTHER_PRESETS: readonly [Preset, ...Preset[]] = [
  { id: 'ollama', label: 'Ollama (this computer)', provider: 'ollama', baseUrl: 'http://localhost:11434' },
  {
    id: 'ollama-lan',
    label: 'Ollama (another computer)',
    provider: 'ollama',
    baseUrl: 'http://192.168.1.10:11434',
  },
  openAIStyle('lmstudio', 'LM Studio', 'http://localhost:1234/v1'),
  { ...openAIStyle('openai', 'OpenAI (ChatGPT models)', 'https://api.openai.com/v1'), vision: true },
  {
    ...openAIStyle('gemini', 'Google Gemini', 'https://generativelanguage.googleapis.com/v1beta/openai'),
    vision: true,
  },
  openAIStyle('openrouter', 'OpenRouter (many models, one key)', 'https://openrouter.ai/api/v1'),
  openAIStyle('groq', 'Groq', 'https://api.groq.com/openai/v1'),
  openAIStyle('deepseek', 'DeepSeek', 'https://api.deepseek.com/v1'),
  openAIStyle('custom', 'Other (OpenAI-compatible)', ''),
]

export const findPreset = (id: unknown): Preset | undefined => OTHER_PRESETS.find(preset => preset.id === id)

export const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

export const trimAddress = (value: unknown): string => trimmed(value).replace(/\/+$/, '')

/** The form's or the setting's values, each of its type. */
export function readValues(values: Partial<Record<keyof OtherForm, unknown>>): Omit<OtherConfig, 'provider'> {
  return {
    preset: (findPreset(values.preset) ?? OTHER_PRESETS[0]).id,
    baseUrl: trimAddress(values.baseUrl),
    model: trimmed(values.model).slice(0, 200),
    vision: (values.vision === 'on' || values.vision === 'off'
      ? values.vision
      : 'auto') satisfies VisionChoice,
    numCtx: Number.parseInt(String(values.numCtx), 10) || 32_768,
  }
}

export function getOtherConfig(): OtherConfig {
  const stored = settings.get('agentOther')
  const saved = readValues(isRecord(stored) ? stored : {})
  const { provider, baseUrl } = findPreset(saved.preset) ?? OTHER_PRESETS[0]
  const numCtx = clamp(saved.numCtx, 4096, 262_144)
  return { ...saved, provider, baseUrl: saved.baseUrl || baseUrl, numCtx }
}
