import type { SentLogin } from '../../messages/passwords.ts'
import { getLastEntered } from './entered.ts'
import { inputsIn, isPassword } from './fields.ts'

/** So long a page may take to sign the user in and to show what comes after it. */
const SIGNS_IN_WITHIN = 60_000
const PAUSE = 100

interface Sending {
  login: SentLogin
  field: HTMLInputElement
  time: number
  /** This password was already refused. */
  isAgain: boolean
  /** When the field was first found gone, or infinity. */
  goneAt: number
  /** When the page first had an answer that may be one to this. */
  answeredAt?: number
  /** The page goes on to another one. */
  isLeaving?: true
}

/** Pages ask for other things too, some all the time. What a press has closed at once was sent by it, or not at all. */
function isAnswerTo({ time, isAgain, goneAt }: Sending, entry: PerformanceResourceTiming): boolean {
  const { initiatorType, startTime, responseEnd } = entry
  const isSentByPress = startTime > time && startTime < goneAt && !isAgain
  return (
    ['fetch', 'xmlhttprequest'].includes(initiatorType) &&
    responseEnd > time &&
    (responseEnd < goneAt || isSentByPress)
  )
}

/** Also where the page has built its form anew, as after a sign that it was busy. */
const isStillAsked = (field: HTMLInputElement) =>
  field.checkVisibility() ||
  inputsIn(document).some(each => each.name === field.name && isPassword(each) && each.checkVisibility())

/** Whether a click goes to another page, such as the one for a forgotten password. */
const leadsAway = (target: EventTarget) =>
  target instanceof HTMLAnchorElement &&
  /^https?:$/.test(target.protocol) &&
  target.href.split('#')[0] !== location.href.split('#')[0]

/**
 * Tells of a login that a script sends without a form. To know it from one that was refused or given up, the user has to
 * press something, the page to get an answer, and the password's field to go without another press.
 */
export function followScripts(
  readLogin: (entered: HTMLInputElement) => SentLogin | undefined,
  onSent: (login: SentLogin) => void,
): void {
  let sending: Sending | undefined
  /** A password that was still asked for after an answer. */
  let refused: string | undefined

  function endAnswered(): void {
    if (sending?.answeredAt === undefined) return
    refused = sending.login.password
    sending = undefined
  }

  function notePress(event: UIEvent): void {
    const [target] = event.composedPath()
    // Who goes to write something sends nothing yet.
    const isWriting =
      target instanceof Element &&
      target.matches(event.type === 'click' ? ':read-write' : ':read-write:not(input)')
    const entered = event.isTrusted && !isWriting && getLastEntered()
    if (!entered) return
    endAnswered()
    const login = event.composedPath().some(leadsAway) ? undefined : readLogin(entered)
    sending = login && {
      login,
      field: entered,
      time: performance.now(),
      isAgain: login.password === refused,
      goneAt: Number.POSITIVE_INFINITY,
    }
    // What the press itself closes is gone by then.
    if (sending) setTimeout(awaitEnd, 0, sending)
  }

  function report({ login }: Sending): void {
    sending = undefined
    onSent(login)
  }

  function awaitEnd(own: Sending): void {
    if (own !== sending) return
    const now = performance.now()
    own.goneAt = own.field.checkVisibility() ? Number.POSITIVE_INFINITY : Math.min(own.goneAt, now)
    // The page takes a moment to show what it was answered.
    const isShown = own.answeredAt !== undefined && now - own.answeredAt > PAUSE
    if (isShown && !isStillAsked(own.field)) report(own)
    else if (now - own.time > SIGNS_IN_WITHIN) sending = undefined
    else setTimeout(awaitEnd, PAUSE, own)
  }

  function noteAnswers(entries: PerformanceResourceTiming[]): void {
    const own = sending
    const answers = own ? entries.filter(entry => isAnswerTo(own, entry)) : []
    if (!own || answers.length === 0) return
    if (answers.every(({ responseStatus }) => responseStatus >= 400)) refused = own.login.password
    else own.answeredAt ??= performance.now()
    if (own.isLeaving && own.answeredAt !== undefined) report(own)
  }

  const observer = new PerformanceObserver(list =>
    noteAnswers(list.getEntries() as PerformanceResourceTiming[]),
  )
  observer.observe({ type: 'resource' })
  /** The second click of a double one belongs to the first. */
  const onPress = (event: MouseEvent) =>
    event.detail < 2 && (event.type === 'click' ? notePress(event) : endAnswered())
  addEventListener('mousedown', onPress, true)
  addEventListener('click', onPress, true)
  addEventListener(
    'keydown',
    event => {
      if (event.key === 'Enter') notePress(event)
      if (event.key !== 'Escape') return
      endAnswered()
      sending = undefined
    },
    true,
  )
  window.navigation?.addEventListener('navigate', ({ destination, navigationType, userInitiated }) => {
    // Once the page goes, nobody would hear of its answer any more.
    noteAnswers(observer.takeRecords() as PerformanceResourceTiming[])
    // Who goes back gives up.
    if (userInitiated && navigationType === 'traverse') sending = undefined
    if (!sending || destination.sameDocument) return
    sending.isLeaving = true
    if (sending.answeredAt !== undefined) report(sending)
  })
}
