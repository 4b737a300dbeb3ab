import { isMusicOn, musicVolume, TRACK } from '../../../ext/appearance/launchMusic.ts'
import { insertMarkup } from '../../../localization/bind.ts'
import { l } from '../../../localization/index.ts'
import { askProgram } from '../../shared/program.ts'
import { settings } from '../../shared/settings.ts'
import { change, follow } from '../change.ts'
import { checkBox, checkBoxRow, note, pickerRow, row, textField } from '../controls.ts'
import { showRestartRequiredBanner } from '../restartBanner.ts'
import type { Section } from '../section.ts'

export const additionalFeatures = (): Section => ({
  id: 'additional-features',
  heading: l('settingsAdditionalFeaturesHeading'),
  icon: 'carbon:settings-adjust',
  rows: [
    pickerRow({
      setting: 'startupTabOption',
      label: l('settingsStartupOptions'),
      choices: [
        { value: 1, label: l('settingsStartupCreateTask') },
        { value: 2, label: l('settingsStartupNewTaskandBackground') },
        { value: 3, label: l('settingsStartupNewTaskOnly') },
      ],
      read: stored => stored ?? 2,
    }),
    pickerRow({
      setting: 'newWindowOption',
      label: l('settingsNewWindowOptions'),
      choices: [
        { value: 1, label: l('settingsNewWindowCreateTask') },
        { value: 2, label: l('settingsNewWindowPickTask') },
      ],
      read: stored => stored ?? 1,
    }),
    ...userscripts(),
    ...launchMusic(),
    checkBoxRow({
      id: 'checkbox-update-notifications',
      setting: 'updateNotificationsEnabled',
      label: l('settingsUpdateNotificationsToggle'),
      isOn: stored => stored !== false,
    }),
    note(
      'Where an address for updates is set, Corvella asks there once a day for a newer version. Nothing about you or your browsing is sent.',
    ),
    checkBoxRow({
      setting: 'useSeparateTitlebar',
      label: l('settingsSeparateTitlebarToggle'),
      needsRestart: true,
    }),
    checkBoxRow({ setting: 'openTabsInForeground', label: l('settingsOpenTabsInForegroundToggle') }),
    ...userAgent(),
    checkBoxRow({
      setting: 'enableAutoplay',
      label: l('settingsAutoplayToggle'),
      isOn: Boolean,
      needsRestart: true,
    }),
  ],
})

function userscripts(): HTMLElement[] {
  const explanation = note('')
  insertMarkup(explanation, 'settingsUserscriptsExplanation')

  const link = document.createElement('a')
  Object.assign(link, {
    id: 'userscripts-show-directory',
    href: '#',
    text: l('settingsUserscriptShowDirectory'),
  })
  link.addEventListener('click', event => {
    event.preventDefault()
    askProgram({ message: 'showUserscriptDirectory' })
  })
  explanation.append(' ', link)
  settings.listen('userscriptsEnabled', stored => {
    link.hidden = stored !== true
  })
  return [
    checkBoxRow({
      id: 'checkbox-userscripts',
      setting: 'userscriptsEnabled',
      label: l('settingsUserscriptsToggle'),
    }),
    explanation,
  ]
}

function launchMusic(): HTMLElement[] {
  const slider = document.createElement('input')
  Object.assign(slider, { type: 'range', min: '0', max: '100', step: '5', ariaLabel: 'Volume' })
  const percentage = document.createElement('span')
  const showPercentage = (value: number) => {
    percentage.textContent = `${value}%`
  }
  follow('launchMusicVolume', stored => {
    const value = Math.round(musicVolume(stored) * 100)
    slider.valueAsNumber = value
    showPercentage(value)
  })
  slider.addEventListener('input', () => showPercentage(slider.valueAsNumber))
  slider.addEventListener('change', () => change('launchMusicVolume', slider.valueAsNumber / 100))

  const control = document.createElement('span')
  control.className = 'slider'
  control.append(slider, percentage)
  const volume = row('Volume', control)
  settings.listen('launchMusicEnabled', stored => {
    volume.hidden = !isMusicOn(stored)
  })
  return [
    checkBoxRow({ setting: 'launchMusicEnabled', label: 'Play music when Corvella starts', isOn: isMusicOn }),
    note(`"${TRACK.name}" plays once when the browser opens.`),
    volume,
  ]
}

const longestUserAgent = 200

/** A box that shows the field; the browser's own user agent counts while the field is empty. */
function userAgent(): HTMLElement[] {
  const box = checkBox()
  const field = textField(navigator.userAgent)
  field.ariaLabel = l('settingsUserAgentToggle')
  field.maxLength = longestUserAgent

  follow('customUserAgent', stored => {
    field.value = typeof stored === 'string' ? stored : ''
    box.checked = field.value !== ''
    field.hidden = !box.checked
  })

  const save = () => {
    change('customUserAgent', field.value || null)
    showRestartRequiredBanner()
  }
  field.addEventListener('input', save)
  box.addEventListener('change', () => {
    field.hidden = !box.checked
    if (box.checked) {
      field.focus()
      return
    }
    field.value = ''
    save()
  })
  return [row(l('settingsUserAgentToggle'), box), field]
}
