import { l } from '../../localization/index.ts'
import type { PageDialogAnswer, PageDialogRequest } from '../../messages/page/pageDialogs.ts'
import { button, buttonRow, openDialog } from './dialog.ts'
import { ignoreTyping } from './ignoreTyping.ts'
import { onEnter, textField } from './textField.ts'

const refused: PageDialogAnswer = { isAccepted: false }

const ownQuestions: Partial<Record<PageDialogRequest['type'], [title: string, description: string]>> = {
  leave: ['Leave this page?', 'Changes that you made may not be saved.'],
  resend: ['Send the form again?', 'Whatever it did the first time, such as an order, may happen twice.'],
}

function captionsOf(type: PageDialogRequest['type']): [accept: string, refuse?: string] {
  if (type === 'leave') return ['Leave', 'Stay']
  if (type === 'resend') return ['Send again', l('dialogSkipButton')]
  return type === 'alert' ? [l('closeDialog')] : [l('closeDialog'), l('dialogSkipButton')]
}

function silenceBox(): HTMLLabelElement {
  const label = document.createElement('label')
  label.className = 'page-dialog-silence'
  const box = document.createElement('input')
  box.type = 'checkbox'
  label.append(box, 'Prevent this page from creating additional dialogs')
  return label
}

/** Puts a page's question into an element that covers the page; the rest of the window goes on. */
export function showPageDialog(host: HTMLElement, request: PageDialogRequest): Promise<PageDialogAnswer> {
  const { type, message, defaultText, site, canSilence, isUnexpected } = request
  const [title, description] = ownQuestions[type] ?? [`${site} says`, message]
  return openDialog<PageDialogAnswer>({
    host,
    title,
    description,
    className: 'page-dialog',
    dismissed: refused,
    draw(panel, answer) {
      if (isUnexpected) ignoreTyping(panel)
      const field =
        type === 'prompt' ? textField({ ariaLabel: message || title, value: defaultText }) : undefined
      const silence = canSilence ? silenceBox() : undefined
      const end = (isAccepted: boolean) =>
        answer({ isAccepted, text: field?.value, isSilenced: silence?.querySelector('input')?.checked })
      if (field) onEnter(field, () => end(true))
      const [accept, refuse] = captionsOf(type)
      const ok = button(accept, () => end(true))
      ok.classList.add('primary')
      const no = refuse && button(refuse, () => end(false))
      // A key that was meant for the page changes nothing there.
      const first = field ?? ((isUnexpected && no) || ok)
      first.autofocus = true
      if (field) panel.append(field)
      if (silence) panel.append(silence)
      panel.append(buttonRow(...(no ? [no] : []), ok))
    },
  })
}

/** Such a dialog gets the keyboard from whoever shows it. */
export function focusPageDialog(host: HTMLElement): void {
  const first = host.querySelector<HTMLElement>('[autofocus]')
  first?.focus()
  if (first instanceof HTMLInputElement) first.select()
}
