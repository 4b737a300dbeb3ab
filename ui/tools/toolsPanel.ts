import { tabStops } from '../elements/focusTrap.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { type Command, commandBus } from '../util/commandBus.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { keybindings, type NamedAction } from '../windows/keybindings.ts'
import { captureButtons } from './captureModes.ts'
import { corvTools } from './consoleHandle.ts'
import { inboxSection } from './inboxSection.ts'
import { row } from './parts.ts'
import { qrSection } from './qrSection.ts'
import { serversSection } from './serversSection.ts'

export type SectionId = 'screenshot' | 'inbox' | 'servers' | 'qr' | 'more'

const OTHER_TOOLS: [caption: string, icon: IconName, command: Command, action?: NamedAction][][] = [
  [
    ['Developer panel', 'carbon:code', 'dev-panel', 'toggleDevPanel'],
    ['Audit this page', 'carbon:accessibility', 'dev-audit'],
    ['Responsive preview', 'carbon:mobile', 'responsive', 'toggleResponsive'],
  ],
  [
    ['Split view', 'carbon:fit-to-screen', 'split-toggle', 'toggleSplitView'],
    ['Put other tabs to sleep', 'carbon:asleep', 'sleep-other-tabs'],
    ['Task manager', 'carbon:activity', 'task-manager', 'openTaskManager'],
  ],
]

const toolbarButton = document.getElementById('tools-button')!

function markButton(isOpen: boolean): void {
  toolbarButton.ariaExpanded = String(isOpen)
  toolbarButton.classList.toggle('active', isOpen)
}

const overlay = makeOverlay({
  id: 'tools-panel',
  title: 'Tools',
  icon: 'carbon:tool-kit',
  sub: 'Screenshots, Claude Code inbox, local servers and QR sharing',
  width: 640,
  onClose: () => markButton(false),
})

function handOver(command: Command, args = {}): void {
  overlay.close()
  commandBus.send(command, args)
}

function otherTools(): HTMLElement[] {
  return OTHER_TOOLS.map(tools =>
    row(
      ...tools.map(([caption, name, command, action]) => {
        const button = smallButton(caption, () => handOver(command), { icon: name })
        if (action && keybindings.label(action)) button.title = caption + keybindings.hint(action)
        return button
      }),
    ),
  )
}

function section(id: SectionId, name: IconName, title: string, content: Node[], shortcut = ''): HTMLElement {
  const heading = make('h3', 'tools-heading', icon(name), title)
  heading.id = `tools-h-${id}`
  if (shortcut) heading.append(make('kbd', 'chip', shortcut))
  const element = make('section', 'tools-section', heading, ...content)
  element.dataset.section = id
  element.setAttribute('aria-labelledby', heading.id)
  return element
}

const inbox = inboxSection()
const servers = serversSection(overlay.close)
const qr = qrSection()
const modes = captureButtons(mode => handOver('screenshot', { mode }))

/** The overlay is emptied when it closes. The sections are kept, with their lists and status lines. */
const sections: Record<SectionId, HTMLElement> = {
  screenshot: section(
    'screenshot',
    'carbon:camera',
    'Screenshot',
    [modes],
    keybindings.label('takeScreenshot'),
  ),
  inbox: section('inbox', 'carbon:send', 'Send to Claude Code', inbox.content),
  servers: section('servers', 'carbon:application-web', 'Local dev servers', servers.content),
  qr: section('qr', 'carbon:qr-code', 'Share by QR code', qr.content),
  more: section('more', 'carbon:code', 'Developer and tabs', otherTools()),
}

export const toolsPanel = {
  isOpen: overlay.isOpen,
  close: overlay.close,

  /** Opens the dialog, or brings an open one to a section. */
  open(id: SectionId = 'screenshot'): void {
    if (!overlay.isOpen()) {
      overlay.show()
      overlay.body.append(...Object.values(sections))
      markButton(true)
      servers.showExtraPorts()
    }
    inbox.refreshCount()
    qr.prepareQr()
    if (id === 'servers') servers.expand()
    if (id === 'inbox') inbox.expand()
    const wanted = sections[id]
    wanted.scrollIntoView()
    const first = wanted.querySelector('summary') ?? tabStops(wanted)[0]
    if (first) first.focus({ preventScroll: true })
    else overlay.focusFirst()
  },

  toggle(id?: SectionId): void {
    if (overlay.isOpen() && !id) overlay.close()
    else toolsPanel.open(id)
  },
}

corvTools.panel = toolsPanel
