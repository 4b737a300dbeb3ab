import { log } from '../agent/log.ts'
import { dangerButton, secondaryButton } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { recording } from './recording.ts'
import { beginReview, skillsView } from './skillsView.ts'

const count = make('strong')
const label = make('span', 'skill-banner-label')

async function stopRecording(): Promise<void> {
  stopButton.disabled = true
  label.textContent = 'Waiting for the page…'
  const steps = await ipc.invoke('skills:stopRecording').finally(() => {
    recording.set(undefined)
    stopButton.disabled = false
  })
  await (steps ? beginReview(steps) : skillsView.redraw())
}

async function cancelRecording(): Promise<void> {
  await ipc.invoke('skills:cancelRecording')
  recording.set(undefined)
  log.add('note', 'Recording discarded.')
  await skillsView.redraw()
}

const stopButton = dangerButton('Stop', stopRecording)

/** The red bar under the panel's header while the window records. */
export const recordingBanner = make(
  'div',
  'skill-banner small-buttons',
  make('span', 'skill-banner-dot'),
  make('div', 'skill-banner-text', count, label),
  stopButton,
  secondaryButton('Cancel', cancelRecording),
)
recordingBanner.role = 'status'

recording.showWith(progress => {
  recordingBanner.hidden = !progress
  count.textContent = progress ? plural(progress.count, 'step') : ''
  label.textContent = progress?.label ?? ''
})
