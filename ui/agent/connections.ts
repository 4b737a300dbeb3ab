import type { ConnectionInfo } from '../../messages/bridge.ts'
import type { Outcome } from '../../messages/define.ts'
import { bareCheckBox, copyButton, hint, secondaryButton } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { statusLine } from '../elements/statusLine.ts'
import { commandBus } from '../util/commandBus.ts'
import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'

const FIREWALL = 'Windows may ask to allow Corvella through the firewall: allow Private networks.'
const NOT_SAVED =
  'The new token works, but it could not be saved: after a restart the old one is back. Make room on the disk, then make another token.'
const OR = '  or  '

const heading = (text: string) => make('h3', 'agent-settings-heading', text)
const warning = (text: string) => make('p', 'agent-hint agent-warn', text)
const buttons = (...all: HTMLElement[]) => make('div', 'agent-button-grid', ...all)

const intro = hint()
const status = statusLine('agent-hint').element
const lanWarning = warning(
  `Anyone with the address and token can control this browser with your logins. Use it only on your own home or office network (or Tailscale). ${FIREWALL}`,
)
const lanBox = make('div', 'agent-section')
const phoneBox = make('div', 'agent-section')
const debuggerHint = hint()

function say(text: string): void {
  status.textContent = text
  status.scrollIntoView({ block: 'nearest' })
}

/** Asks anew at the click: another window may have made a new token. */
const freshCopyButton = (text: string, field: 'vscodeLocal' | 'genericLocal' | 'vscodeDebug') =>
  copyButton(text, async () => (await ipc.invoke('agent:getConfig'))[field])

async function report(request: Promise<Outcome>, success: string): Promise<void> {
  const outcome = await request.catch((error: Error) => ({ ok: false as const, error: error.message }))
  say(outcome.ok ? success : outcome.error)
}

const addToVSCode = () =>
  report(
    ipc.invoke('agent:addToVSCode'),
    'Added to VS Code. In VS Code, open Copilot Chat in Agent mode: the corvella tools are listed under Tools.',
  )

function addToClaudeCode(): void {
  say('Adding...')
  report(
    ipc.invoke('agent:addToClaudeCode'),
    'Added. New Claude Code sessions (terminal and VS Code) can use this browser.',
  )
}

async function renew(
  message: 'agent:regenerateBridgeToken' | 'agent:regeneratePhoneToken',
  success: string,
): Promise<void> {
  const { isSaved, ...info } = await ipc.invoke(message)
  renderConnections(info)
  say(isSaved ? success : NOT_SAVED)
}

const newToken = () =>
  renew(
    'agent:regenerateBridgeToken',
    'New token made. Run "Add to VS Code" / "Add to Claude Code" again, and update other computers.',
  )

const newPhoneToken = () =>
  renew(
    'agent:regeneratePhoneToken',
    'New phone token made. Phones signed in to Corvella Sync pick it up on their next sync; others need the new pairing code.',
  )

function checkBox(message: 'agent:setBridgeLan' | 'agent:setPhoneClaude'): HTMLInputElement {
  const box = bareCheckBox()
  box.addEventListener('change', async () => {
    box.disabled = true
    const info = await ipc.invoke(message, box.checked).catch(swallow)
    box.disabled = false
    // A disabled box has lost the focus.
    if (document.activeElement === document.body) box.focus()
    if (info) renderConnections(info)
  })
  return box
}

const lanCheck = checkBox('agent:setBridgeLan')
const phoneCheck = checkBox('agent:setPhoneClaude')

function lanContent({ lanUrls, vscodeLan, addCommandLan, genericLan }: ConnectionInfo): HTMLElement[] {
  if (lanUrls.length === 0) return [hint('No network connection found.')]
  return [
    hint(`On the other computer, use: ${lanUrls.map(({ url }) => url).join(OR)}`),
    buttons(
      copyButton('VS Code settings (other PC)', () => vscodeLan),
      copyButton('Claude Code command (other PC)', () => addCommandLan),
      copyButton('Cursor, Cline... (other PC)', () => genericLan),
    ),
  ]
}

function phoneContent({
  claudeFoundHere,
  phoneCode,
  phoneLanAddresses,
  bridgePort,
}: ConnectionInfo): HTMLElement[] {
  const missing = claudeFoundHere
    ? []
    : [
        warning(
          'Claude Code is not installed on this PC yet. Use "Set up Claude Code step by step" above first.',
        ),
      ]
  if (!phoneCode)
    return [
      ...missing,
      hint('No Wi-Fi or network connection found, so the phone cannot reach this PC right now.'),
    ]
  return [
    ...missing,
    hint(`Phone address: ${phoneLanAddresses.join(OR)} (port ${bridgePort})`),
    buttons(
      copyButton('Copy pairing code', () => phoneCode),
      secondaryButton('New phone token (unpairs phones)', newPhoneToken),
    ),
  ]
}

export function renderConnections(info: ConnectionInfo): void {
  intro.textContent = info.bridgeListening
    ? `VS Code (Copilot agent mode), Claude Code, Cursor and other MCP apps can use this browser: read pages, click, type, read console errors. Address: ${info.bridgeUrl}`
    : 'The bridge is not running (it runs in the Main profile only).'
  lanCheck.checked = info.bridgeLan
  lanWarning.hidden = lanBox.hidden = !info.bridgeLan
  lanBox.replaceChildren(...(info.bridgeLan ? lanContent(info) : []))
  phoneCheck.checked = info.phoneClaude
  phoneBox.hidden = !info.phoneClaude
  phoneBox.replaceChildren(...(info.phoneClaude ? phoneContent(info) : []))
  debuggerHint.textContent = info.debugPortOn
    ? 'Debug pages in VS Code: add this to .vscode/launch.json and start "Attach to Corvella". Works on this computer only.'
    : 'Debug pages in VS Code: first turn on Settings > "Let Playwright and Puppeteer control Corvella" and restart, then add this to .vscode/launch.json. Works on this computer only.'
  connectionsSection.hidden = false
}

/** The foot of the agent's settings: how other apps and the phone get to use this browser. */
export const connectionsSection = make(
  'div',
  'agent-section agent-connections',
  heading('Connect VS Code and other apps'),
  intro,
  buttons(
    secondaryButton('Set up Claude Code step by step...', () => commandBus.send('claude-code-setup')),
    secondaryButton('Add to VS Code', addToVSCode),
    secondaryButton('Add to Claude Code', addToClaudeCode),
    freshCopyButton('Copy VS Code settings', 'vscodeLocal'),
    freshCopyButton('Copy for Cursor, Cline...', 'genericLocal'),
  ),
  status,
  make('label', 'agent-check check', lanCheck, 'Let other computers on my network connect'),
  lanWarning,
  lanBox,
  secondaryButton('New token (disconnects old setups)', newToken),
  heading('Use Claude Code from your phone'),
  make('label', 'agent-check check', phoneCheck, 'Let my phone use Claude Code on this PC'),
  hint(
    `Corvella Mobile can send tasks to Claude Code here, with your Claude sign-in, and Claude works in the phone's own tab. The phone finds this PC through Corvella Sync (same account), or paste the pairing code on the phone. Works on the same Wi-Fi, while this PC and Corvella are on. ${FIREWALL}`,
  ),
  phoneBox,
  debuggerHint,
  freshCopyButton('Copy VS Code debugger config', 'vscodeDebug'),
  secondaryButton('Set up Page Reply Bot (Facebook Messenger)', () => commandBus.send('showPageBot')),
)
connectionsSection.hidden = true
