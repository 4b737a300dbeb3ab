import { isWebAddress } from '../../ext/addresses.ts'
import { cleanText } from '../../ext/cleanText.ts'
import type { TabsSnapshot } from '../../messages/sync.ts'
import type { SavedTab, SavedTask } from '../../messages/tabState.ts'
import { urlParser } from '../util/urlParser.ts'

const MAX_TASKS = 50
const MAX_TABS = 500
const MAX_URL = 2048
const MAX_TITLE = 200
const MAX_TASK_NAME = 100

function share({ url, title, private: isPrivate }: SavedTab): TabsSnapshot['tasks'][number]['tabs'] {
  const address = urlParser.getSourceURL(url)
  const isShared = !isPrivate && isWebAddress(address) && address.length <= MAX_URL
  return isShared ? [{ url: address, title: cleanText(title, MAX_TITLE) }] : []
}

/** What other computers may see of the open tabs: pages of the web, and none from private tabs. */
export function openTabs(tasks: readonly Pick<SavedTask, 'name' | 'tabs'>[]): TabsSnapshot {
  const shared: TabsSnapshot['tasks'] = []
  let room = MAX_TABS
  for (const { name, tabs } of tasks) {
    const open = tabs.flatMap(share).slice(0, room)
    if (open.length === 0) continue
    room -= open.length
    shared.push({ name: cleanText(name, MAX_TASK_NAME) || null, tabs: open })
    if (shared.length === MAX_TASKS) break
  }
  return { tasks: shared }
}
