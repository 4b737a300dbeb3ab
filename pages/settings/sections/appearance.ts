import { darkModeOf } from '../../../ext/appearance/darkMode.ts'
import { STYLES, type Style, styleOf } from '../../../ext/appearance/styles.ts'
import { getCurrentLanguage, l, languages } from '../../../localization/index.ts'
import { checkBoxRow, pickerRow, radioRow } from '../controls.ts'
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
      read: darkModeOf,
    }),
    styleRow(),
    checkBoxRow({ setting: 'siteTheme', label: l('settingsSiteThemeToggle') }),
    checkBoxRow({ setting: 'showDividerBetweenTabs', label: l('settingsShowDividerToggle') }),
    checkBoxRow({
      setting: 'bookmarksBar',
      label: 'Show the bookmarks bar (bookmarks tagged "bar", else your most recently visited bookmarks)',
    }),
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

function sample({ swatch, icon }: Style): HTMLElement {
  const picture = document.createElement('i')
  picture.className = `i ${icon}`
  const disc = document.createElement('span')
  disc.className = 'sample'
  disc.ariaHidden = 'true'
  disc.style.background = swatch
  disc.append(picture)
  return disc
}

const styleRow = (): HTMLElement =>
  radioRow({
    setting: 'corvStyle',
    label: 'Browser style',
    choices: STYLES.map(style => ({
      value: style.id,
      label: `${style.name}: ${style.description}`,
      picture: sample(style),
    })),
    read: stored => styleOf(stored).id,
  })
