import { type AgentEvent, MAX_IMAGE_LENGTH, PNG_PREFIX } from '../../messages/agent.ts'
import { answerUiRequest, loadForAgent } from '../agent/tabRequests.ts'
import { ipc } from '../util/ipc.ts'
import { keybindings } from '../windows/keybindings.ts'

let loading: Promise<typeof import('./panel.ts')> | undefined

/** The panel is built at its first use. What is asked of it meanwhile is done in order. */
async function panel() {
  loading ??= import('./panel.ts')
  return (await loading).panel
}

async function onEvent(event: AgentEvent): Promise<void> {
  if (event.kind === 'load-url') loadForAgent(event.url, event.tabId)
  else (await panel()).handleEvent(event)
}

const toggle = async () => (await panel()).toggle()

/** The column beside the page in which the user gives the agent its tasks and watches it work. */
export const agentPanel = {
  /** Opens the panel; a text becomes the agent's task. */
  ask: async (text: string): Promise<void> => (await panel()).ask(text),

  /** Puts a PNG data address beside the next message; false when it is refused. */
  async attachImage(dataUrl: string, label?: string): Promise<boolean> {
    const isTaken = dataUrl.startsWith(PNG_PREFIX) && dataUrl.length <= MAX_IMAGE_LENGTH
    return isTaken && (await panel()).attachImage(dataUrl, label)
  },

  initialize(): void {
    const button = document.getElementById('agent-button') as HTMLButtonElement
    button.title = `Corvella Agent${keybindings.hint('toggleAgent')}`
    button.addEventListener('click', toggle)
    keybindings.defineShortcut('toggleAgent', toggle)
    ipc.on('agent:event', onEvent)
    ipc.handle('agent:ui-request', answerUiRequest)
  },
}
