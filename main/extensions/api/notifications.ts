import { randomUUID } from 'node:crypto'
import { type SystemNotification, showNotification } from '../../../platform/services/notifications.ts'
import { asRecord } from '../../util/json.ts'
import { windows } from '../../windows/windows.ts'
import { CrxError, type Extension, perExtension } from '../extension.ts'
import { iconFromData, iconFromDir } from '../icons.ts'
import { require_ } from './access.ts'
import { inNamespace } from './caller.ts'
import { deliver } from './events.ts'

const ICON_SIZE = 128

interface Shown {
  options: Record<string, unknown>
  notification?: SystemNotification
}

const shownBy = perExtension(ext => {
  const shown = new Map<string, Shown>()
  ext.once('unloaded', () => [...shown.keys()].forEach(id => void withdraw(ext, id)))
  return shown
})

/** Closes one without a word to the extension. */
function withdraw(ext: Extension, id: string): boolean {
  shownBy(ext).get(id)?.notification?.close()
  return shownBy(ext).delete(id)
}

async function show(ext: Extension, id: string, options: Shown['options']): Promise<void> {
  const win = windows.getCurrent()
  if (!win) throw new CrxError('Notifications are not supported on this system.')
  const { title, message, contextMessage, iconUrl, silent } = options
  const entry: Shown = { options }
  const isCurrent = () => shownBy(ext).get(id) === entry
  withdraw(ext, id)
  shownBy(ext).set(id, entry)
  const icon =
    (await iconFromData(ext, iconUrl, ICON_SIZE)) ?? (await iconFromDir(ext, iconUrl, ICON_SIZE)) ?? undefined
  if (!isCurrent()) return
  const body = [message, contextMessage].filter(Boolean).join('\n')
  entry.notification = showNotification(win, {
    title: String(title || ext.name),
    body,
    icon,
    silent: silent === true,
  })
  entry.notification.ended.then(how => {
    if (!isCurrent()) return
    shownBy(ext).delete(id)
    if (how === 'clicked') deliver(ext, 'notifications.onClicked', id)
    deliver(ext, 'notifications.onClosed', id, true)
  })
}

export const notificationMethods = inNamespace('notifications', {
  async create({ ext }, wantedId, given) {
    require_(ext, 'notifications')
    const options = asRecord(given)
    if (!options.title || options.message == null) {
      throw new CrxError('Some of the required properties are missing: type, iconUrl, title and message.')
    }
    const id = String(wantedId ?? '') || randomUUID()
    await show(ext, id, options)
    return id
  },
  async update({ ext }, id, options) {
    require_(ext, 'notifications')
    const shown = shownBy(ext).get(String(id))
    if (shown) await show(ext, String(id), { ...shown.options, ...asRecord(options) })
    return shown !== undefined
  },
  clear({ ext }, id) {
    const wasShown = withdraw(ext, String(id))
    if (wasShown) deliver(ext, 'notifications.onClosed', String(id), false)
    return wasShown
  },
  getAll: ({ ext }) => Object.fromEntries([...shownBy(ext).keys()].map(id => [id, true])),
  getPermissionLevel: () => 'granted',
})
