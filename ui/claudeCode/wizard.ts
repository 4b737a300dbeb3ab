import { links } from '../../localization/links.ts'
import type { ClaudeSetupStatus, PlaywrightStatus } from '../../messages/claudeCode.ts'
import { settingsView } from '../agent/settingsView.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { type SetupState, setupActions } from './actions.ts'
import { type SetupStep, type StepId, steps } from './steps.ts'

const overlay = makeOverlay({
  id: 'corv-cc-setup',
  title: 'Set up Claude Code',
  icon: 'carbon:terminal',
  sub: 'Let Claude Code (terminal and VS Code) use this browser, and run the agent panel on your Claude plan.',
  wide: true,
  onClose() {
    actions.onClose()
    settingsView.update()
  },
})
const actions = setupActions({ isOpen: overlay.isOpen, draw })

const STEP_ACTIONS: Partial<Record<StepId, () => void>> = {
  install: actions.install,
  signin: actions.signIn,
  connect: actions.connect,
  test: actions.runTest,
}

// The note stays while all around it is drawn anew: only a change in it is read out.
const noteLine = Object.assign(make('p', 'corv-sd-note corv-cc-note'), { role: 'status' })
const aboveNote = make('div')
const belowNote = make('div')

/** The button that had the focus last. It gets it back when it can be pressed again. */
let focusedCaption: string | null | undefined

interface ButtonLook {
  isPrimary?: boolean
  isDisabled?: boolean
  iconName?: IconName
}

function button(caption: string, run: () => void, { isPrimary, isDisabled, iconName }: ButtonLook = {}) {
  const className = `button corv-sd-btn${isPrimary ? ' primary corv-sd-primary' : ''}`
  const element = make('button', className, iconName ? icon(iconName) : '', caption)
  element.disabled = isDisabled === true
  element.addEventListener('click', () => run())
  return element
}

function link(caption: string, run: () => void): HTMLElement {
  const element = make('button', 'corv-sd-link', caption)
  element.addEventListener('click', () => run())
  return element
}

const muted = (text: string) => make('span', 'corv-sd-muted', text)

const stepContent = (mark: IconName, title: string, detail: string) => [
  make('span', 'corv-cc-mark', icon(mark)),
  make('div', 'corv-cc-text', make('div', 'corv-cc-title', title), make('div', 'corv-cc-detail', detail)),
]

function markOf({ id, done, failed }: SetupStep, busy: SetupState['busy']): IconName {
  if (done) return 'carbon:checkmark-filled'
  if (failed) return 'carbon:warning-filled'
  return busy === id ? 'carbon:in-progress' : 'carbon:circle-dash'
}

function stepItem(step: SetupStep, index: number, { busy }: SetupState): HTMLElement {
  const item = make(
    'li',
    'corv-cc-step',
    ...stepContent(markOf(step, busy), `${index + 1}. ${step.title}`, step.detail),
  )
  item.dataset.step = step.id
  item.classList.toggle('is-done', step.done)
  item.classList.toggle('is-failed', step.failed === true)
  const run = STEP_ACTIONS[step.id]
  if (step.action && run) item.append(button(step.action, run, { isDisabled: Boolean(busy) }))
  return item
}

function playwrightDetail({ registered, active }: PlaywrightStatus): string {
  if (!registered)
    return 'Let Claude Code drive your Corvella tabs with Playwright. One click: Corvella sets it up in Claude Code (your other Playwright tools keep their own Chrome).'
  return active
    ? `On: Claude Code's "corvella-playwright" tools (click, type, screenshots, page tests) work in your Corvella tabs only, never Corvella's own pages, and Corvella asks you once. Start a new Claude Code session to use them.`
    : 'Almost done: restart Corvella once to open the Playwright connection.'
}

function playwrightBox(playwright: PlaywrightStatus, isDisabled: boolean): HTMLElement {
  const { registered, active } = playwright
  const isOn = registered && active
  const mark = isOn ? 'carbon:checkmark-filled' : 'carbon:circle-dash'
  const box = make(
    'div',
    `corv-cc-step corv-cc-pw${isOn ? ' is-done' : ''}`,
    ...stepContent(mark, 'Playwright in Corvella (optional)', playwrightDetail(playwright)),
  )
  if (registered && !active)
    box.append(button('Restart Corvella now', actions.relaunch, { isPrimary: true, isDisabled }))
  const toggle = () => actions.playwright(!registered)
  box.append(button(registered ? 'Turn off' : 'Turn on', toggle, { isPrimary: !registered, isDisabled }))
  return box
}

function liveResult({ live }: SetupState): HTMLElement | '' {
  if (!live) return ''
  return live.ok
    ? make('p', 'corv-cc-live', `Claude Code answered: ${live.answer}`)
    : make('p', 'corv-cc-live is-error', `Live test failed: ${live.error}`)
}

function buttonBar({ installed }: ClaudeSetupStatus, { busy }: SetupState, isAllDone: boolean): HTMLElement {
  const isDisabled = Boolean(busy)
  const play = { isPrimary: true, isDisabled, iconName: 'carbon:play-filled-alt' } as const
  const bar = make('div', 'corv-sd-actions corv-cc-actions')
  if (busy === 'install' || busy === 'signin') bar.append(button('Stop waiting', actions.cancelWait))
  else if (!isAllDone) bar.append(button(busy ? 'Working...' : 'Set up everything', actions.setupAll, play))
  bar.append(button('Check again', actions.checkAgain, { isDisabled, iconName: 'carbon:renew' }))
  if (isAllDone) {
    const live = button(busy === 'live' ? 'Testing...' : 'Run a live test', actions.liveTest, play)
    live.title = 'Claude Code lists your open tabs through the browser connection (uses your Claude plan)'
    bar.append(live)
  }
  if (installed)
    bar.append(button('Open Claude Code', actions.openTerminal, { isDisabled, iconName: 'carbon:terminal' }))
  return bar
}

function openGuide(): void {
  overlay.close()
  browserUI.addTab(tabs.add({ url: links.claudeCodeGuide }), { enterEditMode: false })
}

function linkBar(
  { installed, signedIn, engine, alwaysAllowed }: ClaudeSetupStatus,
  isAllDone: boolean,
): HTMLElement {
  const bar = make('div', 'corv-cc-extra')
  if (engine === 'claude-code') bar.append(muted('The agent panel runs on Claude Code.'))
  else if (installed && signedIn)
    bar.append(link('Also run the agent panel on Claude Code', actions.useForAgent))
  if (alwaysAllowed) bar.append(link('Forget "Always allow" (ask me again)', actions.forgetAlwaysAllow))
  bar.append(link('Step-by-step guide', openGuide))
  if (isAllDone)
    bar.append(muted('Try it: in Claude Code, ask "use the corvella browser to open example.com".'))
  return bar
}

function drawSteps(status: ClaudeSetupStatus, state: SetupState): void {
  const all = steps(status, state.test)
  const isAllDone = all.every(step => step.done)
  aboveNote.replaceChildren(
    make('ol', 'corv-cc-steps', ...all.map((step, index) => stepItem(step, index, state))),
    status.installed ? playwrightBox(status.playwright, Boolean(state.busy)) : '',
  )
  if (noteLine.textContent !== state.note) noteLine.textContent = state.note
  belowNote.replaceChildren(
    liveResult(state),
    buttonBar(status, state, isAllDone),
    linkBar(status, isAllDone),
  )
  if (!noteLine.isConnected) overlay.body.replaceChildren(aboveNote, noteLine, belowNote)
}

function draw(state: SetupState): void {
  const { body } = overlay
  const { status } = state
  if (body.contains(document.activeElement)) focusedCaption = document.activeElement?.textContent
  if (!status) body.replaceChildren(make('p', 'corv-sd-loading', 'Checking Claude Code on this computer...'))
  else if (status.ok) drawSteps(status, state)
  else body.replaceChildren(make('p', 'corv-sd-note', status.error || 'Could not check Claude Code.'))

  const dialog = body.closest('dialog')
  if (document.activeElement !== dialog && dialog?.contains(document.activeElement)) return
  const usable = [...body.querySelectorAll<HTMLElement>('button:enabled')]
  ;(usable.find(each => each.textContent === focusedCaption) ?? dialog)?.focus()
}

export function open(): void {
  overlay.show()
  focusedCaption = 'Set up everything'
  overlay.focusFirst()
  actions.onOpen()
}
