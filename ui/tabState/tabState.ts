import { TabList } from './tabList.ts'
import { TaskList } from './taskList.ts'

/** Every task of the browser, as this window knows it. */
export const tasks = new TaskList({
  onShow: shown => {
    tabs = shown
  },
})

/** The tabs of the task that this window shows; before the first one, an empty list that takes no tabs. */
export let tabs = new TabList([], tasks)

/** Gives what does something with the selected tab, and nothing without one. */
export const onSelectedTab =
  <Result>(act: (tabId: string) => Result) =>
  (): Result | undefined => {
    const selected = tabs.getSelected()
    return selected === null ? undefined : act(selected)
  }

export const tabState = {
  /** Starts from an empty model; listeners stay. */
  initialize(windowId = tasks.windowId): void {
    tasks.windowId = windowId
    tasks.clear()
    tabs = new TabList([], tasks)
  },
}
