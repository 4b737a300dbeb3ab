import { getCurrentLanguage, l, languages } from '../../../localization/index.ts'
import { checkBoxRow, note, pickerRow, radioRow } from '../controls.ts'
import type { Section } from '../section.ts'

export const appearance = (): Section => ({
  id: 'appearance',
  heading: l('settingsAppearanceHeading'),
  icon: 'carbon:color-palette',
  rows: [
    radioRow({
      setting: 'darkMode',
      label: l('settingsEnableDarkMode'),
      choices: [
        { value: -1, label: l('settingsDarkModeNever') },
        { value: 0, label: l('settingsDarkModeNight') },
        { value: 1, label: l('settingsDarkModeAlways') },
        { value: 2, label: l('settingsDarkModeSystem') },
      ],
      read: stored => (stored === true ? 1 : stored === false ? 2 : (stored ?? 2)),
    }),
    checkBoxRow({ setting: 'siteTheme', label: l('settingsSiteThemeToggle') }),
    checkBoxRow({ setting: 'showDividerBetweenTabs', label: l('settingsShowDividerToggle') }),
    checkBoxRow({ setting: 'bookmarksBar', label: 'Show the bookmarks bar' }),
    note('It holds the bookmarks tagged "bar", or without any the most recently visited bookmarks.'),
    pickerRow({
      setting: 'userSelectedLanguage',
      label: l('settingsLanguageSelection'),
      choices: languages.map(({ identifier, name }) => ({ value: identifier, label: name })),
      read: stored =>
        languages.some(({ identifier }) => identifier === stored) ? stored : getCurrentLanguage(),
      needsRestart: true,
    }),
  ],
})
