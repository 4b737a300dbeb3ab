import { l } from '../../../localization/index.ts'
import { change, follow } from '../change.ts'
import { checkBox, checkBoxRow, pickerRow, row, textField } from '../controls.ts'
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
