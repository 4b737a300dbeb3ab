import { l } from '../../localization/index.ts'
import type { PromptAnswer, PromptField, PromptOptions } from '../../messages/windows/windows.ts'
import { button, buttonRow, openDialog } from './dialog.ts'
import { ignoreTyping } from './ignoreTyping.ts'
import { textField } from './textField.ts'

/** Asks for typed answers; the empty text stands for every way of closing other than OK. */
export function showPrompt(options: PromptOptions): Promise<PromptAnswer> {
  return openDialog<PromptAnswer>({
    id: options.id,
    title: options.title,
    description: options.text,
    width: options.width ?? 360,
    dismissed: '',
    draw(panel, answer) {
      if (options.isUnexpected) ignoreTyping(panel)
      const fields = (options.values ?? []).map(drawField)
      const confirm = () => answer(Object.fromEntries(fields.map(field => [field.id, field.value])))
      for (const [index, field] of fields.entries()) {
        field.addEventListener('keydown', event => {
          if (event.key !== 'Enter' || event.isComposing) return
          event.preventDefault()
          const next = fields[index + 1]
          if (next) next.focus()
          else confirm()
        })
      }
      const ok = button(options.ok || l('closeDialog'), confirm)
      ok.classList.add('primary')
      const cancel = button(options.cancel || l('dialogSkipButton'), () => answer(''))
      const first = fields[0] ?? ok
      first.autofocus = true
      panel.append(...fields, buttonRow(cancel, ok))
    },
  })
}

const drawField = ({ id, type = 'text', placeholder = '', value = '' }: PromptField): HTMLInputElement =>
  textField({ id, type, placeholder, ariaLabel: placeholder, value })
