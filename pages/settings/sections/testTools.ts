import { checkBoxRow, note } from '../controls.ts'
import type { Section } from '../section.ts'

const PORT = 9222

export const testTools = (): Section => ({
  id: 'playwright',
  heading: 'Playwright and test tools',
  icon: 'carbon:test-tool',
  rows: [
    checkBoxRow({
      id: 'checkbox-playwright',
      setting: 'playwrightPort',
      label: `Let Playwright and Puppeteer control Corvella (port ${PORT}, this computer only)`,
      isOn: Boolean,
      whenOn: PORT,
      needsRestart: true,
    }),
    note(
      `Connect your tool to http://127.0.0.1:${PORT + 1}, which shows only your web tabs and asks you first. While it is ` +
        `on, any program on this computer can use your open tabs and logins through the DevTools port ${PORT}: turn it ` +
        'off when you are done. For tests, a throwaway profile is safer.',
    ),
  ],
})
