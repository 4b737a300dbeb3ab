import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { settings } from '../util/settings/settings.ts'
import { log } from './log.ts'

const TOOLTIPS = {
  on: 'Private mode is on: the agent uses only a local AI and connected apps cannot use the browser. Click to turn off.',
  off: 'Private mode: the agent uses only a local AI, and connected apps (Claude Code, VS Code) cannot use the browser',
}
const NOTE =
  'Private mode is on. The agent uses only a local AI, and connected apps (Claude Code, VS Code) cannot use the browser. Websites you visit still load from the internet as usual, and the Page Reply Bot is separate.'
const ADVICE = ' Pick "Ollama / other AI" with a local server in Agent settings to keep using the agent.'

const button = iconButton('carbon:security', TOOLTIPS.off, togglePrivate)
const chip = make('span', 'agent-private-chip chip is-accent', 'Private')
chip.title = 'The agent uses only a local AI; connected apps cannot use the browser'

async function togglePrivate(): Promise<void> {
  const { aiPrivate, engine, otherIsPrivate } = await ipc.invoke('agent:getConfig')
  const isOn = await ipc.invoke('agent:setPrivate', !aiPrivate)
  const isLocal = engine === 'other' && otherIsPrivate
  log.add('note', isOn ? NOTE + (isLocal ? '' : ADVICE) : 'Private mode is off.')
}

settings.listen('aiPrivate', value => {
  const isOn = value === true
  button.classList.toggle('active', isOn)
  button.ariaPressed = String(isOn)
  button.title = isOn ? TOOLTIPS.on : TOOLTIPS.off
  button.ariaLabel = button.title
  chip.hidden = !isOn
})

/** The shield in the panel's header, and the chip beside its title. */
export const privateMode = { button, chip }
