import { l } from '../../../localization/index.ts'
import { settings } from '../../shared/settings.ts'
import { asRecord, changeField, follow } from '../change.ts'
import { picker, row, textField } from '../controls.ts'
import type { Section } from '../section.ts'

/** The stored type is the place of the choice. */
const MANUAL = 1
const AUTOMATIC = 2

export function proxy(): Section {
  const type = picker([l('settingsNoProxy'), l('settingsManualProxy'), l('settingsAutomaticProxy')])
  follow('proxy', stored => {
    type.selectedIndex = Number(asRecord(stored).type ?? 0)
  })
  type.addEventListener('change', () => changeField('proxy', 'type', type.selectedIndex))

  return {
    id: 'proxy',
    heading: l('settingsProxyHeading'),
    icon: 'carbon:network-4',
    rows: [
      row(l('settingsProxyHeading'), type),
      proxyField(MANUAL, 'proxyRules', l('settingsProxyRules'), 'proxy.example.com:8080'),
      proxyField(MANUAL, 'proxyBypassRules', l('settingsProxyBypassRules'), 'localhost, 127.0.0.1/8, ::1'),
      proxyField(AUTOMATIC, 'pacScript', l('settingsProxyConfigurationURL'), 'https://example.com/proxy.pac'),
    ],
  }
}

/** Saved when it is left, not while it is typed: a change reaches the open tabs at once. */
function proxyField(type: number, name: string, label: string, placeholder: string): HTMLElement {
  const field = textField(placeholder)
  const line = row(label, field)
  follow('proxy', stored => {
    const text = asRecord(stored)[name]
    field.value = typeof text === 'string' ? text : ''
  })
  settings.listen('proxy', stored => {
    line.hidden = asRecord(stored).type !== type
  })
  field.addEventListener('change', () => changeField('proxy', name, field.value))
  return line
}
