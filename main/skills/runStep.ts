import { isWebAddress } from '../../ext/addresses.ts'
import type { TypingFault } from '../../messages/agent.ts'
import {
  SKILL_PAGE_SCRIPT,
  type SkillPageScript,
  type SkillStep,
  type SkillValues,
  type StepTarget,
  type TargetPlace,
  type TypeStep,
} from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageCall } from '../agent/tools/pageCall.ts'
import { fillSavedLogin, LOGIN_FILLED } from '../agent/tools/passwordTools.ts'
import { callInPage } from '../util/pageScript.ts'
import { askedName } from './steps.ts'
import { besideWhat, describeTarget } from './texts.ts'

const SETTLE_LIMIT = 8000
const FIND_LIMIT = 8000
const FIND_PAUSE = 400
/** For what scrolling to an element sets off. */
const SCROLL_PAUSE = 250

const TYPING_FAULTS: Record<TypingFault, string> = {
  gone: 'left the page',
  'no-text': 'takes no text',
  'no-focus': 'did not keep the focus',
  refused: 'did not accept the text',
}

async function ask<Name extends keyof SkillPageScript>(
  call: PageCall,
  name: Name,
  ...args: Parameters<SkillPageScript[Name]>
): Promise<ReturnType<SkillPageScript[Name]>> {
  const answer = await call.runInPage(callInPage('skills', `${SKILL_PAGE_SCRIPT}.${name}`, args))
  return answer as ReturnType<SkillPageScript[Name]>
}

/** The browser's own pages are never a skill's, whatever they have in common with it. */
const locate = async (call: PageCall, target: StepTarget) =>
  isWebAddress(call.page.url) ? ask(call, 'locate', target).catch(swallow) : undefined

/** Looks again and again until the page has what is looked for. */
async function waitFor<Found>(
  call: PageCall,
  look: () => Promise<Found | undefined>,
): Promise<Found | undefined> {
  for (const deadline = Date.now() + FIND_LIMIT; Date.now() < deadline; await call.sleep(FIND_PAUSE)) {
    const found = await look()
    if (found) return found
  }
  return undefined
}

const notFound = (target: StepTarget) =>
  new Error(`could not find ${describeTarget(target)}${besideWhat(target)} on the page`)

/** Waits for an element, and gives its place once it has come to rest. */
async function findOnPage(
  call: PageCall,
  target: StepTarget,
  isReady = (_place: TargetPlace) => true,
): Promise<TargetPlace> {
  const found = await waitFor(call, async () => {
    if (!(await locate(call, target))) return undefined
    await call.sleep(SCROLL_PAUSE)
    // One that has gone meanwhile has left its place to something else.
    const place = await locate(call, target)
    return place && isReady(place) ? place : undefined
  })
  if (found) return found
  throw notFound(target)
}

/** For what was found a moment ago. */
async function placeNow(call: PageCall, target: StepTarget): Promise<TargetPlace> {
  const place = await locate(call, target)
  if (place) return place
  throw notFound(target)
}

async function click(call: PageCall, target: StepTarget, on?: boolean): Promise<void> {
  const { isOn } = await findOnPage(call, target, ({ isCovered }) => !isCovered)
  // The site may have kept the user's choice, which a click would undo.
  if (on !== undefined && isOn === on) return
  await call.click(() => placeNow(call, target))
}

async function type(call: PageCall, step: TypeStep, params: SkillValues): Promise<void> {
  const name = askedName(step)
  if (name && !Object.hasOwn(params, name)) throw new Error(`no value given for "${name}"`)
  const { isCovered } = await findOnPage(call, step.el)
  // A field takes the focus without a click too.
  if (!isCovered) await call.click(() => placeNow(call, step.el))
  const text = (name ? params[name] : step.value) ?? ''
  const fault = await call.lendFocus(() => ask(call, 'type', text, step.sensitive === true))
  if (fault) throw new Error(`${describeTarget(step.el)} ${TYPING_FAULTS[fault]}`)
}

async function fillLogin(call: PageCall): Promise<void> {
  const hasForm = await waitFor(call, () => ask(call, 'hasLoginForm').catch(swallow))
  // The next step would send an empty form.
  if (!hasForm || (await fillSavedLogin(call)) !== LOGIN_FILLED) throw new Error('no saved login was filled')
}

/** Does one step in the page that is there. Fails with the reason when the page does not match it. */
export async function runStep(
  call: PageCall,
  step: Exclude<SkillStep, { t: 'navigate' }>,
  params: SkillValues,
): Promise<void> {
  await call.settle(SETTLE_LIMIT)
  switch (step.t) {
    case 'key':
      await call.pressKey(step.key)
      return call.settle()
    case 'click':
      await click(call, step.el, step.on)
      return call.settle()
    case 'type':
      return type(call, step, params)
    case 'login':
      return fillLogin(call)
    case 'select':
      await findOnPage(call, step.el)
      if (await ask(call, 'choose', step.value)) return
      throw new Error(`the option "${step.value}" is not in ${describeTarget(step.el)}`)
    default:
      throw new Error('the step is of an unknown kind')
  }
}
