import { hearFrame, tellFrame } from './line.ts'

/**
 * The layer cancels these keys before the page sees them, or the engine would reload the whole window. So only the page's
 * own call tells that it has taken one for itself, as a terminal does to search its history. At any other key nothing of
 * ours runs, where a debugger would stop.
 */
export function noticeTakenReloads(): void {
  function follow(event: KeyboardEvent): void {
    const isReload = event.key === 'F5' || ((event.ctrlKey || event.metaKey) && /^r$/i.test(event.key))
    if (isReload) event.preventDefault = () => tellFrame('taken')
  }
  hearFrame('reloadKey', () => document.addEventListener('keydown', follow, { capture: true, once: true }))
}
