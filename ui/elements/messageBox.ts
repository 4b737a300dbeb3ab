import { l } from '../../localization/index.ts'
import type { MessageBoxOptions } from '../../messages/windows/windows.ts'
import { button, buttonRow, openDialog } from './dialog.ts'
import { type IconName, icon } from './icon.ts'
import { ignoreTyping } from './ignoreTyping.ts'
import { make } from './make.ts'

const icons: Record<NonNullable<MessageBoxOptions['type']>, IconName> = {
  info: 'carbon:information',
  question: 'carbon:help',
  warning: 'carbon:warning-alt',
  error: 'carbon:warning-filled',
}

/** Tells or asks something; the answer is the number of the chosen button. `over` takes it away, as if by Escape. */
export function showMessageBox(options: MessageBoxOptions, over?: AbortSignal): Promise<number> {
  const { type, title, message, detail, defaultId = 0 } = options
  const captions = options.buttons.length > 0 ? options.buttons : [l('closeDialog')]
  const dismissed = options.cancelId ?? captions.length - 1
  return openDialog({
    title: message,
    description: detail,
    width: 420,
    className: type ? `message-box ${type}` : 'message-box',
    dismissed,
    draw(panel, answer) {
      if (options.isUnexpected || options.isOfKey) ignoreTyping(panel, !options.isUnexpected)
      if (options.limit) setTimeout(answer, options.limit, dismissed)
      over?.addEventListener('abort', () => answer(dismissed))
      if (title) panel.prepend(make('p', 'dialog-source', title))
      if (type) panel.prepend(icon(icons[type]))
      const buttons = captions.map((caption, id) => button(caption, () => answer(id)))
      const preferred = buttons[defaultId]
      preferred?.classList.add('primary')
      // Who writes on after a pause begins with a space, and must not answer a question that came up meanwhile.
      const holder = options.isUnexpected && buttons.length > 1 ? panel : preferred
      if (holder) holder.autofocus = true
      panel.append(buttonRow(...buttons.toReversed()))
    },
  })
}
