import type { DownloadEntry, DownloadState } from '../../messages/downloads.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { smallButton } from '../elements/smallButton.ts'
import { factsOf } from './texts.ts'

export type RowAction = 'open' | 'show' | 'retry' | 'cancel' | 'remove'

const STATE_ICON: Record<DownloadState, IconName> = {
  completed: 'carbon:document',
  interrupted: 'carbon:warning-alt',
  cancelled: 'carbon:close-outline',
  progressing: 'carbon:download',
}

export function actionButton(
  text: string,
  action: string,
  act: () => void,
  isPrimary = false,
): HTMLButtonElement {
  const element = smallButton(text, act)
  element.dataset.action = action
  element.classList.toggle('primary', isPrimary)
  return element
}

function line(className: string, text: string): HTMLElement {
  const element = make('div', className, text)
  element.title = text
  return element
}

function progressBar(name: string): HTMLElement {
  const bar = make('div', 'corv-dl-progress', make('div'))
  bar.role = 'progressbar'
  bar.ariaLabel = `Progress of ${name}`
  bar.ariaValueMin = '0'
  bar.ariaValueMax = '100'
  return bar
}

function buttonsOf(
  { state, exists, retry, name }: DownloadEntry,
  act: (action: RowAction) => void,
): HTMLElement[] {
  function labelled(text: string, picture: IconName, action: RowAction): HTMLElement {
    const element = actionButton(text, action, () => act(action), action === 'open' || action === 'retry')
    element.ariaLabel = `${text}: ${name}`
    element.prepend(icon(picture))
    return element
  }

  if (state === 'progressing') return [labelled('Cancel', 'carbon:close', 'cancel')]
  const remove = actionButton('', 'remove', () => act('remove'))
  remove.className = 'icon-button corv-sd-icon-btn corv-dl-remove'
  remove.title = 'Remove from list (the file stays)'
  remove.ariaLabel = `Remove ${name} from the list`
  remove.append(icon('carbon:close'))
  if (retry) return [labelled('Retry', 'carbon:renew', 'retry'), remove]
  if (state !== 'completed') return [remove]
  if (!exists) return [labelled('Open folder', 'carbon:folder', 'show'), remove]
  return [
    labelled('Open', 'carbon:launch', 'open'),
    labelled('Show in folder', 'carbon:folder', 'show'),
    remove,
  ]
}

/** All that a row shows apart from its progress: while this stays the same, so can the row. */
export const shapeOf = ({ name, state, exists, retry, total }: DownloadEntry): string =>
  JSON.stringify([name, state, exists, retry, total > 0])

export function updateRow(row: HTMLElement, entry: DownloadEntry): void {
  const facts = row.querySelector('.corv-dl-facts')!
  const text = factsOf(entry)
  if (facts.textContent !== text) facts.textContent = text
  const bar = row.querySelector<HTMLElement>('.corv-dl-progress')
  if (!bar) return
  const percent = Math.min(Math.round((entry.received / entry.total) * 100), 100)
  bar.ariaValueNow = String(percent)
  bar.style.setProperty('--share', `${percent}%`)
}

/** Call `updateRow` for its figures. */
export function createRow(entry: DownloadEntry, act: (action: RowAction) => void): HTMLElement {
  const { id, name, url, state, exists, total } = entry
  const main = make('div', 'corv-dl-main', line('corv-dl-name', name))
  if (url) main.append(line('corv-dl-url', url))
  main.append(make('div', 'corv-dl-facts'))
  if (state === 'progressing' && total > 0) main.append(progressBar(name))
  const actions = make('div', 'corv-dl-actions', ...buttonsOf(entry, act))
  const row = make('li', `corv-sd-item corv-dl-item is-${state}`, icon(STATE_ICON[state]), main, actions)
  row.classList.toggle('is-missing', exists === false)
  row.dataset.id = id
  return row
}
