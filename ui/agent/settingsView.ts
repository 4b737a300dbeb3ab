import { type AgentConfig, type AgentEngine, ENGINES } from '../../messages/agent.ts'
import { link } from '../elements/dialogParts.ts'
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
import { make, plainButton } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'
import { composer } from './composer.ts'
import { connectionsSection, renderConnections } from './connections.ts'
import { log } from './log.ts'
import { KEY_SAVED, otherSection } from './otherSection.ts'
import { openTab } from './tabRequests.ts'

const ENGINE_NAMES: Record<AgentEngine, string> = {
  'claude-code': 'My Claude Code',
  api: 'Claude API key',
  other: 'Ollama / other AI',
}
const CONSOLE_HOST = 'console.anthropic.com'

export const isReady = ({ engine, claudeFound, hasKey, otherReady }: AgentConfig): boolean =>
  ({ 'claude-code': claudeFound, api: hasKey, other: otherReady })[engine]

const engineButtons = ENGINES.map(engine => {
  const choose = async () => {
    await ipc.invoke('agent:setEngine', engine)
    await show()
  }
  const button = plainButton('', choose, ENGINE_NAMES[engine])
  button.dataset.engine = engine
  return button
})

const claudeCodeText = hint()
const modelChoice = select()
const keyInput = input('password')
keyInput.ariaLabel = 'API key'
const cancel = secondaryButton('Cancel', () => hide())
const keyStatus = statusLine('agent-key-status').element
const doneRow = row(primaryButton('Done', () => hide()))
const other = otherSection(hide)

const sections: Record<AgentEngine, HTMLElement> = {
  'claude-code': make('div', 'agent-section', claudeCodeText),
  api: make(
    'div',
    'agent-section',
    field('Model', modelChoice),
    hint('Paste an Anthropic API key. It is encrypted and stored only on this computer.'),
    keyInput,
    row(primaryButton('Save key'), cancel),
    link(`Get a key at ${CONSOLE_HOST}`, () => openTab(`https://${CONSOLE_HOST}/settings/keys`)),
  ),
  other: other.element,
}

const element = make(
  'form',
  'agent-key-form',
  make('h3', 'agent-settings-heading', 'Run the agent with'),
  make('div', 'segments', ...engineButtons),
  ...Object.values(sections),
  keyStatus,
  doneRow,
  connectionsSection,
)
for (const each of [element, doneRow, ...Object.values(sections)]) each.hidden = true
element.noValidate = true

let onShow = () => {}

/** Gives what holds now, and says so if it is shown. It leaves alone what is being typed, except in a new showing. */
async function update({ isNew = false } = {}): Promise<AgentConfig | undefined> {
  const config = await ipc.invoke('agent:getConfig').catch(swallow)
  if (!config || element.hidden) return config
  if (config.engine === 'other' && (isNew || sections.other.hidden)) other.fill(config)
  for (const button of engineButtons) {
    const isChosen = button.dataset.engine === config.engine
    button.ariaPressed = String(isChosen)
  }
  for (const engine of ENGINES) sections[engine].hidden = engine !== config.engine
  claudeCodeText.textContent = config.claudeFound
    ? 'Uses the Claude Code installed on this computer and your Claude subscription. No API key needed.'
    : 'Claude Code was not found on this computer. Install it from claude.com/claude-code, or pick another engine.'
  setChoices(
    modelChoice,
    config.claudeModels.map(({ id, label }) => [id, label]),
    config.claudeModel,
  )
  keyInput.placeholder = config.hasKey ? KEY_SAVED : 'sk-ant-...'
  doneRow.hidden = !isReady(config)
  renderConnections(config)
  // The engine that the user was setting up may not be the chosen one any more.
  const { activeElement } = document
  if (element.contains(activeElement) && !activeElement?.checkVisibility()) composer.focus()
  return config
}

/**
 * `isRequired`: the engine is not ready, so there is nothing to go back to. `isAsked`: by the user, who goes on here with
 * the keyboard.
 */
async function show({ isRequired = false, isAsked = true } = {}): Promise<void> {
  onShow()
  element.hidden = false
  keyStatus.textContent = ''
  const config = await update({ isNew: true })
  if (!config || element.hidden) return
  cancel.hidden = isRequired
  if (isAsked && config.engine === 'api' && !config.hasKey) keyInput.focus()
  log.scroll()
}

function hide(note?: string): void {
  element.hidden = true
  if (note) log.add('note', note)
  composer.focus()
}

// The user may have installed Claude Code in a terminal, or chosen another engine in another window.
ipc.on('focus', () => {
  if (!element.hidden) update()
})

modelChoice.addEventListener('change', async () => {
  await ipc.invoke('agent:setClaudeModel', modelChoice.value)
  log.add('note', 'Model changed. The next message starts a new conversation.')
})

element.addEventListener('submit', async event => {
  event.preventDefault()
  if (sections.api.hidden) return
  const key = keyInput.value.trim()
  keyInput.value = ''
  const outcome = await ipc.invoke('agent:setKey', key)
  if (outcome.ok) hide(key ? 'API key saved.' : 'No API key is saved now.')
  else keyStatus.textContent = `Could not save the key: ${outcome.error}`
})

/** The choice of the engine, with its models and keys. It holds no settings: each showing asks for them anew. */
export const settingsView = {
  element,
  show,
  update,
  hide: (): void => hide(),
  isShown: (): boolean => !element.hidden,
  /** Leaves its place to the conversation, but never while the user is writing in it. */
  giveWay(): void {
    if (!element.contains(document.activeElement)) element.hidden = true
  },
  onShow(listener: () => void): void {
    onShow = listener
  },
}
