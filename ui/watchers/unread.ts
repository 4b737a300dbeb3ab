import { swallow } from '../util/debug.ts'
import { ipc } from '../util/ipc.ts'

let count = 0
let show: ((count: number) => void) | undefined

async function updateBadge(): Promise<void> {
  const list = await ipc.invoke('watchers:list').catch(swallow)
  count = list?.watchers.filter(({ unread }) => unread).length ?? 0
  document.getElementById('agent-button')?.classList.toggle('has-alert', count > 0)
  show?.(count)
}

/** How many watchers have fired unseen. The toolbar tells of them before the agent's panel was ever opened. */
export const unreadWatchers = {
  /** Called at once, and with every change. */
  showWith(listener: NonNullable<typeof show>): void {
    show = listener
    listener(count)
  },

  initialize(): void {
    ipc.on('watchers:event', updateBadge)
    updateBadge()
  },
}
