import type { AgentError, AgentEvent } from '../../messages/agent.ts'
import { composer } from '../agent/composer.ts'
import { log } from '../agent/log.ts'
import { privateMode } from '../agent/privateMode.ts'
import { isReady, settingsView } from '../agent/settingsView.ts'
import { showConversation, subViewArea } from '../agent/subView.ts'
import { secondaryButton } from '../elements/formControls.ts'
import { icon } from '../elements/icon.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make, plainButton } from '../elements/make.ts'
import { recordingBanner } from '../skills/banner.ts'
import { skillsView } from '../skills/skillsView.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { commandBus } from '../util/commandBus.ts'
import { watchersView } from '../watchers/watchersView.ts'
import { webviews } from '../webviews/webviews.ts'

const PANEL_WIDTH = 380
const EXTERNAL_FLAG_TIME = 4000
const INTRODUCTION =
  'Ask me to do something on the current page, like "find the cheapest option here" or "search for flights from Cebu to Manila next Friday".'

const toolbarButton = document.getElementById('agent-button') as HTMLElement
let externalTimer: ReturnType<typeof setTimeout> | undefined

const header = make(
  'header',
  'agent-header',
  make(
    'h2',
    'agent-title',
    icon('carbon:magic-wand'),
    make('span', 'agent-name', 'Corvella Agent'),
    privateMode.chip,
  ),
  make(
    'div',
    'agent-header-actions',
    privateMode.button,
    skillsView.button,
    watchersView.button,
    iconButton('carbon:settings', 'Agent settings', () => settingsView.show()),
    iconButton('carbon:renew', 'New conversation', reset),
    iconButton('carbon:close', 'Close', close),
  ),
)
const element = make(
  'aside',
  'agent-panel',
  header,
  recordingBanner,
  log.element,
  subViewArea,
  settingsView.element,
  ...composer.elements,
)
Object.assign(element, { id: 'agent-panel', hidden: true, ariaLabel: 'Corvella Agent', lang: 'en' })
document.body.append(element)
element.addEventListener('keydown', event => {
  if (event.key !== 'Escape' || event.defaultPrevented || element.querySelector('select:open')) return
  if (!subViewArea.hidden) showConversation()
  else if (settingsView.isShown()) settingsView.hide()
})
document.body.style.setProperty('--agent-width', `${PANEL_WIDTH}px`)
webviews.onPageAreaChange(position)

function position(): void {
  const { y, height } = webviews.getPageArea()
  element.style.insetBlock = `${y}px ${innerHeight - y - height}px`
}

function setOpen(isOpen: boolean): void {
  element.hidden = !isOpen
  toolbarButton.classList.toggle('active', isOpen)
  document.body.classList.toggle('has-agent-panel', isOpen)
  webviews.adjustMargin([0, isOpen ? PANEL_WIDTH : -PANEL_WIDTH, 0, 0])
}

/** Only one field gets the keyboard: what the user types right after the shortcut goes to the first that has it. */
async function open(): Promise<void> {
  if (!element.hidden) {
    composer.focus()
    return
  }
  setOpen(true)
  log.scroll()
  const config = await settingsView.update()
  // Skills and watchers need no engine.
  if (subViewArea.hidden && (!config || !isReady(config))) await settingsView.show({ isRequired: true })
  else if (subViewArea.hidden && log.isEmpty()) log.add('note', INTRODUCTION)
  // The user may have closed it again.
  if (!element.hidden && !element.contains(document.activeElement)) composer.focus()
}

function close(): void {
  if (element.hidden) return
  const hadKeyboard = element.contains(document.activeElement)
  setOpen(false)
  if (hadKeyboard) webviews.focus()
}

function reset(): void {
  composer.reset()
  log.clear()
  log.add('note', 'New conversation started.')
  composer.focus()
}

function setRunning(running: boolean): void {
  element.classList.toggle('running', running)
  // A tab or a page's dialog that the agent opens would get the rest of what the user is typing here.
  element.toggleAttribute('data-keeps-keyboard', running)
  composer.setRunning(running)
}

function remedies({ retry, fix }: AgentError): HTMLElement[] {
  const buttons: HTMLElement[] = []
  if (retry !== false && composer.canRetry()) buttons.push(secondaryButton('Try again', composer.retry))
  if (fix === 'settings') buttons.push(secondaryButton('Open Agent settings', () => settingsView.show()))
  if (fix === 'claude-setup') {
    buttons.push(secondaryButton('Set up Claude Code', () => commandBus.send('claude-code-setup')))
  }
  return buttons
}

function showExternalAction(label: string): void {
  toolbarButton.classList.add('external-active')
  toolbarButton.title = `A connected app (Claude Code, VS Code...) is using this browser: ${label}`
  clearTimeout(externalTimer)
  externalTimer = setTimeout(() => toolbarButton.classList.remove('external-active'), EXTERNAL_FLAG_TIME)
  log.end()
  log.add('action', `Connected app: ${label}`)
}

const tabLink = (id: string, text: string) => plainButton('agent-tab-link', () => browserUI.goToTab(id), text)

function handleEvent(event: AgentEvent): void {
  switch (event.kind) {
    case 'status':
      setRunning(event.running)
      if (event.running) settingsView.giveWay()
      else log.end()
      break
    case 'need-key':
      // A skill that needs the agent can tell of it while the user writes something else.
      settingsView.show({
        isRequired: true,
        isAsked: element.contains(document.activeElement) && composer.isEmpty(),
      })
      break
    case 'thinking-delta':
      log.append('thinking', event.text)
      break
    case 'text-delta':
      log.end('thinking')
      log.append('assistant', event.text)
      break
    case 'action':
      log.end()
      log.add('action', event.tabId ? tabLink(event.tabId, event.label) : event.label)
      break
    case 'step-end':
      log.end()
      break
    case 'error':
      log.end()
      log.addError(event, remedies(event))
      // It may tell of what the settings don't know yet, such as a program that is gone.
      if (settingsView.isShown()) settingsView.update()
      break
    case 'note':
      log.end('assistant')
      log.add('note', event.message)
      break
    case 'external-action':
      showExternalAction(event.label)
      break
  }
}

export const panel = {
  open,
  handleEvent,
  toggle: () => (element.hidden ? open() : close()),

  async ask(text: string): Promise<void> {
    await open()
    if (text) composer.put(text, !settingsView.isShown())
  },

  async attachImage(dataUrl: string, label: string | undefined): Promise<boolean> {
    await open()
    return composer.attach(dataUrl, label)
  },
}
