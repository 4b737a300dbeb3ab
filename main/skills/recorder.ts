import { setTimeout as sleep } from 'node:timers/promises'
import { isWebAddress } from '../../ext/addresses.ts'
import {
  type PageTexts,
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
import { PROGRESS_LIMIT } from './inPage.ts'
import { kindOfNews } from './searchHits.ts'
import { withoutSecrets } from './secrets.ts'
import { addStep, cleanStep, lastText, noteAnswer, textOf, withoutToday } from './steps.ts'
import { describeStep, reviewEntry } from './texts.ts'
import { isUnfinished } from './told.ts'

/** A frame that hangs must not keep the review away. */
const LAST_WORDS_LIMIT = 1000
/** The dialog that the last click has answered, and the page's title, can wait for the site's server. */
const ENDS_WITHIN = 3000
const PAUSE = 200
/** A toast is there for longer. */
const TOAST_PAUSE = 700
const MAX_TOLD = 10
const MAX_SECRETS = 500
/** No page's text is recorded at greater length. */
const SECRET_LENGTH = 300

/** What the user does beside the agent or a connected app may build on its steps, which a replay lacks. */
const isBusy = () => isAnyRunning() || bridgeState.busy > 0

function tell(step: SkillStep, text: string): void {
  const { says = [] } = step
  if (says.length < MAX_TOLD && !says.includes(text)) step.says = [...says, text]
}

/** Notes what the page tells on the step that has brought it. */
async function noteAlerts(recording: Recording): Promise<void> {
  const last = recording.steps.at(-1)
  const shown = await ask(recording.page, 'shownAlerts')
  if (!last || !shown || recording.stage === 'left') return
  for (const text of shown) if (!recording.alerts.includes(text)) tell(last, text)
  recording.alerts = shown
}

/** Notes what the last click has brought in the midst of the page: without it, the site may have refused that click. */
async function noteNotices({ page, steps }: Recording): Promise<void> {
  const last = steps.at(-1)
  const before = last?.about?.at(-1)?.join(' ')
  if (!last || before === undefined) return
  const shown = (await ask(page, 'shownNotices')) ?? []
  for (const text of shown) if (!before.includes(text.toLowerCase())) tell(last, text)
}

/** The user may stop only once a toast has gone. */
async function followAlerts(window: NativeWindow, recording: Recording): Promise<void> {
  for (; recordings.get(window) === recording; await sleep(TOAST_PAUSE)) await noteAlerts(recording)
}

function record(window: NativeWindow, step: SkillStep): void {
  const recording = recordings.get(window)
  if (!recording) return
  const { steps, stage, secrets } = recording
  const isPart = stage === 'runs' || (stage === 'finishes' && step.t === 'type')
  if (!isPart) recording.stage = 'left'
  if (!isPart || !addStep(steps, step)) return
  recording.steppedAt = Date.now()
  const label = withoutSecrets([step], secrets).map(describeStep).join()
  window.send('skills:event', { kind: 'recorded', count: steps.length, label })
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
  const recording: Recording = {
    page,
    steps,
    steppedAt: 0,
    stage: 'runs',
    alerts: [],
    secrets: new Set(),
    end,
  }
  recordings.set(window, recording)
  page.setFrameFlag('skills:recording', true)
  window.once('closed', end)
  record(window, first)
  followAlerts(window, recording).catch(swallow)
}

/** The last text that was typed in each page, and what that said before. */
const lastTyped = new WeakMap<PageView, { text: string; said: string }>()

function followText(page: PageView, step: SkillStep, said: unknown): void {
  const news = kindOfNews(step.about, lastTyped.get(page))
  if (news !== undefined) step.news = news
  if (step.t === 'type' && typeof said === 'string') lastTyped.set(page, { text: step.value ?? '', said })
}

function noteSecrets({ secrets }: Recording, sent: unknown): void {
  for (const secret of Array.isArray(sent) ? sent : [])
    if (secrets.size < MAX_SECRETS) secrets.add(textOf(secret, SECRET_LENGTH))
}

/** The sender is a process that runs strangers' code: it opens no address, and names no value. */
export function takeReport(report: unknown, page: PageView): void {
  const step = cleanStep(report)
  if (!step || step.t === 'navigate') return
  const { said, secrets } = report as PageTexts
  for (const window of windowsRecording(page)) noteSecrets(recordings.get(window)!, secrets)
  if (isBusy()) return
  followText(page, step, said)
  for (const window of windowsRecording(page)) record(window, step)
}

export function takeAddress(url: unknown, window: NativeWindow): void {
  const isRecordedTab = recordings.get(window)?.page === selectedPage({ window })
  const step = isWebAddress(url) && cleanStep({ t: 'navigate', url: withoutToday(url) })
  if (step && isRecordedTab && !isBusy()) record(window, step)
}

function ask<Name extends 'leftDialogs' | 'shownAlerts' | 'shownNotices' | 'showsSignIn' | 'textIn'>(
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
  const isOver = () => recording.stage === 'left' || page.isDestroyed || recordings.get(window) !== recording
  // The task can have gone on in another tab, where no replay follows.
  const shown = selectedPage({ window }) ?? page
  const text = lastText(steps)
  const readEnd = async () => ({
    dialogs: (await ask(page, 'leftDialogs')) ?? [],
    title: shown.title,
    keepsLogin: await ask(page, 'showsSignIn'),
    takesText: text && (await ask(page, 'textIn', text.el)) === '',
  })
  let end = await readEnd()
  for (let workedAt = recording.steppedAt; !isOver() && Date.now() - workedAt < ENDS_WITHIN; ) {
    await sleep(PAUSE)
    const now = await readEnd()
    // What the user does next changes the page, too.
    if (!isOver()) end = now
    const mayWork = Date.now() - recording.steppedAt < PROGRESS_LIMIT
    if (mayWork && isUnfinished(now.title)) workedAt = Date.now()
  }
  await noteAlerts(recording)
  await noteNotices(recording)
  if (recordings.get(window) !== recording) return null
  const last = steps.at(-1)!
  if (end.dialogs.length > 0) last.leaves = end.dialogs.map(({ answers }) => answers)
  for (const { text } of end.dialogs) tell(last, text)
  last.endsAs = end.title
  if (end.takesText) last.takesText = true
  if (end.keepsLogin) last.keepsLogin = true
  recording.end()
  return withoutSecrets(steps, recording.secrets).map(reviewEntry)
}
