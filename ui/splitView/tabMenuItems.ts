import type { TabRecord } from '../../messages/tabState.ts'
import type { MenuItem } from '../elements/menu.ts'
import { splitView } from './splitView.ts'

export function splitItems({ id }: TabRecord): MenuItem[] {
  if (!splitView.isPane(id)) return [{ label: 'Open in split view', click: () => splitView.openWith(id) }]
  return [
    { label: 'Close split view', click: splitView.close },
    { label: 'Swap split panes', click: splitView.swap },
  ]
}
