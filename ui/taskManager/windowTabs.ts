import type { TabRecord } from '../../messages/tabState.ts'
import { tasks } from '../tabState/tabState.ts'

export const isAsleep = ({ hasWebContents, url }: TabRecord): boolean => !hasWebContents && url !== ''

/** The tabs of all tasks, each with the name of its task. */
export const allTabs = (): (TabRecord & { task: string })[] =>
  tasks.slice().flatMap(({ name, tabs }) => tabs.get().map(tab => ({ ...tab, task: name ?? '' })))
