import type { Json } from '../../messages/define.ts'
import { change, follow } from './change.ts'
import { showRestartRequiredBanner } from './restartBanner.ts'

type Value = Json | undefined

interface SettingRow {
  setting: string
  label: string
  /** The change takes effect at the next start. */
  needsRestart?: boolean
}

interface ChoiceRow extends SettingRow {
  choices: readonly Choice[]
  /** The choice that a stored value stands for. */
  read?(stored: Value): Value
}

export interface Choice {
  value: Json
  label: string
  /** Radios with pictures stand as tiles. */
  picture?: HTMLElement
}

/** One line of a section: what is set, and the control that sets it. */
export function row(label: string, control: HTMLElement): HTMLElement {
  const element = document.createElement('label')
  element.className = 'row'
  const caption = document.createElement('span')
  caption.textContent = label
  element.append(caption, control)
  return element
}

export function note(text: string): HTMLElement {
  const element = document.createElement('p')
  element.className = 'note'
  element.textContent = text
  return element
}

export function actionButton(caption: string, onClick: () => void, id = ''): HTMLButtonElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.className = 'button'
  button.textContent = caption
  if (id) button.id = id
  button.addEventListener('click', onClick)
  return button
}

export function checkBox(): HTMLInputElement {
  const box = document.createElement('input')
  box.type = 'checkbox'
  box.className = 'switch'
  return box
}

export function textField(placeholder = ''): HTMLInputElement {
  const field = document.createElement('input')
  field.className = 'field'
  field.placeholder = placeholder
  field.autocomplete = 'off'
  field.spellcheck = false
  return field
}

export function picker(labels: readonly string[]): HTMLSelectElement {
  const select = document.createElement('select')
  select.className = 'field'
  select.append(...labels.map(label => new Option(label)))
  return select
}

/** `isOn` tells which stored values count as ticked; only true does without it. A tick stores `whenOn`. */
export function checkBoxRow(
  options: SettingRow & { id?: string; isOn?(stored: Value): boolean; whenOn?: Json },
): HTMLElement {
  const { setting, label, id, isOn = stored => stored === true, whenOn = true } = options
  const box = checkBox()
  if (id) box.id = id
  follow(setting, stored => {
    box.checked = isOn(stored)
  })
  box.addEventListener('change', () => save(options, box.checked && whenOn))
  return row(label, box)
}

export function pickerRow(options: ChoiceRow): HTMLElement {
  const { setting, label, choices, read = stored => stored } = options
  const select = picker(choices.map(choice => choice.label))
  follow(setting, stored => {
    select.selectedIndex = choices.findIndex(choice => choice.value === read(stored))
  })
  select.addEventListener('change', () => save(options, choices[select.selectedIndex]!.value))
  return row(label, select)
}

/** A few choices side by side. */
export function radioRow(options: ChoiceRow): HTMLElement {
  const { setting, label, choices, read = stored => stored } = options
  const group = document.createElement('fieldset')
  group.className = 'row'
  const legend = document.createElement('legend')
  legend.textContent = label
  const segments = document.createElement('div')
  segments.className = choices.some(({ picture }) => picture) ? 'tiles' : 'segments'
  group.append(legend, segments)

  for (const choice of choices) {
    const radio = document.createElement('input')
    radio.type = 'radio'
    radio.name = setting
    follow(setting, stored => {
      radio.checked = choice.value === read(stored)
    })
    radio.addEventListener('change', () => save(options, choice.value))
    const segment = document.createElement('label')
    segment.append(radio, choice.picture ?? '', choice.label)
    segments.append(segment)
  }
  return group
}

function save({ setting, needsRestart }: SettingRow, value: Json): void {
  change(setting, value)
  if (needsRestart) showRestartRequiredBanner()
}
