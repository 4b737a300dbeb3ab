import { setTimeout as sleep } from 'node:timers/promises'
import { isWebAddress } from '../../ext/addresses.ts'
import {
  type ReviewEntry,
  SKILL_PAGE_SCRIPT,
  type SkillPageScript,
  type SkillStep,
} from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { isAnyRunning } from '../agent/sessions.ts'
import { ISOLATED_WORLD } from '../agent/tools/pageCall.ts'
import { selectedPage } from '../agent/tools/selectedTab.ts'
import { bridgeState } from '../bridge/state.ts'
import { isOfScript, onDialog } from '../page/pageDialogs.ts'
import { callInPage } from '../util/pageScript.ts'
import { type Recording, recordings } from './activity.ts'
import { PROGRESS_LIMIT } from './runStep.ts'
import { addStep, cleanStep, fieldName, noteAnswer, withoutToday } from './steps.ts'
import { describeStep, reviewEntry } from './texts.ts'

/** A frame that hangs must not keep the review away. */
const LAST_WORDS_LIMIT = 1000
/** The dialog that the last click has answered, and the page's title, can wait for the site's server. */
const ENDS_WITHIN = 3000
const PAUSE = 200
/** A toast is there for longer, and comes sooner. */
const TOAST_PAUSE = 1000
const TOAST_LIMIT = 5000
const MAX_TOLD = 10

/** What the user does beside the agent or a connected app may build on its steps, which a replay lacks. */
const isBusy = () => isAnyRunning() || bridgeState.busy > 0

function tell(step: SkillStep, text: string): void {
  const { says = [] } = step
  if (says.length < MAX_TOLD && !says.includes(text)) step.says = [...says, text]
}

/** The user may stop only once a toast has gone. */
async function followAlerts(recording: Recording, step: SkillStep): Promise<void> {
  const isLatest = () => recording.steps.at(-1) === step && [...recordings.values()].includes(recording)
  for (const begin = Date.now(); isLatest() && Date.now() - begin < TOAST_LIMIT; await sleep(TOAST_PAUSE))
    for (const text of (await ask(recording.page, 'readAlerts', [])) ?? []) tell(step, text)
}

function record(window: NativeWindow, step: SkillStep): void {
  const recording = recordings.get(window)
  if (!recording) return
  const { steps, stage } = recording
  const isPart = stage === 'runs' || (stage === 'finishes' && step.t === 'type')
  if (!isPart) recording.stage = 'left'
  if (!isPart || !addStep(steps, step)) return
  recording.steppedAt = Date.now()
  followAlerts(recording, step).catch(swallow)
  window.send('skills:event', { kind: 'recorded', count: steps.length, label: describeStep(step) })
}

/** Notes on the step that has brought it what the page's script tells, or asks in vain. */
const followAnswers = (page: PageView, steps: SkillStep[]) =>
  onDialog(
    page,
    (dialog, isDeclined) => {
      const last = steps.at(-1)
      if (last && isOfScript(dialog)) noteAnswer(last, dialog.message, isDeclined)
      if (last && dialog.type === 'alert') tell(last, dialog.message)
    },
    { works: false },
  )

const windowsRecording = (page: PageView) =>
  [...recordings].filter(([, recording]) => recording.page === page).map(([window]) => window)

export function startRecording(window: NativeWindow): void {
  if (recordings.has(window)) return
  const page = selectedPage({ window })
  if (!page) throw new Error('Open the page where the task starts first.')
  const first = cleanStep({ t: 'navigate', url: withoutToday(page.url) })
  if (!first) throw new Error('Open the web page where the task starts first, then record.')

  const steps: SkillStep[] = []
  const stopListening = followAnswers(page, steps)
  const end = () => {
    stopListening()
    recordings.delete(window)
    window.off('closed', end)
    if (windowsRecording(page).length === 0) page.setFrameFlag('skills:recording', false)
  }
  recordings.set(window, { page, steps, steppedAt: 0, stage: 'runs', end })
  page.setFrameFlag('skills:recording', true)
  window.once('closed', end)
  record(window, first)
}

/** The sender is a process that runs strangers' code: it opens no address, and names no value. */
export function takeReport(report: unknown, page: PageView): void {
  const step = cleanStep(report)
  if (!step || step.t === 'navigate' || isBusy()) return
  if (step.t === 'type' && step.sensitive) step.param = fieldName(step.el) || 'Code'
  for (const window of windowsRecording(page)) record(window, step)
}

export function takeAddress(url: unknown, window: NativeWindow): void {
  const isRecordedTab = recordings.get(window)?.page === selectedPage({ window })
  const step = isWebAddress(url) && cleanStep({ t: 'navigate', url: withoutToday(url) })
  if (step && isRecordedTab && !isBusy()) record(window, step)
}

function ask<Name extends 'shownAnswers' | 'lastingTitle' | 'readAlerts'>(
  page: PageView,
  name: Name,
  ...args: Parameters<SkillPageScript[Name]>
) {
  const script = callInPage('skills', `${SKILL_PAGE_SCRIPT}.${name}`, args)
  const reading = page.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, script).catch(swallow)
  return withinLimit(reading as Promise<ReturnType<SkillPageScript[Name]> | undefined>, LAST_WORDS_LIMIT)
}

export async function stopRecording(window: NativeWindow): Promise<ReviewEntry[] | null> {
  const recording = recordings.get(window)
  if (!recording) return null
  const { page, steps } = recording
  recording.stage = 'finishes'
  await withinLimit(page.askFrames('finishWriting').catch(swallow), LAST_WORDS_LIMIT)
  if (recording.stage === 'finishes') recording.stage = 'ends'
  const readEnd = () => Promise.all([ask(page, 'shownAnswers'), ask(page, 'lastingTitle')])
  const isOver = () => recording.stage === 'left' || page.isDestroyed || recordings.get(window) !== recording
  let [leaves, title] = await readEnd()
  while (!isOver() && Date.now() - recording.steppedAt < (title === null ? PROGRESS_LIMIT : ENDS_WITHIN)) {
    await sleep(PAUSE)
    // What the user does next changes the page, too.
    if (!isOver()) [leaves, title] = await readEnd()
  }
  if (recordings.get(window) !== recording) return null
  const last = steps.at(-1)
  if (last && leaves?.length) last.leaves = leaves
  // One that still works is no end.
  if (last && title !== undefined) last.endsAs = title ?? ''
  recording.end()
  return steps.map(reviewEntry)
}
