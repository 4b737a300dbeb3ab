import { fill, l } from '../../localization/index.ts'
import { tabEditor } from '../navbar/tabEditor.ts'
import { searchbar } from '../searchbar/searchbar.ts'
import type { TextActionButton } from '../searchbar/searchbarItem.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import type { TaskRecord } from '../tabState/taskList.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { urlParser } from '../util/urlParser.ts'
import { tabRecord } from '../webviews/webviews.ts'

const MAX_TASKS = 2

/** The tab of a task that shows a page, whichever passage of it is marked. */
const findTab = (task: TaskRecord, page: string) =>
  // The address of a passage begins with that of its page: no other one needs the slow comparison.
  task.tabs.tabs.find(({ url }) => url.startsWith(page) && urlParser.removeTextFragment(url) === page)

export const taskName = (task: TaskRecord): string =>
  task.name || fill(l('defaultTaskName'), { '%n': tasks.indexOf(task) + 1 })

function switchTo(task: TaskRecord, page: string): void {
  const selected = tabs.getSelected()
  if (selected !== null && !tabs.get(selected)?.url) browserUI.closeTab(selected)
  const tab = findTab(task, page)
  if (!tab) return
  tabEditor.finish()
  browserUI.goToTab(tab.id)
}

/** What a result for a page that is open already offers: to go there, or to open it once more. */
export function offerOpenTabs(address: string): TextActionButton[] {
  const page = urlParser.removeTextFragment(address)
  const selected = tabRecord(tabs.getSelected())
  if (selected && urlParser.removeTextFragment(selected.url) === page) return []

  const found = tasks.byLastUse(task => findTab(task, page) !== undefined).slice(0, MAX_TASKS)
  if (found.length === 0) return []

  const switchButton = (text: string, task: TaskRecord): TextActionButton => ({
    text,
    icon: 'carbon:arrow-up-right',
    fn: () => switchTo(task, page),
  })
  const shown = tasks.getSelected()
  const buttons = [
    ...found.filter(task => task === shown).map(task => switchButton(l('placesPluginSwitchToTab'), task)),
    { text: l('placesPluginOpenAgain'), fn: () => searchbar.openURL(address) },
    ...found
      .filter(task => task !== shown)
      .map(task => switchButton(fill(l('placesPluginSwitchToTask'), { '%t': taskName(task) }), task)),
  ]
  return buttons.map((button, index) => ({ ...button, default: index === 0 }))
}
