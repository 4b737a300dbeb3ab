import { type AgentConfig, isSameServer, type OtherForm } from '../../messages/agent.ts'
import {
  field,
  hint,
  input,
  primaryButton,
  row,
  secondaryButton,
  select,
  setChoices,
} from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { ipc } from '../util/ipc.ts'
import { modelLabel, modelSummary, toolsFirst } from './modelList.ts'

const HINTS: Record<string, string> = {
  ollama:
    'Install Ollama from ollama.com, then download a model that can use tools, for example: ollama pull qwen3:8b',
  'ollama-lan':
    'Use the address of the computer that runs Ollama. On that computer: set the environment variable OLLAMA_HOST=0.0.0.0, restart Ollama, and allow port 11434 in its firewall.',
  lmstudio: 'In LM Studio, load a model and start the local server (Developer tab).',
  openai: 'Needs an OpenAI API key from platform.openai.com.',
  gemini: 'Needs a Gemini API key from aistudio.google.com. Example model: gemini-2.5-flash',
  openrouter: 'One key from openrouter.ai gives you models from many companies.',
  groq: 'Needs a Groq API key from console.groq.com.',
  deepseek: 'Needs a DeepSeek API key from platform.deepseek.com.',
  custom: 'Any service with an OpenAI-compatible API. The address usually ends in /v1.',
}

export const KEY_SAVED = 'Key saved. Paste a new one to replace it.'

const MEMORY_SIZES = [8192, 16_384, 32_768, 65_536, 131_072]
const USUAL_SIZE = 32_768

interface OtherSection {
  element: HTMLElement
  fill(config: AgentConfig): void
}

/** The settings of Ollama and OpenAI-compatible servers. Listing and testing use what stands here, saved or not. */
export function otherSection(onSaved: (note: string) => void): OtherSection {
  let saved: AgentConfig | undefined
  /** Counts the lists asked for: that of a service which is no longer chosen is not shown. */
  let lastList = 0

  const service = select()
  const address = input('text', 'http://localhost:11434')
  const serviceHint = hint()
  const key = input('password')
  const model = input('text', 'Type or pick a model')
  const modelList = Object.assign(make('datalist'), { id: 'agent-model-list' })
  model.setAttribute('list', modelList.id)
  const modelStatus = statusLine('agent-hint').element
  const vision = select([
    ['auto', 'Automatic'],
    ['on', 'Yes, send screenshots'],
    ['off', 'No, text only'],
  ])
  const memory = select(
    MEMORY_SIZES.map(size => [
      String(size),
      `${size / 1024}K tokens${size === USUAL_SIZE ? ' (recommended)' : ''}`,
    ]),
  )
  const memoryField = field('Memory size (Ollama)', memory)
  const status = statusLine('agent-hint').element
  for (const [name, control] of Object.entries({ service, address, key, model, vision, memory }))
    control.name = name

  const preset = () => saved?.otherPresets.find(({ id }) => id === service.value)
  const isOllama = () => preset()?.provider === 'ollama'

  const formData = (): OtherForm => ({
    preset: service.value,
    baseUrl: address.value.trim(),
    model: model.value.trim(),
    vision: vision.value,
    numCtx: memory.value,
    // An empty field keeps the saved key.
    key: key.value.trim() || undefined,
  })

  function updateHints(): void {
    serviceHint.textContent = HINTS[service.value] ?? ''
    memoryField.hidden = !isOllama()
    const hasKey = saved?.otherHasKey && isSameServer(address.value.trim(), saved.other.baseUrl)
    const needsNone = isOllama() || service.value === 'lmstudio'
    if (hasKey) key.placeholder = KEY_SAVED
    else key.placeholder = needsNone ? 'Not needed' : 'Paste your API key'
  }

  async function loadModels(): Promise<void> {
    const list = ++lastList
    modelStatus.textContent = 'Loading models...'
    const outcome = await ipc.invoke('agent:listModels', formData())
    if (list !== lastList) return
    const models = outcome.ok ? toolsFirst(outcome.models) : []
    modelList.replaceChildren(...models.map(entry => new Option(modelLabel(entry), entry.id)))
    modelStatus.textContent = outcome.ok ? modelSummary(models, isOllama()) : outcome.error
    if (!model.value.trim() && models[0]?.tools) model.value = models[0].id
  }

  function report(text: string): void {
    status.textContent = text
    status.scrollIntoView({ block: 'nearest' })
  }

  async function save(): Promise<void> {
    const form = formData()
    if (!form.model) return report('Choose a model first. Click "Load models" to see what this server has.')
    const outcome = await ipc.invoke('agent:setOther', form)
    if (!outcome.ok) return report(`Not saved: ${outcome.error}`)
    await ipc.invoke('agent:setEngine', 'other')
    key.value = ''
    onSaved(`Saved. The agent now uses ${form.model}.`)
  }

  async function test(): Promise<void> {
    report('Testing...')
    const outcome = await ipc.invoke('agent:testOther', formData())
    report(outcome.ok ? `${outcome.message} Click Save to use it.` : outcome.error)
  }

  address.addEventListener('input', updateHints)
  service.addEventListener('change', () => {
    lastList++
    address.value = preset()?.baseUrl ?? ''
    modelList.replaceChildren()
    modelStatus.textContent = ''
    updateHints()
    if (isOllama() && address.value.includes('localhost')) loadModels()
  })

  const element = make(
    'div',
    'agent-section',
    field('Service', service),
    field('Server address', address),
    serviceHint,
    field('API key', key),
    row(field('Model', model), secondaryButton('Load models', loadModels)),
    modelList,
    modelStatus,
    field('Model can see images', vision),
    memoryField,
    row(primaryButton('Save', save), secondaryButton('Test connection', test)),
    status,
  )

  function fill(config: AgentConfig): void {
    const { other, otherPresets } = config
    saved = config
    setChoices(
      service,
      otherPresets.map(({ id, label }) => [id, label]),
      other.preset,
    )
    address.value = other.baseUrl
    key.value = ''
    model.value = other.model
    vision.value = other.vision
    memory.value = String(MEMORY_SIZES.includes(other.numCtx) ? other.numCtx : USUAL_SIZE)
    status.textContent = ''
    updateHints()
    if (isOllama() && modelList.childElementCount === 0) loadModels()
  }

  return { element, fill }
}
