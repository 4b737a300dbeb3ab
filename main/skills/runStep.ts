import type { TypingFault } from '../../messages/agent.ts'
import type { PageDialog, SkillStep, SkillValues, StepTarget, TypeStep } from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageCall } from '../agent/tools/pageCall.ts'
import { fillSavedLogin, LOGIN_FILLED } from '../agent/tools/passwordTools.ts'
import { followRequests, type OpenRequests } from '../page/openRequests.ts'
import { hasAskedForFiles } from '../windows/chooseFiles.ts'
import { ask, findOnPage, LATE_PART, locate, placeNow, waitFor } from './inPage.ts'
import { isSameThing, noteBefore } from './sameThing.ts'
import { askedName, goesOnFilling, isCut, lastText, laterSteps, leadsToSignIn, sendsLogin } from './steps.ts'
import { besideWhat, describeTarget } from './texts.ts'
import { fingerprint, isAnother } from './told.ts'

const SETTLE_LIMIT = 8000
/** For the rest of an answer, as far as a script reads it. */
const READ_TIME = 1000
/** Many a page checks a text once nothing more is typed for a while. */
const TYPING_PAUSE = 700
/** For the page to show what it has made of a text. */
const DRAWING_TIME = 100

/** What was recorded is not enough to repeat the step, whatever the page holds. */
export class RecordingError extends Error {}

/** The step was carried out, and has perhaps worked. Whoever takes over must not send a message twice. */
export class OutcomeError extends Error {}

const TYPING_FAULTS: Record<TypingFault, string> = {
  gone: 'left the page',
  'no-text': 'takes no text',
  'no-focus': 'did not keep the focus',
  refused: 'did not accept the text',
}

/** A choice can have left no step, as in a calendar that a script draws. Its form would be sent without it. */
async function requireFilled(call: PageCall, { filled }: SkillStep): Promise<void> {
  if (!filled) return
  let empty: StepTarget[] = []
  await waitFor(call, async () => {
    empty = (await ask(call, 'emptyFields', filled).catch(swallow)) ?? []
    return empty.length === 0 || undefined
  })
  if (empty.length > 0)
    throw new RecordingError(`${empty.map(describeTarget).join(' and ')} would be left empty`)
}

async function click(call: PageCall, step: SkillStep & { t: 'click' }, params: SkillValues): Promise<void> {
  const { el, on, inComponent, clicks = 1 } = step
  if (inComponent) throw new RecordingError(`what was done in ${describeTarget(el)} can't be recorded`)
  const { isOn } = await findOnPage(call, el, ({ isCovered }) => !isCovered)
  await requireSameThing(call, step, params)
  // The site may have kept the user's choice, which a click would undo.
  if (on !== undefined && isOn === on) return
  await requireFilled(call, step)
  await call.click(() => placeNow(call, el))
  // The first can have led on. Then the others had hit nothing at the recording either.
  for (let more = el.href ? 0 : clicks - 1; more > 0; more--)
    await call.click(() => placeNow(call, el)).catch(swallow)
}

/** The recorded whole can be yesterday's, or another customer's. A page can also fill in the field late. */
const takesWhole = (call: PageCall, text: string, over: string) =>
  waitFor(call, async () => {
    const held = await ask(call, 'heldText').catch(swallow)
    if (held === undefined) return undefined
    return held === null || held === text || fingerprint(held.trim() && held) === over || undefined
  })

async function requireSameThing(
  call: PageCall,
  step: SkillStep & { el: StepTarget },
  params: SkillValues,
): Promise<void> {
  if (await isSameThing(call, step, params)) return
  const what = `${describeTarget(step.el)}${besideWhat(step.el)}`
  throw new RecordingError(
    `${what} may be what a search had found at the recording, and today something else is asked for`,
  )
}

function textOf(step: TypeStep, params: SkillValues): string {
  const name = askedName(step)
  return (name ? params[name] : step.value) ?? ''
}

async function type(
  call: PageCall,
  step: TypeStep,
  params: SkillValues,
  later: readonly SkillStep[],
): Promise<void> {
  const [next] = later
  const name = askedName(step)
  if (name && !Object.hasOwn(params, name)) throw new Error(`no value given for "${name}"`)
  const text = textOf(step, params)
  const { isCovered, besidePassword } = await findOnPage(call, step.el)
  await requireSameThing(call, step, params)
  if (await noteBefore(call, later, params)) await placeNow(call, step.el)
  // "Email" is a field of many a login, too, and the browser has filled in the password there.
  if (besidePassword && !(step.besidePassword ?? later.some(({ t }) => t === 'login')))
    throw new Error(`the site asks for a password beside ${describeTarget(step.el)}`)
  if (isAnother(step.mentions, params))
    throw new RecordingError(
      `the text for ${describeTarget(step.el)} names what was asked for at the recording`,
    )
  if (isCut(step.value ?? ''))
    throw new RecordingError(`the text for ${describeTarget(step.el)} was too long to be recorded whole`)
  if (step.formats)
    throw new RecordingError(
      `the text for ${describeTarget(step.el)} is formatted: ${step.formats.join(', ')}`,
    )
  // A suggestion comes only with the text, and goes with the focus.
  const isLeft = !step.keepsFocus && next && 'el' in next && (await ask(call, 'has', next.el))
  // A field takes the focus without a click too, and a click would move a slider.
  if (!isCovered && step.el.type !== 'range') await call.click(() => placeNow(call, step.el))
  if (step.over !== undefined && (await ask(call, 'isFormatted')))
    throw new Error(`${describeTarget(step.el)} holds formatted text, of which a part was changed`)
  // Some fields show their pattern only once they have the focus.
  if (step.over !== undefined && !(await takesWhole(call, text, step.over)))
    throw new Error(`${describeTarget(step.el)} holds another text than at the recording`)
  const fault = await call.lendFocus(async () => {
    const fault = await ask(call, 'type', text, step.sensitive === true, step.adds)
    if (!fault && isLeft) await ask(call, 'leaveField', next.el).catch(swallow)
    return fault
  })
  if (fault) throw new Error(`${describeTarget(step.el)} ${TYPING_FAULTS[fault]}`)
  if (step.el.role === 'spinbutton' && step.el.tag !== 'input') {
    // The parts of some dates take but one digit at a time.
    await call.sleep(DRAWING_TIME)
    if (!(await ask(call, 'holds', text))) throw new Error(`${describeTarget(step.el)} took another value`)
  }
  // A login step can come before the name that says whose it is.
  if (besidePassword && (await ask(call, 'namesLogin').catch(swallow))) await fillLogin(call)
  if (!goesOnFilling(step, next)) await call.sleep(TYPING_PAUSE)
}

/** Whether the user has left the field of a step by what is no click there: by Stop, an address, or a login. */
const isLeftFor = (step: SkillStep, next: SkillStep | undefined) =>
  (step.t === 'type' || step.t === 'select') && (!next || next.t === 'navigate' || next.t === 'login')

/** Many a page saves a field only once it is left. */
async function leaveField(call: PageCall, maySearch: boolean): Promise<void> {
  // A list of suggestions can be all that the user wants to see.
  if (maySearch && (await ask(call, 'hasSuggestions').catch(swallow))) return
  await call.lendFocus(() => ask(call, 'leaveField').catch(swallow))
}

async function fillLogin(call: PageCall): Promise<void> {
  const hasForm = await waitFor(call, () => ask(call, 'hasLoginForm').catch(swallow))
  // The next step would send an empty form.
  if (!hasForm || (await fillSavedLogin(call)) !== LOGIN_FILLED) throw new Error('no saved login was filled')
}

/** With what the page asks its server for meanwhile. */
export async function settledAfter(call: PageCall, doIt: () => Promise<void>): Promise<OpenRequests> {
  const requests = followRequests(call.page)
  try {
    await doIt()
    await call.settle(undefined, () => requests.any(READ_TIME))
  } finally {
    requests.stop()
  }
  return requests
}

const showsNoSignIn = async (call: PageCall): Promise<true | undefined> =>
  (await ask(call, 'showsSignIn').catch(swallow)) === false || undefined

/** What the page asks its server for then can bring the next step, with a button of the same name. */
async function settleAfter(
  call: PageCall,
  steps: readonly SkillStep[],
  index: number,
  doIt: () => Promise<void>,
): Promise<void> {
  const step = steps[index]!
  const later = steps.slice(index + 1)
  const isLast = later.length === 0
  const asksForLogin = () => ask(call, 'asksForLogin').catch(swallow)
  // Behind another step the next one finds that out.
  const mayAskForLogin = !isLast || step.keepsLogin || leadsToSignIn(step) || (await asksForLogin())
  const begun = Date.now()
  const requests = await settledAfter(call, doIt)
  const refusal = requests.refusal()
  if (refusal) throw new OutcomeError(`after this step, the site answered ${refusal}`)
  if (!mayAskForLogin && (await asksForLogin()))
    throw new OutcomeError('after this step, the site asks for a login')
  if (sendsLogin(steps, index) && !(await waitFor(call, () => showsNoSignIn(call))))
    throw new OutcomeError('after this step, the site still asks for the login')
  // The next step would send the form without it.
  if (hasAskedForFiles(call.page, begun)) throw new OutcomeError('the page asks for a file')
  const toFill = later.flatMap(each => (each.t === 'type' || each.t === 'select' ? each.el : []))
  const field = await ask(call, 'refusingField', toFill).catch(swallow)
  if (field) throw new Error(`the form was not sent, because ${describeTarget(field)} is missing or wrong`)
  const error = await ask(call, 'errorSince', begun).catch(swallow)
  if (error) throw new OutcomeError(`the site answered with error ${error}`)
}

/** Whether the page still holds the last text where it took that at the recording. It may have refused it in plain words. */
export async function leavesText(
  call: PageCall,
  steps: readonly SkillStep[],
  params: SkillValues,
): Promise<boolean> {
  const typed = lastText(steps)
  const text = typed && steps.at(-1)?.takesText && textOf(typed, params)
  return Boolean(text) && (await ask(call, 'textIn', typed!.el).catch(swallow)) === text
}

/** The other page that a step brings can show them again. */
export const toldBeside = async (call: PageCall, step: SkillStep): Promise<string[]> =>
  (await ask(call, 'toldBeside', 'el' in step ? step.el : undefined).catch(swallow)) ?? []

export const readDialogs = async (call: PageCall, earlier: readonly string[]): Promise<PageDialog[]> =>
  (await ask(call, 'readDialogs', earlier).catch(swallow)) ?? []

export const readAlerts = async (
  call: PageCall,
  earlier: readonly string[],
  mayRepeat = false,
): Promise<string[]> => (await ask(call, 'readAlerts', earlier, mayRepeat).catch(swallow)) ?? []

export const readNotices = async (call: PageCall): Promise<string[]> =>
  (await ask(call, 'shownNotices').catch(swallow)) ?? []

async function isThere(call: PageCall, step: SkillStep): Promise<boolean> {
  if (step.t === 'login') return (await ask(call, 'hasLoginForm').catch(swallow)) === true
  return 'el' in step ? Boolean(await locate(call, step.el)) : step.t === 'navigate'
}

/** The step that the page is ready for: a later one, where this one has nothing to do today, or none at the `isEnd`. */
export async function findStep(
  call: PageCall,
  steps: readonly SkillStep[],
  index: number,
  isEnd: () => boolean,
): Promise<number> {
  await call.settle(SETTLE_LIMIT)
  const later = laterSteps(steps, index)
  const begin = Date.now()
  const found =
    later.length > 0 &&
    (await waitFor(call, async () => {
      const candidates = Date.now() - begin < LATE_PART ? [index] : [index, ...later]
      for (const at of candidates) {
        const step = steps[at]
        if (step ? await isThere(call, step) : isEnd() && (await showsNoSignIn(call))) return at
      }
      return undefined
    }))
  return found || index
}

async function act(
  call: PageCall,
  step: SkillStep,
  params: SkillValues,
  later: readonly SkillStep[],
): Promise<void> {
  if ('el' in step && step.isOwn)
    throw new RecordingError(
      `${describeTarget(step.el)}${besideWhat(step.el)} belongs to what the task had made at the recording, and today it has made another one`,
    )
  switch (step.t) {
    case 'key':
      await requireFilled(call, step)
      if (step.under && !(await ask(call, 'isUnder', step.under)))
        throw new Error(`the text is no longer under "${step.under.replaceAll('\n', ', ')}"`)
      return call.pressKey(step.key)
    case 'click':
      return click(call, step, params)
    case 'type':
      return type(call, step, params, later)
    case 'login':
      return fillLogin(call)
    case 'select':
      await findOnPage(call, step.el)
      await requireSameThing(call, step, params)
      if (await call.lendFocus(() => ask(call, 'choose', step.value))) return
      throw new Error(`the option "${step.value}" is not in ${describeTarget(step.el)}`)
    default:
      throw new Error('the step is of an unknown kind')
  }
}

/** Does a step in the page that is there. Fails with the reason when the page does not match it, or refuses it. */
export function runStep(
  call: PageCall,
  steps: readonly SkillStep[],
  index: number,
  params: SkillValues,
): Promise<void> {
  const step = steps[index]!
  const later = steps.slice(index + 1)
  const [next] = later
  const doIt = async () => {
    await act(call, step, params, later)
    if (isLeftFor(step, next)) await leaveField(call, step.t === 'type' && !next)
  }
  return goesOnFilling(step, next) ? doIt() : settleAfter(call, steps, index, doIt)
}
