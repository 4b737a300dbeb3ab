import { toast } from '../elements/toast.ts'
import { ipc } from '../util/ipc.ts'

const REMINDER_PAUSE = 5 * 60_000

let toldAt = -REMINDER_PAUSE

/** Tabs and settings are written all the time, and on a full disk each of these writes fails. */
function tell(): void {
  const now = performance.now()
  if (now - toldAt < REMINDER_PAUSE) return
  toldAt = now
  toast("Settings and open tabs can't be saved. Is the disk full?", true)
}

export const unsavedNotice = {
  initialize(): void {
    ipc.on('settings-not-saved', tell)
    ipc.on('session-not-saved', tell)
  },
}
