import { links } from '../../localization/links.ts'
import type { BotEngine, OllamaModel } from '../../messages/pageBot.ts'
import { button } from '../elements/dialog.ts'
import { link } from '../elements/dialogParts.ts'
import { field, select, setChoices } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import type { Editor, Panel } from './editor.ts'
import { ollamaNote, ollamaUsable } from './ollama.ts'
import { choice, helpBox, withBold } from './parts.ts'

const MODELS: Record<string, [name: string, note: string]> = {
  'claude-opus-5-5': ['Claude Opus 5.5', 'Recommended. Strong answers at a sensible cost.'],
  'claude-sonnet-5-5': ['Claude Sonnet 5.5', 'Faster and cheaper. Good for simple product questions.'],
  'claude-haiku-5-5': ['Claude Haiku 5.5', 'Fastest and cheapest. Best for short, simple replies.'],
  'claude-fable-5-1': ['Claude Fable 5.1', 'Most capable. Highest cost per reply.'],
}

/** The installed models as they were last told; they outlive the screen. */
let ollamaModels: OllamaModel[] | undefined
let ollamaError = ''

/** The tab with the model that writes the replies. */
export function createAiModel(editor: Editor): Panel {
  const setEngine = (engine: BotEngine) => () => {
    editor.draft.engine = engine
    updateNotes()
    if (engine === 'ollama' && !ollamaModels) loadOllama()
  }
  const engines = {
    claude_code: choice('bot-engine', 'My Claude Code', '', setEngine('claude_code')),
    api: choice('bot-engine', 'Anthropic API key', '', setEngine('api')),
    ollama: choice(
      'bot-engine',
      'Local model (Ollama)',
      'Runs on this computer with a model you installed in Ollama. Free and private, but slower, and small models can make up prices or delivery times.',
      setEngine('ollama'),
    ),
  }

  const model = select()
  model.addEventListener('change', () => {
    editor.draft.model = model.value
    updateNotes()
  })
  const modelNote = make('p', 'corv-sd-muted')
  const claudeBox = make('div', 'bot-card', field('Claude model', model), modelNote)

  const ollamaModel = select()
  ollamaModel.addEventListener('change', () => {
    editor.draft.ollama_model = ollamaModel.value
    updateOllamaNote()
  })
  const refreshButton = button('Refresh', loadOllama)
  const note = Object.assign(make('p', 'corv-sd-muted'), { role: 'status' })
  const ollamaBox = make(
    'div',
    'bot-card',
    make('div', 'bot-row is-bottom', field('Ollama model', ollamaModel), refreshButton),
    note,
    helpBox(
      'How do I add a model to Ollama?',
      [
        'Install Ollama from ',
        link('ollama.com', () => editor.openHelp(links.ollama)),
        ' and keep the Ollama app running.',
      ],
      [
        ...withBold(
          'Open a terminal and run, for example, *ollama pull qwen2.5:7b* or *ollama pull llama3.1:8b*. More models are in the ',
        ),
        link('model search', () => editor.openHelp(links.ollamaModels)),
        '.',
      ],
      withBold(
        'Click *Refresh*. Only models of 7B or larger are listed: smaller ones make up prices and details too often.',
      ),
      withBold('Keep the bot in *Draft mode* until you have read enough drafts to trust the model.'),
    ),
  )

  function updateNotes(): void {
    const { status, draft } = editor
    engines.claude_code.note.textContent = status.claudeFound
      ? 'Uses the Claude Code on this computer and your Claude subscription. No API key needed.'
      : 'Claude Code was not found on this computer. Install it, or use an API key.'
    engines.api.note.textContent = status.apiKeySaved
      ? 'Uses the API key saved in the agent panel. The supported option for a bot that runs all day.'
      : 'No API key saved yet. Add one in the agent panel settings (the wand button, then the gear).'
    modelNote.textContent = MODELS[draft.model]?.[1] ?? ''
    claudeBox.hidden = draft.engine === 'ollama'
    ollamaBox.hidden = draft.engine !== 'ollama'
  }

  function updateOllamaNote(): void {
    const { text, isError } = ollamaError
      ? { text: ollamaError, isError: true }
      : ollamaNote(ollamaModels ?? [], editor.draft.ollama_model)
    note.textContent = text
    note.classList.toggle('is-error', isError)
  }

  /** A stored model is shown until the list is there; then one that is not installed gives way to the first that is. */
  function setOllamaOptions(): void {
    const { draft } = editor
    const usable = ollamaUsable(ollamaModels ?? [])
    if (!ollamaModels) {
      const stored = draft.ollama_model
      setChoices(ollamaModel, [[stored, stored || 'Loading...']], stored)
      return
    }
    const chosen = usable.find(({ name }) => name === draft.ollama_model) ?? usable[0]
    if (chosen) draft.ollama_model = chosen.name
    const choices = usable.map(({ name, size, running }): [string, string] => [
      name,
      [name, size, running ? 'running now' : ''].filter(Boolean).join('  ·  '),
    ])
    if (choices.length === 0) choices.push(['', 'No model of 7B or larger installed'])
    setChoices(ollamaModel, choices, chosen?.name ?? '')
    updateOllamaNote()
  }

  async function loadOllama(): Promise<void> {
    note.textContent = 'Asking Ollama which models are installed...'
    note.classList.remove('is-error')
    const answer = await ipc
      .invoke('pageBot:ollamaModels')
      .catch(error => ({ ...refusal(error), models: [] }))
    ollamaModels = answer.models ?? []
    ollamaError = answer.ok ? '' : answer.error || 'Ollama did not answer.'
    setOllamaOptions()
  }

  return {
    element: make(
      'div',
      'bot-panel',
      make('div', 'bot-choices is-list', ...Object.values(engines).map(({ element }) => element)),
      claudeBox,
      ollamaBox,
    ),
    render() {
      const { status, draft } = editor
      engines[draft.engine].radio.checked = true
      setChoices(
        model,
        status.models.map(id => [id, MODELS[id]?.[0] ?? id]),
        draft.model,
      )
      if (!status.models.includes(draft.model)) model.selectedIndex = -1
      updateNotes()
      setOllamaOptions()
    },
    onLoad() {
      if (editor.draft.engine === 'ollama') loadOllama()
    },
  }
}
