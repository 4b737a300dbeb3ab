import { withoutTurns } from '../../ext/cleanText.ts'
import { windowName } from '../../ext/profiles/windowName.ts'
import { neighbours } from '../neighbours.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { ipc, startRecord } from '../util/ipc.ts'

const MAX_PART = 100

const short = (text: string) => (text.length > MAX_PART ? `${text.slice(0, MAX_PART)}...` : text)

const appName = startRecord.args['app-name'] ?? ''

/** A page of the browser's own can end in the name with which the window's title ends anyway. */
function pageTitle(title: string): string {
  const ending = ` | ${appName}`
  return title.endsWith(ending) ? title.slice(0, -ending.length) : title
}

let last = ''

/** "Title of the page | Name of the task | Corvella (Name of the profile)" */
export const windowTitle = {
  update(): void {
    const selected = tabs.getSelected()
    const tab = selected === null ? undefined : tabs.get(selected)
    const name = tasks.getSelected()?.name
    const product = windowName(appName, neighbours.profileMenu?.owner())
    const parts = [short(pageTitle(tab?.title ?? '')), short(name ?? ''), product].filter(Boolean)
    const title = withoutTurns(parts.join(' | '))
    if (title === last) return
    last = title
    ipc.send('set-window-title', title)
  },
}
