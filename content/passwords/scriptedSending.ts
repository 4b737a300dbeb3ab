import type { SentLogin } from '../../messages/passwords.ts'
import { getLastEntered } from './entered.ts'

/** So long after an answer a page may take to show what comes after the sign-in. */
const LEAVES_WITHIN = 5000
const PAUSE = 100

interface Sending {
  login: SentLogin
  field: HTMLInputElement
  time: number
  /** When the page had an answer to what it has sent since then. */
  answeredAt?: number
  /** The page goes on to another address. */
  isLeaving?: true
}

const isAnswer = ({ initiatorType, responseStatus }: PerformanceResourceTiming) =>
  ['fetch', 'xmlhttprequest'].includes(initiatorType) && responseStatus < 400

/** Whether a click goes to another page, such as the one for a forgotten password. */
const leadsAway = (target: EventTarget) =>
  target instanceof HTMLAnchorElement &&
  /^https?:$/.test(target.protocol) &&
  target.href.split('#')[0] !== location.href.split('#')[0]

/**
 * Tells of a login that a script sends without a form. To know it from one that was refused or given up, the user has to
 * press something, the page to get an answer, and the password's field to go.
 */
export function followScripts(
  readLogin: (entered: HTMLInputElement) => SentLogin | undefined,
  onSent: (login: SentLogin) => void,
): void {
  let sending: Sending | undefined

  function notePress(event: Event): void {
    const [target] = event.composedPath()
    // Who goes to write something sends nothing yet.
    const isWriting =
      target instanceof Element &&
      target.matches(event.type === 'click' ? ':read-write' : ':read-write:not(input)')
    const entered = event.isTrusted && !isWriting && getLastEntered()
    if (!entered) return
    const login = event.composedPath().some(leadsAway) ? undefined : readLogin(entered)
    sending = login && { login, field: entered, time: performance.now() }
  }

  function awaitEnd(): void {
    if (sending?.answeredAt === undefined) return
    const { login, field, answeredAt, isLeaving } = sending
    const isOver = isLeaving || !field.checkVisibility()
    if (isOver) onSent(login)
    if (isOver || performance.now() - answeredAt > LEAVES_WITHIN) sending = undefined
    else setTimeout(awaitEnd, PAUSE)
  }

  function noteAnswers(entries: PerformanceResourceTiming[]): void {
    if (!sending || sending.answeredAt !== undefined) return
    const { time } = sending
    if (!entries.some(entry => entry.responseEnd > time && isAnswer(entry))) return
    sending.answeredAt = performance.now()
    awaitEnd()
  }

  new PerformanceObserver(list => noteAnswers(list.getEntries() as PerformanceResourceTiming[])).observe({
    type: 'resource',
  })
  addEventListener('click', notePress, true)
  addEventListener('keydown', event => event.key === 'Enter' && notePress(event), true)
  // The answer may be told of only after that. Once the page goes, nobody would hear of it any more.
  window.navigation?.addEventListener('navigate', ({ hashChange }) => {
    if (!sending || hashChange) return
    sending.isLeaving = true
    awaitEnd()
  })
}
