import type { PageTexts, SkillStep, StepTarget } from '../../messages/skills.ts'
import { corvDescribe, isVisible, linesOf, ownText } from '../pageElements/describe.ts'
import { LAYER } from '../pageElements/surroundings.ts'
import { describeComponent } from './components.ts'
import { BANNER_ANSWER, isShown } from './dialogs.ts'
import { takeFilled } from './filled.ts'
import { noteSent, textsAbout } from './hits.ts'
import { describeRow } from './rows.ts'
import { heldSecrets } from './secrets.ts'
import { isOfOption, isTextField } from './targets.ts'

/** The web component that the last step was in. */
let lastComponent: Element | undefined
/** The banner about cookies that the last click has answered. */
let banner: Element | undefined

export const describe = (element: Element): StepTarget => ({
  ...corvDescribe(element),
  ...describeRow(element),
})

/** Any other question may be a part of the task, and its answer be missed. */
function bannerAround(control: Element): Element | undefined {
  let at: Element | null = control
  while (at && !(at.matches(LAYER) || /fixed|sticky/.test(getComputedStyle(at).position)))
    at = at.parentElement
  const answer = ownText(control) || (control.ariaLabel ?? '')
  // Also a layer that holds the whole page can have a link about cookies.
  const words = at && linesOf(at, each => !isVisible(each) || each.matches('a, button'))
  return at && BANNER_ANSWER.test(answer) && /cookie/i.test(`${answer} ${words}`) ? at : undefined
}

/** A link only leads on, and a box, a list or what opens one is a part of the filling in. */
const canSend = (step: SkillStep, clicked: Element | undefined) =>
  step.t === 'key' ||
  (step.t === 'click' &&
    clicked !== undefined &&
    !(isOfOption(clicked) || isTextField(clicked)) &&
    step.el.href === undefined &&
    step.on === undefined)

export function report(step: SkillStep & PageTexts, clicked?: Element): void {
  lastComponent = undefined
  if (step.t === 'key') noteSent()
  const pastBanner = banner && !isShown(banner) ? ({ pastBanner: true } as const) : {}
  banner = clicked && bannerAround(clicked)
  const filled = canSend(step, clicked) ? takeFilled() : []
  const told = {
    ...step,
    ...pastBanner,
    ...(filled.length > 0 && { filled }),
    ...(clicked && { about: textsAbout(clicked) }),
    secrets: heldSecrets(),
  }
  corvellaPage.send('skills:step', told)
}

/** For what only the agent can do again. */
export const reportForAgent = (el: StepTarget): void => report({ t: 'click', el, inComponent: true })

/** All that is done in one component is a single step. */
export function reportWithin(component: Element): void {
  if (component === lastComponent) return
  reportForAgent(describeComponent(component))
  lastComponent = component
}

export function forgetReports(): void {
  lastComponent = undefined
  banner = undefined
}
