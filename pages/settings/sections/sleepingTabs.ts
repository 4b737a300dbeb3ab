import { settings } from '../../shared/settings.ts'
import { change, follow } from '../change.ts'
import { checkBoxRow, note, row, textField } from '../controls.ts'
import type { Section } from '../section.ts'

const usualMinutes = 30
const allowed = (minutes: number) => Math.min(Math.max(minutes, 5), 720)

export function sleepingTabs(): Section {
  const isOn = (stored: unknown) => stored !== false
  const minutes = textField()
  minutes.type = 'number'
  minutes.min = '5'
  minutes.max = '720'
  minutes.step = '5'

  follow('sleepTabsMinutes', stored => {
    const isKnown = typeof stored === 'number' && Number.isFinite(stored)
    minutes.value = String(isKnown ? allowed(Math.round(stored)) : usualMinutes)
  })
  settings.listen('sleepTabsEnabled', stored => {
    minutes.disabled = !isOn(stored)
  })
  minutes.addEventListener('change', () => {
    const typed = Number.parseInt(minutes.value, 10)
    const chosen = Number.isNaN(typed) ? usualMinutes : allowed(typed)
    minutes.value = String(chosen)
    change('sleepTabsMinutes', chosen)
  })

  return {
    id: 'sleeping-tabs',
    heading: 'Sleeping tabs',
    icon: 'carbon:asleep',
    rows: [
      checkBoxRow({
        setting: 'sleepTabsEnabled',
        label: 'Put tabs I have not used for a while to sleep to save memory',
        isOn,
      }),
      row('Sleep after (minutes)', minutes),
      note(
        'A sleeping tab keeps its place and its scroll position and loads again when you click it. Tabs on screen, ' +
          'split view panes, tabs playing sound, private tabs and pages with unsent text never sleep.',
      ),
    ],
  }
}
