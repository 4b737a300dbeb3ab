import type { Session } from '../protocol/session.ts'
import { WITHOUT_BODIES } from './connection.ts'
import type { LivePage } from './livePage.ts'

const MUTE = `if (self.Notification) {
  const construct = () => Object.assign(new EventTarget(), { close() {} })
  self.Notification = Notification.prototype.constructor = new Proxy(Notification, { construct })
}`

/** A worker's own workers would come unseen. */
const SILENCE_IN_WORKER = `{ ${MUTE}; delete self.Worker }`

/**
 * What the engine would do without asking us: its print dialog takes the keyboard, and a site may be free to notify.
 * The workers that a site's pages share belong to the user's tabs too. So the page gets none, as in a browser that
 * allows them none.
 */
const SILENCE = `{
  ${MUTE}
  window.print = () => {}
  window.open = () => null
  const { execCommand } = Document.prototype
  Document.prototype.execCommand = function (name, ...rest) {
    const command = String(name)
    return command.toLowerCase() !== 'print' && execCommand.call(this, command, ...rest)
  }
  delete window.SharedWorker
  if ('serviceWorker' in Navigator.prototype) {
    const container = Object.assign(new EventTarget(), {
      controller: null,
      ready: new Promise(() => {}),
      register: async () => { throw new DOMException('The operation is insecure.', 'SecurityError') },
      getRegistration: async () => {},
      getRegistrations: async () => [],
      startMessages() {},
    })
    Object.defineProperty(Navigator.prototype, 'serviceWorker', { get: () => container })
  }
}`

function prepare(session: Session): void {
  session.tell('Page.addScriptToEvaluateOnNewDocument', { source: SILENCE })
  session.tell('Network.enable', WITHOUT_BODIES)
  session.tell('Network.setCacheDisabled', { cacheDisabled: true })
  session.tell('Network.setBypassServiceWorker', { bypass: true })
}

/** Sets a page up to be read by the program alone: as its server has it now, and without the user's noticing. */
export function leaveUnattended({ guest, frames }: LivePage): void {
  frames.sessions().forEach(prepare)
  frames.on('session', prepare)
  frames.on('worker', worker => worker.tell('Runtime.evaluate', { expression: SILENCE_IN_WORKER }))
  guest.command('setMuted', true)
  // A page that is not drawn gets no animation frames, and what it loads on sight never comes.
  guest.command('keepDrawn', true)
  guest.command('makeInert')
}
