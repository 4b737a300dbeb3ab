import { type Action, defaultKeyMap, type KeyMap, userKeyMap } from '../../../ext/keyMap/keyMap.ts'
import { l } from '../../../localization/index.ts'
import { changeField, follow } from '../change.ts'
import { note, row } from '../controls.ts'
import { formatCamelCase, formatKeyValue, type KeyboardPlatform, parseKeyInput } from '../keyText.ts'
import { showRestartRequiredBanner } from '../restartBanner.ts'
import type { Section } from '../section.ts'

const platforms: Record<string, KeyboardPlatform> = { MacIntel: 'mac', Win32: 'windows' }
const platform = platforms[navigator.platform] ?? 'linux'

export function keyboardShortcuts(): Section {
  const list = document.createElement('div')
  list.className = 'key-map'
  const fields = (Object.keys(defaultKeyMap) as Action[]).map(createKeyMapField)
  list.append(...fields.map(field => row(labelOf(field.name), field)))
  follow('keyMap', stored => showKeyMap(fields, userKeyMap(stored)))

  return {
    id: 'keyboard-shortcuts',
    heading: l('settingsKeyboardShortcutsHeading'),
    icon: 'carbon:keyboard',
    rows: [note(l('settingsKeyboardShortcutsHelp')), list],
  }
}

/** Stored key maps hold one action under a name that the browser no longer has. */
const labelOf = (action: string) => formatCamelCase(action).replace('Zuli', 'Corvella')

/** Some actions have more combinations than a line can hold. */
function createKeyMapField(action: Action): HTMLTextAreaElement {
  const field = document.createElement('textarea')
  field.className = 'field'
  field.rows = 1
  field.spellcheck = false
  // An emptied field goes back to the default, which shows through.
  field.placeholder = formatKeyValue(defaultKeyMap[action], platform)
  field.id = action
  field.name = action
  field.addEventListener('input', onKeyMapChange)
  return field
}

function showKeyMap(fields: HTMLTextAreaElement[], keyMap: KeyMap): void {
  for (const field of fields) field.value = formatKeyValue(keyMap[field.name as Action], platform)
}

function onKeyMapChange(event: Event): void {
  const { name, value } = event.target as HTMLTextAreaElement
  changeField('keyMap', name, parseKeyInput(value, platform))
  showRestartRequiredBanner()
}
