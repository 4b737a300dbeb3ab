import type { SkillStep, SkillValues, StepTarget } from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { PageCall } from '../agent/tools/pageCall.ts'
import { ask, FIND_PAUSE, LATE_PART, locate } from './inPage.ts'
import { isAskedFor, needsPage } from './searchHits.ts'
import { areSame, isAnother } from './told.ts'

type StepAtElement = SkillStep & { el: StepTarget }

/** What told whom a later step is about before the last text was typed, if its control was there. */
const aboutBefore = new WeakMap<PageView, readonly string[][]>()

const readAbout = async (call: PageCall, el: StepTarget, isWhole = false): Promise<string[][]> =>
  ((await locate(call, el)) && (await ask(call, 'about', isWhole).catch(swallow))) || []

/** To be called before a text is typed: it may bring what a later step is about. True when another element was located. */
export async function noteBefore(
  call: PageCall,
  later: readonly SkillStep[],
  params: SkillValues,
): Promise<boolean> {
  const found = later.find(
    (step): step is StepAtElement =>
      'el' in step && step.news !== undefined && isAnother(step.foundBy, params),
  )
  // A title that says what is asked for comes only with the search.
  const el = found?.lookups ? { ...found.el, group: '' } : found?.el
  aboutBefore.set(call.page, el ? await readAbout(call, el) : [])
  return el !== undefined
}

/** The answer to a search may be still on its way. */
async function isFound(call: PageCall, step: StepAtElement, params: SkillValues): Promise<boolean> {
  const before = aboutBefore.get(call.page) ?? []
  for (const begin = Date.now(); Date.now() - begin <= LATE_PART; await call.sleep(FIND_PAUSE))
    if (isAskedFor(step, before, await readAbout(call, step.el, needsPage(step)), params)) return true
  return false
}

/** The page's own controls stay where they are, whatever is asked for. What was found by it does not. */
export async function isSameThing(
  call: PageCall,
  step: StepAtElement,
  params: SkillValues,
): Promise<boolean> {
  const { el, foundBy, peers, isHit } = step
  if (!isAnother(foundBy, params)) return true
  // Where nobody is found, a page can show the nearest, or the one who was seen last.
  if (isHit && (await ask(call, 'leadsTo', el.href!).catch(swallow))) return false
  const now = peers && (await ask(call, 'peers', el).catch(swallow))
  return (!peers || (now ? areSame(peers, now) : false)) && isFound(call, step, params)
}
