import { randomUUID } from 'node:crypto'
import { swallow } from '../debug.ts'
import type { NativeWindow } from '../windows/nativeWindow.ts'

export interface NotificationContent {
  title: string
  body?: string
  /** A picture as a data address. */
  icon?: string
  silent?: boolean
}

export interface SystemNotification {
  /** Never fails: one that can't be shown, or whose window has gone, counts as closed. */
  ended: Promise<'clicked' | 'closed'>
  close(): void
}

/** The engine tells of a click only for as long as somebody holds the notification: the listener for its id does. */
const SHOW = `(id, title, options) => new Promise(resolve => {
  const notification = new Notification(title, options)
  const end = how => {
    removeEventListener(id, close)
    notification.close()
    resolve(how)
  }
  const close = () => end('closed')
  addEventListener(id, close)
  notification.onclose = notification.onerror = close
  notification.onclick = event => {
    // The engine would raise this window, whatever the click is meant to do.
    event.preventDefault()
    end('clicked')
  }
})`

/** Shows a notification of the desktop. Only a page can, so it needs a window: any one will do. */
export function showNotification(
  window: NativeWindow,
  { title, body, icon, silent }: NotificationContent,
): SystemNotification {
  const id = randomUUID()
  const args = JSON.stringify([id, title, { body, icon, silent }])
  const shown = window.evaluate(`(${SHOW})(...${args})`, Number.POSITIVE_INFINITY).catch(swallow)
  return {
    ended: shown.then(how => (how === 'clicked' ? how : 'closed')),
    close: () => void window.evaluate(`dispatchEvent(new Event('${id}'))`).catch(swallow),
  }
}
