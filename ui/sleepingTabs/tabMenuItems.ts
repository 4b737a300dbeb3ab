import type { TabRecord } from '../../messages/tabState.ts'
import type { MenuItem } from '../elements/menu.ts'
import { sleepingTabs } from './sleepingTabs.ts'

export function sleepItems({ id }: TabRecord): MenuItem[] {
  if (!sleepingTabs.canSleepNow(id)) return []
  return [{ label: 'Put tab to sleep', click: () => void sleepingTabs.sleepTabWithFeedback(id) }]
}
