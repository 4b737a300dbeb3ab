import type { Capture, Failure } from '../../messages/tools.ts'
import { toast } from '../elements/toast.ts'
import { tabs } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { webviews } from '../webviews/webviews.ts'
import { closeAll, makeOverlay } from '../windows/houseOverlay.ts'
import { type CaptureMode, captureButtons, isCaptureMode } from './captureModes.ts'
import { corvTools } from './consoleHandle.ts'
import { openPreview } from './screenshotPreview.ts'
import { selectArea } from './selectArea.ts'

const LOOK_EVERY = 50
const WAIT_LIMIT = 2000

let busy = false

const chooser = makeOverlay({
  id: 'shot-chooser',
  title: 'Take a screenshot',
  icon: 'carbon:camera',
  width: 520,
  closeLabel: 'Close',
})

function openChooser(): void {
  if (chooser.isOpen()) return
  chooser.show()
  chooser.body.append(captureButtons(take))
  chooser.focusFirst()
}

/** Our own dialogs are in no picture, but a page that is hidden behind its placeholder gives none. */
async function waitForView(): Promise<void> {
  closeAll()
  for (let waited = 0; waited < WAIT_LIMIT && webviews.placeholderRequests.length > 0; waited += LOOK_EVERY) {
    await new Promise(resolve => setTimeout(resolve, LOOK_EVERY))
  }
}

async function chooseFrom(taking: Promise<Capture | Failure>): Promise<Capture | Failure | undefined> {
  const bounds = webviews.getViewBounds()
  const rect = await selectArea(taking, bounds)
  const taken = await taking
  if ('error' in taken || rect === 'whole') return taken
  const { id } = taken
  const cropped =
    rect && (await ipc.invoke('tools:crop', { id, rect, viewWidth: bounds.width }).catch(refusal))
  ipc.send('tools:drop-image', { id })
  return cropped
}

async function take(mode: CaptureMode): Promise<void> {
  if (busy) return
  const tabId = tabs.getSelected()
  if (!tabId || !tabs.get(tabId)?.url || !webviews.hasViewForTab(tabId))
    return toast('This tab has no page to capture.', true)
  busy = true
  try {
    await waitForView()
    if (mode === 'full') toast('Capturing the full page...')
    const room = {
      width: Math.ceil(innerWidth * devicePixelRatio),
      height: Math.ceil(innerHeight * devicePixelRatio),
    }
    const taking = ipc
      .invoke('tools:capture', { tabId, mode: mode === 'full' ? mode : 'visible', room })
      .catch(refusal)
    const chosen = await (mode === 'region' ? chooseFrom(taking) : taking)
    if (!chosen) return
    if ('error' in chosen) toast(chosen.error || 'The screenshot failed.', true)
    else openPreview(chosen, tabId)
  } finally {
    busy = false
  }
}

export const screenshotTool = {
  /** Asks which kind of screenshot, unless `mode` names one. */
  start: (mode?: unknown) => (isCaptureMode(mode) ? take(mode) : openChooser()),
}

corvTools.screenshot = screenshotTool
