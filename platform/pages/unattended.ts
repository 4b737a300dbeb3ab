import type { Session } from '../protocol/session.ts'
import type { LivePage } from './livePage.ts'

/** What the engine would do without asking us: its print dialog takes the keyboard, and a site may be free to notify. */
const SILENCE = `{
  window.print = () => {}
  window.open = () => null
  const { execCommand } = Document.prototype
  Document.prototype.execCommand = function (name, ...rest) {
    const command = String(name)
    return command.toLowerCase() !== 'print' && execCommand.call(this, command, ...rest)
  }
  if (window.Notification) {
    const construct = () => Object.assign(new EventTarget(), { close() {} })
    window.Notification = Notification.prototype.constructor = new Proxy(Notification, { construct })
  }
  if (window.ServiceWorkerRegistration) ServiceWorkerRegistration.prototype.showNotification = async () => {}
}`

function prepare(session: Session): void {
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: SILENCE })
  session.tell('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 })
  session.tell('Network.setCacheDisabled', { cacheDisabled: true })
  session.tell('Network.setBypassServiceWorker', { bypass: true })
}

/** Sets a page up to be read by the program alone: as its server has it now, and without the user's noticing. */
export function leaveUnattended({ guest, frames }: LivePage): void {
  frames.sessions().forEach(prepare)
  frames.on('session', prepare)
  guest.command('setMuted', true)
  // A page that is not drawn gets no animation frames, and what it loads on sight never comes.
  guest.command('keepDrawn', true)
  guest.command('makeInert')
}
