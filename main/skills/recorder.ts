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
import { recordings } from './activity.ts'
import { addStep, cleanStep, fieldName, noteAnswer, withoutToday } from './steps.ts'
import { describeStep, reviewEntry } from './texts.ts'

/** A frame that hangs must not keep the review away. */
const LAST_WORDS_LIMIT = 1000
/** The dialog that the last click has answered, and the page's title, can wait for the site's server. */
const ENDS_WITHIN = 3000
const PAUSE = 200

/** What the user does beside the agent or a connected app may build on its steps, which a replay lacks. */
const isBusy = () => isAnyRunning() || bridgeState.busy > 0

function record(window: NativeWindow, step: SkillStep): void {
  const recording = recordings.get(window)
  if (!recording || !addStep(recording.steps, step)) return
  const { steps } = recording
  Object.assign(recording, { steppedAt: Date.now(), title: recording.page.title })
  window.send('skills:event', { kind: 'recorded', count: steps.length, label: describeStep(step) })
}

/** Notes the user's no on the step that has brought the question. */
const followAnswers = (page: PageView, steps: SkillStep[]) =>
  onDialog(
    page,
    (dialog, isDeclined) => {
      const last = steps.at(-1)
      if (last && isOfScript(dialog)) noteAnswer(last, dialog.message, isDeclined)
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
    page.off('destroyed', end)
    window.off('closed', end)
    if (windowsRecording(page).length === 0) page.setFrameFlag('skills:recording', false)
  }
  recordings.set(window, { page, steps, steppedAt: 0, title: '', end })
  page.once('destroyed', end).setFrameFlag('skills:recording', true)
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

function ask<Name extends 'shownAnswers' | 'lastingTitle'>(page: PageView, name: Name) {
  const script = callInPage('skills', `${SKILL_PAGE_SCRIPT}.${name}`)
  const reading = page.executeJavaScriptInIsolatedWorld(ISOLATED_WORLD, script).catch(swallow)
  return withinLimit(reading as Promise<ReturnType<SkillPageScript[Name]> | undefined>, LAST_WORDS_LIMIT)
}

const shownAnswers = async (page: PageView) => (await ask(page, 'shownAnswers')) ?? []

export async function stopRecording(window: NativeWindow): Promise<ReviewEntry[] | null> {
  const recording = recordings.get(window)
  if (!recording) return null
  const { page, steps } = recording
  await withinLimit(page.askFrames('finishWriting').catch(swallow), LAST_WORDS_LIMIT)
  let leaves = await shownAnswers(page)
  const mayChange = () => leaves.length > 0 || page.isLoading() || page.title === recording.title
  while (mayChange() && Date.now() - recording.steppedAt < ENDS_WITHIN) {
    await sleep(PAUSE)
    leaves = await shownAnswers(page)
  }
  const title = await ask(page, 'lastingTitle')
  if (recordings.get(window) !== recording) return null
  const last = steps.at(-1)
  if (last && leaves.length > 0) last.leaves = leaves
  if (last && title !== undefined) last.endsAs = title
  recording.end()
  return steps.map(reviewEntry)
}
