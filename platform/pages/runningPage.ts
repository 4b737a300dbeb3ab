import { swallow } from '../debug.ts'
import type { GuestEvent } from '../inWindow/guestWire.ts'
import type { PageContext } from './context.ts'
import { DevTools } from './devTools.ts'
import { answerElement } from './elementQuestions.ts'
import { PageFind } from './find.ts'
import type { NavigationHistory } from './history.ts'
import type { LivePage } from './livePage.ts'
import { FrameMessages } from './messages.ts'
import { Navigation, type Raise } from './navigation.ts'
import type { PageView } from './pageView.ts'

/** A page of the engine at work for a tab, with all that watches and serves it. */
export interface RunningPage extends LivePage {
  navigation: Navigation
  messages: FrameMessages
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
  const { engine, questions, targets, findScript, leaving } = context
  const { guest, frames } = live
  const navigation = new Navigation(live, raise, onHistory)
  const messages = new FrameMessages(page, live, navigation, questions)

  function onElementEvent(event: GuestEvent): void {
    switch (event.type) {
      case 'redirected':
      case 'failed':
        navigation.onElementEvent(event)
        break
      case 'audible':
        navigation.tell(event.isAudible ? 'media-started-playing' : 'media-paused')
        break
      case 'fullscreen':
        navigation.tell(event.isOn ? 'enter-html-full-screen' : 'leave-html-full-screen')
        break
      case 'sandboxed':
        if (frames.main) messages.receive(event.message, frames.main)
        break
      case 'console':
        navigation.tell('console-messages', event.lines)
        break
      case 'closed':
        navigation.tell('close-requested')
        break
      case 'question':
        answerElement(context, page, live, event.question, event).catch(swallow)
        break
    }
  }

  guest.onEvent = onElementEvent
  frames.on('sandboxed', () => guest.command('watchSandboxed', context.sandboxedScript))
  guest.session.on('Page.javascriptDialogOpening', ({ type }) => {
    // The engine lets the page go at once; the request for the next one is where it can still be kept.
    if (type === 'beforeunload' && questions.has('leave')) leaving.set(guest.targetId, page)
  })
  const forget = targets.onCrash(guest.targetId, ({ status, errorCode }) => {
    // A dead page swallows all keys.
    if (messages.hasFocus) guest.window.focusInterface().catch(swallow)
    messages.loseFocus()
    const reason = CRASH_REASONS[status] ?? status.replaceAll(' ', '-')
    navigation.tell('render-process-gone', { reason, exitCode: errorCode })
  })
  guest.session.onEnd(() => {
    forget()
    leaving.delete(guest.targetId)
    messages.loseFocus()
  })

  return {
    ...live,
    navigation,
    messages,
    find: new PageFind(frames, findScript),
    devTools: new DevTools(engine, guest),
  }
}
