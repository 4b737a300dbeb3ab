import { batchConsoleLines } from './consoleLines.ts'
import type { GuestElementEvents, NewWindowEvent } from './controlledFrame.ts'
import type { GuestElement } from './guestElement.ts'
import type { GuestCommands, GuestEvent, GuestQuestion } from './guestWire.ts'

/** Lines of a page's console within a second. */
const FLOOD = 1000
const TORRENT = 3000

interface GuestReporter {
  report(guest: GuestElement, tell: (event: GuestEvent) => void): void
  /** The caller answers it then. */
  takeNewWindow(question: number): NewWindowEvent | undefined
  answers: Pick<GuestCommands, 'answerDialog' | 'answerPermission' | 'refuseWindow'>
}

/** Tells what happens to guests, and answers what their pages ask. */
export function reportGuests(): GuestReporter {
  /** The engine answers a question with "no" when its event is collected: these stay until they are answered. */
  const questions = new Map<number, Event>()
  let lastQuestion = 0

  function take<Name extends keyof GuestElementEvents>(
    question: number,
  ): GuestElementEvents[Name] | undefined {
    const event = questions.get(question)
    questions.delete(question)
    return event as GuestElementEvents[Name] | undefined
  }

  return {
    report(guest, tell) {
      const ask = (event: Event, question: GuestQuestion) => {
        event.preventDefault()
        questions.set(++lastQuestion, event)
        tell({ type: 'question', question: lastQuestion, ...question })
      }
      guest.on('loadabort', ({ url, isTopLevel, code, reason }) =>
        tell({ type: 'failed', url, isMainFrame: isTopLevel, code, reason }),
      )
      guest.on('audiostatechanged', ({ audible }) => tell({ type: 'audible', isAudible: audible }))
      guest.on(
        'consolemessage',
        batchConsoleLines(lines => tell({ type: 'console', lines })),
      )
      let count = 0
      let since = 0
      guest.on('consolemessage', ({ timeStamp }) => {
        if (timeStamp - since > 1000) [count, since] = [0, timeStamp]
        if (++count === FLOOD || count === TORRENT)
          tell({ type: 'consoleFlood', isTorrent: count === TORRENT })
      })
      guest.on('close', () => tell({ type: 'closed' }))
      guest.on('dialog', event =>
        ask(event, {
          kind: 'dialog',
          dialog: event.messageType,
          message: event.messageText,
          defaultText: event.defaultPromptText,
          url: event.url,
        }),
      )
      guest.on('permissionrequest', event =>
        ask(event, {
          kind: 'permission',
          permission: event.permission,
          url: event.url ?? event.origin ?? '',
        }),
      )
      guest.on('newwindow', event =>
        ask(event, {
          kind: 'newWindow',
          url: event.targetUrl,
          disposition: event.windowOpenDisposition,
          width: event.initialWidth,
          height: event.initialHeight,
        }),
      )
    },

    takeNewWindow: take<'newwindow'>,

    answers: {
      answerDialog(question, isAccepted, text) {
        const dialog = take<'dialog'>(question)?.dialog
        if (isAccepted) dialog?.ok(text)
        else dialog?.cancel()
      },
      answerPermission(question, isAllowed) {
        const request = take<'permissionrequest'>(question)?.request
        if (isAllowed) request?.allow()
        else request?.deny()
      },
      refuseWindow: question => take<'newwindow'>(question)?.window.discard(),
    },
  }
}
