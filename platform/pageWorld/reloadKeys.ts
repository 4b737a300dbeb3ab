import { tellFrame } from './line.ts'

/**
 * The layer cancels these keys before the page sees them, or the engine would reload the whole window. So only the page's
 * own call tells that it has taken them for itself, as a terminal does to search its history.
 */
export function noticeTakenReloads(): void {
  addEventListener(
    'keydown',
    event => {
      const isReload = event.key === 'F5' || ((event.ctrlKey || event.metaKey) && /^r$/i.test(event.key))
      if (isReload) event.preventDefault = () => tellFrame('taken')
    },
    true,
  )
}
