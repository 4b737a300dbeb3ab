import { askProgram } from '../../shared/program.ts'
import { actionButton, note } from '../controls.ts'
import type { Section } from '../section.ts'

function buttons(): HTMLElement {
  const row = document.createElement('div')
  row.className = 'buttons'
  row.append(
    actionButton(
      'Site settings',
      () => askProgram({ message: 'showSiteSettings' }),
      'site-settings-open-button',
    ),
    actionButton(
      'Clear browsing data',
      () => askProgram({ message: 'showClearBrowsingData' }),
      'clear-browsing-data-button',
    ),
  )
  return row
}

export const siteData = (): Section => ({
  id: 'corv-site-data-section',
  heading: 'Privacy and site data',
  icon: 'carbon:cookie',
  rows: [
    note(
      'Choose what each site may use (camera, microphone, notifications, location, pop-ups and more), see the ' +
        'cookies and data sites keep, and clear your browsing data. Ctrl+Shift+Delete opens Clear browsing data.',
    ),
    buttons(),
  ],
})
