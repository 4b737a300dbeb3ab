import {
  LONGEST_IDLE_MINUTES,
  readIdleMinutes,
  SHORTEST_IDLE_MINUTES,
} from '../../../ext/settings/sleepingTabs.ts'
import { settings } from '../../shared/settings.ts'
import { change, follow } from '../change.ts'
import { checkBoxRow, note, row, textField } from '../controls.ts'
import type { Section } from '../section.ts'

export function sleepingTabs(): Section {
  const isOn = (stored: unknown) => stored !== false
  const minutes = textField()
  minutes.type = 'number'
  minutes.min = String(SHORTEST_IDLE_MINUTES)
  minutes.max = String(LONGEST_IDLE_MINUTES)
  minutes.step = '5'

  follow('sleepTabsMinutes', stored => {
    minutes.value = String(readIdleMinutes(stored))
  })
  settings.listen('sleepTabsEnabled', stored => {
    minutes.disabled = !isOn(stored)
  })
  minutes.addEventListener('change', () => {
    const chosen = readIdleMinutes(Number.parseInt(minutes.value, 10))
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
