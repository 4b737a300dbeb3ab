import { tasks } from '../tabState/tabState.ts'

/** Whether each word stands in the task's name, the tab's title or its address. */
function createMatcher(query: string): (tabId: string) => boolean {
  const words = query.split(' ')
  return tabId => {
    const task = tasks.getTaskContainingTab(tabId)
    const tab = task?.tabs.get(tabId)
    if (!tab) return false
    const text = `${task?.name ?? ''} ${tab.title} ${tab.url}`.toLowerCase()
    return words.every(word => text.includes(word))
  }
}

/** Leaves the matching tabs in sight, also those of collapsed tasks, and marks the first for the keyboard. */
export function showMatches(area: HTMLElement, query: string): void {
  const matches = createMatcher(query)
  area.querySelector('.fakefocus')?.classList.remove('fakefocus')
  for (const container of area.querySelectorAll<HTMLElement>('.task-container')) {
    const items = [...container.querySelectorAll<HTMLElement>('.task-tab-item')]
    for (const item of items) item.hidden = !matches(item.dataset.tab ?? '')
    container.hidden = items.every(item => item.hidden)
    if (!container.hidden) container.classList.remove('collapsed')
  }
  area.querySelector('.task-tab-item:not([hidden])')?.classList.add('fakefocus')
}
