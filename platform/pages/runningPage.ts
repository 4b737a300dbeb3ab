import type { NavigationHistory } from '../../messages/tabs/pages.ts'
import { isForOtherProgram } from '../addresses.ts'
import { swallow } from '../debug.ts'
import type { GuestEvent } from '../inWindow/guestWire.ts'
import { endLoggingScripts, holdBackConsole } from './consoleFlood.ts'
import type { PageContext } from './context.ts'
import { Departure } from './departure.ts'
import { DevTools } from './devTools.ts'
import { Dialogs } from './dialogs.ts'
import { answerElement } from './elementQuestions.ts'
import { PageFind } from './find.ts'
import { followFrames } from './frameSteps.ts'
import type { LivePage } from './livePage.ts'
import { followEntries, followSaving } from './memory.ts'
import { FrameMessages } from './messages.ts'
import { Navigation, type Raise } from './navigation.ts'
import type { PageView } from './pageView.ts'
import { PagePermissions } from './permissions.ts'
import { returnFocus, returnKeyOutsideLoan } from './remote/keyboardLoan.ts'
import { SentForms } from './sentForms.ts'

/** A page of the engine at work for a tab, with all that watches and serves it. */
export interface RunningPage extends LivePage {
  navigation: Navigation
  messages: FrameMessages
  dialogs: Dialogs
  departure: Departure
  find: PageFind
  devTools: DevTools
}

/** The engine's words for the end of a process, where ours differ. */
const CRASH_REASONS: Record<string, string> = { normal: 'clean-exit', abnormal: 'abnormal-exit' }

export function runPage(
  context: PageContext,
  page: PageView,
  live: LivePage,
  raise: Raise,
  onHistory: (history: NavigationHistory) => void,
): RunningPage {
  const { engine, questions, targets, findScript, owners, departures } = context
  const { guest, frames } = live
  const navigation = new Navigation(live, context.mayBePosted, raise, onHistory)
  const messages = new FrameMessages(page, live, navigation, questions)
  const devTools = new DevTools(engine, guest, {
    reload: ignoresCache => {
      const reloading = ignoresCache ? page.reloadIgnoringCache() : page.reload()
      reloading.catch(swallow)
    },
    isPrivate: page.isPrivate,
  })
  const dialogs = new Dialogs(engine, page, live, () => navigation.tellAtOnce('dialog-closed'))
  const sentForms = new SentForms(page, guest, questions, devTools)
  const departure = new Departure(page, live, questions, dialogs, navigation, sentForms)
  const permissions = new PagePermissions(context, page, live)
  followEntries(live)
  followSaving(engine, live)

  // Not in the order of the other events, behind which the new document's first question would come too early.
  const onDocumentGone = () => {
    if (!navigation.isHushed) navigation.tellAtOnce('document-gone')
  }

  function onElementEvent(event: GuestEvent): void {
    switch (event.type) {
      case 'failed':
        navigation.onFailure(event)
        break
      case 'audible':
        navigation.tell(event.isAudible ? 'media-started-playing' : 'media-paused')
        break
      case 'fullscreen':
        navigation.tell(event.isOn ? 'enter-html-full-screen' : 'leave-html-full-screen')
        break
      case 'byConsole':
        if (frames.main) messages.receive(event.message, frames.main)
        break
      case 'console':
        navigation.tell('console-messages', event.lines)
        break
      case 'consoleFlood':
        if (devTools.isOpen) break
        if (event.isTorrent) endLoggingScripts(live)
        else holdBackConsole(live)
        break
      case 'missedPress': {
        const { x, y, ...press } = event.press
        const point = { x: x / page.zoomFactor, y: y / page.zoomFactor }
        guest.session.tell('Input.dispatchMouseEvent', { ...press, ...point })
        break
      }
      case 'closed':
        navigation.tell('close-requested', { isAsked: true })
        break
      case 'lockedInput':
      case 'pointerFreed':
        permissions.tellPageWorld(event)
        break
      case 'question':
        if (event.kind === 'permission')
          permissions.answer(event.question, event.permission, event.url).catch(swallow)
        else if (event.kind !== 'dialog' || !dialogs.isOwn(event.message)) {
          if (event.kind === 'dialog' && !dialogs.isOver) {
            // Another frame may be asking. As in Chromium, its question gives way to this one.
            navigation.tellAtOnce('dialog-closed')
            navigation.tellOfStandstill().catch(swallow)
          }
          answerElement(context, page, live, dialogs, event.question, event).catch(swallow)
        }
        break
    }
  }

  guest.onEvent = onElementEvent
  frames.on('sandboxed', () => guest.command('watchSandboxed', context.sandboxedScript))
  const own = (frameId: string) => owners.set(frameId, { page, frames })
  frames.ids().forEach(own)
  frames.on('added', own)
  frames.on('ended', frameId => owners.delete(frameId))
  frames.on('committed', ({ isMainFrame }) => isMainFrame && onDocumentGone())
  followFrames(live, step => {
    if (navigation.isHushed && step.type !== 'left') return
    for (const listener of context.frameListeners) listener(page, step)
  })
  departures.set(guest.targetId, departure)
  context.fileNames.hear(guest.session)
  // A page's top frame stops such a load by itself; a frame that is born with the address can't.
  guest.session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
    const isAsked = frameId !== guest.targetId && isForOtherProgram(url)
    if (isAsked) questions.ask('otherApplication', undefined, page, url)
  })
  const forget = targets.onCrash(guest.targetId, ({ status, errorCode }) => {
    // A dead page swallows all keys. One that stood still could not say that it had lost them.
    if (messages.hasFocus) guest.command('loseKeyboard')
    messages.loseFocus()
    guest.command('unlockPointer')
    onDocumentGone()
    const reason = dialogs.hasEndedPage
      ? 'clean-exit'
      : (CRASH_REASONS[status] ?? status.replaceAll(' ', '-'))
    navigation.tell('render-process-gone', { reason, exitCode: errorCode })
  })
  guest.session.onEnd(() => {
    forget()
    for (const frameId of frames.ids()) owners.delete(frameId)
    onDocumentGone()
    departures.delete(guest.targetId)
    messages.loseFocus()
  })

  const running: RunningPage = {
    ...live,
    navigation,
    messages,
    dialogs,
    departure,
    find: new PageFind(frames, findScript, () => questions.ask('coverDocuments', [], page)),
    devTools,
  }
  frames.on('message', (message, document) => {
    if (message.type === 'scriptFocuses') returnFocus(running, document).catch(swallow)
    if (message.type === 'heldKey') returnKeyOutsideLoan(running, message.held)
  })
  return running
}
