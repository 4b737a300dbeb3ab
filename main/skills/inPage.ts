import { isWebAddress } from '../../ext/addresses.ts'
import {
  SKILL_PAGE_SCRIPT,
  type SkillPageScript,
  type StepTarget,
  type TargetPlace,
} from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageCall } from '../agent/tools/pageCall.ts'
import { callAgainInPage } from '../util/pageScript.ts'
import { besideWhat, describeTarget } from './texts.ts'

const FIND_LIMIT = 8000
export const FIND_PAUSE = 400
/** For an export or a build, as long as the page goes on telling how far it is. */
export const PROGRESS_LIMIT = 60_000
const PROGRESS_PAUSE = 2000
/** A form or a notice may be drawn after the rest of its page. */
export const LATE_PART = 3000
/** For what scrolling to an element sets off. */
const SCROLL_PAUSE = 250

export async function ask<Name extends keyof SkillPageScript>(
  call: PageCall,
  name: Name,
  ...args: Parameters<SkillPageScript[Name]>
): Promise<ReturnType<SkillPageScript[Name]>> {
  const answer = await callAgainInPage(call, 'skills', `${SKILL_PAGE_SCRIPT}.${name}`, args)
  return answer as ReturnType<SkillPageScript[Name]>
}

/** The browser's own pages are never a skill's, whatever they have in common with it. */
export const locate = async (call: PageCall, target: StepTarget) =>
  isWebAddress(call.page.url) ? ask(call, 'locate', target).catch(swallow) : undefined

/** Looks again and again until the page has what is looked for. */
export async function waitFor<Found>(
  call: PageCall,
  look: () => Promise<Found | undefined>,
): Promise<Found | undefined> {
  for (const begin = Date.now(); ; ) {
    const found = await look()
    if (found) return found
    const waited = Date.now() - begin
    const isLong = waited > FIND_LIMIT
    if (isLong && (waited > PROGRESS_LIMIT || !(await ask(call, 'hasChanged').catch(swallow))))
      return undefined
    await call.sleep(isLong ? PROGRESS_PAUSE : FIND_PAUSE)
  }
}

const notFound = (target: StepTarget) =>
  new Error(`could not find ${describeTarget(target)}${besideWhat(target)} on the page`)

/** Waits for an element, and gives its place once it has come to rest. */
export async function findOnPage(
  call: PageCall,
  target: StepTarget,
  isReady = (_place: TargetPlace) => true,
): Promise<TargetPlace> {
  let pointedAt = ''
  const found = await waitFor(call, async () => {
    if (!(await locate(call, target))) {
      // Some menus, and the buttons of some rows, are there only under the mouse.
      const around = await ask(call, 'locateHidden', target).catch(swallow)
      const isNew = around && JSON.stringify(around) !== pointedAt
      pointedAt = JSON.stringify(around)
      if (isNew) await call.pointAt(async () => around)
      return undefined
    }
    await call.sleep(SCROLL_PAUSE)
    // One that has gone meanwhile has left its place to something else.
    const place = await locate(call, target)
    return place && isReady(place) ? place : undefined
  })
  if (found) return found
  throw notFound(target)
}

/** For what was found a moment ago. */
export async function placeNow(call: PageCall, target: StepTarget): Promise<TargetPlace> {
  const place = await locate(call, target)
  if (place) return place
  throw notFound(target)
}
