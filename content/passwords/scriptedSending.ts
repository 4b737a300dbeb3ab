import type { SentLogin } from '../../messages/passwords.ts'
import { getLastEntered } from './entered.ts'
import { inputsIn, isPassword } from './fields.ts'

/** So long a page may take to sign the user in and to show what comes after it. */
const SIGNS_IN_WITHIN = 60_000
const PAUSE = 100

const CONTROLS = 'button, a, input, [role="button"]'
/** What a button says that sends no password. Also in some other languages that many sites are written in. */
const GIVES_UP = new RegExp(
  [
    '^(?:[x×✕✖]$|(?:cancel|close|dismiss|back|forgot|not now|skip',
    '(?:continue|(?:sign|log) in) with (?!access code|e-?mail|password|user|your)',
    // "Sign in with email link", "Send me a code". But "Get code" may ask for a second factor, after the password.
    '(?:.* with|e-?mail|get|send|text|use) (?:.* )?(?:link|(?<!access |get )code)',
    'abbrechen|schließen|zurück|passwort vergessen|annuler|fermer|cancelar|cerrar|fechar|annulla|chiudi)\\b)',
  ].join('|'),
  'i',
)

interface Sending {
  login: SentLogin
  field: HTMLInputElement
  time: number
  /** When the field was first found gone, or infinity. */
  goneAt: number
  /** When the page first had an answer that may be one to this. */
  answeredAt?: number
  /** The page goes on to another one. */
  isLeaving?: true
}

/** Pages ask for other things too, some all the time. */
const isAnswerTo = ({ time, goneAt }: Sending, entry: PerformanceResourceTiming) =>
  ['fetch', 'xmlhttprequest'].includes(entry.initiatorType) &&
  entry.responseEnd > time &&
  entry.startTime < goneAt &&
  entry.responseStatus < 400

/** Also where the page has built its form anew, as after a sign that it was busy. */
const isStillAsked = (field: HTMLInputElement) =>
  field.checkVisibility() ||
  inputsIn(document).some(each => each.name === field.name && isPassword(each) && each.checkVisibility())

/** Whether a click goes to another page, such as the one for a forgotten password. */
const leadsAway = (target: EventTarget) =>
  target instanceof HTMLAnchorElement &&
  /^https?:$/.test(target.protocol) &&
  target.href.split('#')[0] !== location.href.split('#')[0]

/** What is pressed may be drawn as a button without being one. */
export function findControl(path: readonly EventTarget[]): Element | undefined {
  const parts = path.filter(part => part instanceof Element)
  const control = parts.find(part => part.matches(CONTROLS))
  if (control) return control
  const [pressed] = parts
  return pressed && getComputedStyle(pressed).cursor === 'pointer' ? pressed : undefined
}

/** Enter in a field or a press on a control, unless that is one to give up. */
function maySend(event: UIEvent): boolean {
  const path = event.composedPath()
  const control = findControl(path)
  if (!control || path.some(leadsAway)) return false
  if (control.matches(':read-write')) return event.type === 'keydown'
  const names = [
    control.ariaLabel,
    control.getAttribute('title'),
    control.getAttribute('value'),
    control.textContent,
  ]
  return !names.some(name => name && GIVES_UP.test(name.trim()))
}

/**
 * Tells of a login that a script sends without a form. To know it from one that was refused or given up, the user has to
 * press what may send it, the page to get an answer, and the password's field to go without another press.
 */
export function followScripts(
  readLogin: (entered: HTMLInputElement) => SentLogin | undefined,
  onSent: (login: SentLogin) => void,
): void {
  let sending: Sending | undefined

  function notePress(event: UIEvent): void {
    const entered = event.isTrusted && getLastEntered()
    if (!entered) return
    const login = maySend(event) ? readLogin(entered) : undefined
    sending = login && {
      login,
      field: entered,
      time: performance.now(),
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
    if (!own || !entries.some(entry => isAnswerTo(own, entry))) return
    own.answeredAt ??= performance.now()
    if (own.isLeaving) report(own)
  }

  const observer = new PerformanceObserver(list =>
    noteAnswers(list.getEntries() as PerformanceResourceTiming[]),
  )
  observer.observe({ type: 'resource' })
  /** The second click of a double one belongs to the first. */
  const onPress = (event: MouseEvent) => event.detail < 2 && notePress(event)
  addEventListener('mousedown', onPress, true)
  addEventListener('click', onPress, true)
  addEventListener(
    'keydown',
    event => {
      if (event.key === 'Enter') notePress(event)
      if (event.key === 'Escape') sending = undefined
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
