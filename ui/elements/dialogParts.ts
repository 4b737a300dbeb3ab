import type { Refusal } from '../../messages/define.ts'
import { refusal } from '../util/ipc.ts'
import { button } from './dialog.ts'
import { type IconName, icon } from './icon.ts'
import { iconButton as plainIconButton } from './iconButton.ts'
import { make, plainButton } from './make.ts'
import { toast } from './toast.ts'

/** Gives the answer to a request, and tells the user of a refusal. */
export async function reported<Answer extends { ok: boolean; error?: string }>(
  request: Promise<Answer>,
  fallback: string,
): Promise<Answer | Refusal> {
  const answer = await request.catch(refusal)
  if (answer.error !== undefined) toast(answer.error || fallback, true)
  return answer
}

interface ButtonLook {
  icon?: IconName
  className?: string
}

/** With the key the focus finds it again after a redraw. */
export function textButton(key: string, text: string, onClick: () => void, look: ButtonLook = {}) {
  const element = button(text, onClick, look.icon)
  element.dataset.key = key
  if (look.className) element.className = look.className
  return element
}

export function iconButton(key: string, name: IconName, label: string, onClick: () => void, title = label) {
  const element = plainIconButton(name, label, onClick)
  element.dataset.key = key
  element.title = title
  return element
}

export const LINK = 'corv-sd-link'
export const PRIMARY = 'button primary'

export const link = (text: string, onClick: () => void, className = ''): HTMLButtonElement =>
  plainButton(`${LINK} ${className}`, onClick, text)

export const muted = (text: string): HTMLElement => make('p', 'corv-sd-muted', text)

export const errorLine = (text: string): HTMLElement =>
  make('p', 'corv-sd-msg is-error', icon('carbon:warning-alt'), text)

export const focusKey = (container: HTMLElement, key: string): void =>
  container.querySelector<HTMLElement>(`[data-key="${CSS.escape(key)}"]`)?.focus()

/** Stands in a list in place of its rows. */
export const listNote = (content: string | Node): HTMLElement => make('li', 'corv-sd-empty', content)
