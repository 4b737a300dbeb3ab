import { withoutTurns } from '../../ext/cleanText.ts'
import { windowName } from '../../ext/profiles/windowName.ts'
import { neighbours } from '../neighbours.ts'
import { tabs, tasks } from '../tabState/tabState.ts'
import { ipc, startRecord } from '../util/ipc.ts'

const MAX_PART = 100

const short = (text: string) => (text.length > MAX_PART ? `${text.slice(0, MAX_PART)}...` : text)

let last = ''

/** "Title of the page | Name of the task | Corvella (Name of the profile)" */
export const windowTitle = {
  update(): void {
    const selected = tabs.getSelected()
    const tab = selected === null ? undefined : tabs.get(selected)
    const name = tasks.getSelected()?.name
    const product = windowName(startRecord.args['app-name'] ?? '', neighbours.profileMenu?.owner())
    const parts = [short(tab?.title ?? ''), short(name ?? ''), product].filter(Boolean)
    const title = withoutTurns(parts.join(' | '))
    if (title === last) return
    last = title
    ipc.send('set-window-title', title)
  },
}
