import { withoutNumbers } from '../../ext/cleanText.ts'
import { isRecord } from '../../messages/define.ts'
import type { PageDialog, Skill, SkillStep, SkillValues } from '../../messages/skills.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { isReady } from '../agent/config.ts'
import { emit, emitError, isRunning, type Run, runAlone } from '../agent/sessions.ts'
import { startTask } from '../agent/tasks.ts'
import { loadAnewInTab } from '../agent/tools/navigation.ts'
import { DialogError, PageCall, textOfDialog } from '../agent/tools/pageCall.ts'
import { beforeSelecting, NO_TAB, workingTabId } from '../agent/tools/selectedTab.ts'
import { uiRequest } from '../agent/uiRequest.ts'
import { onDialog, type ShownDialog } from '../page/pageDialogs.ts'
import { getTabIDFromWebContents, getView } from '../tabs/viewManager.ts'
import { messageOf } from '../util/errors.ts'
import { recordings, replaying } from './activity.ts'
import { PROGRESS_LIMIT } from './inPage.ts'
import {
  findStep,
  leavesText,
  OutcomeError,
  RecordingError,
  readAlerts,
  readDialogs,
  readNotices,
  runStep,
  settledAfter,
  toldBeside,
} from './runStep.ts'
import { ofToday } from './searchHits.ts'
import { announceSkills, skills } from './skillList.ts'
import { askedNames, goesOnFilling, mayDecline, withToday } from './steps.ts'
import { handoffPrompt, numberedStep, type StepFailure } from './texts.ts'
import { isUnfinished, Told } from './told.ts'

/** By then a message that goes by itself has gone. */
const PASSES = 5000
const PAUSE = 400
/** A page may ask only after a moment. */
const LATE_QUESTION = 2000
const LATE_TITLE = 3000

export interface ReplayFailure extends StepFailure {
  tabId: string
  /** By the user, or with the window. */
  isStopped: boolean
  /** All steps are done, but the page still works, or asks what it did not ask when they were recorded. */
  open?: PageDialog
  /** The page asked the user before it went on, and got a no or no answer. */
  dialog?: DialogError | undefined
}

export interface ReplayResult {
  failure: ReplayFailure | undefined
  /** The texts of the page's native alerts, and what it says at the end without asking anything. */
  says: string[]
}

interface ReplayOptions {
  /** By when the caller needs to hear what the page waits for, in ms since 1970. Later, the replay goes on as without it. */
  answerBy: number
  onStep(index: number): void
}

interface News {
  says: string[]
  open?: PageDialog | undefined
}

interface Alerts {
  texts: string[]
  isOver: boolean
}

/** What the page tells by itself until `isOver`. Many a toast has gone before the page comes to rest. */
function followAlerts(call: PageCall, earlier: readonly string[]): Alerts {
  const alerts: Alerts = { texts: [], isOver: false }
  const follow = async () => {
    for (; !alerts.isOver; await call.sleep(PAUSE)) {
      const shown = await readAlerts(call, earlier)
      // One that counts or is still being written tells nothing new.
      const isGone = (text: string) =>
        !shown.some(each => withoutNumbers(each).startsWith(withoutNumbers(text)))
      alerts.texts = [...alerts.texts.filter(isGone), ...shown]
    }
  }
  follow().catch(swallow)
  return alerts
}

/** What the page says or asks since the last step, but for what it told `earlier`. */
async function readNews(
  call: PageCall,
  told: Told,
  earlier: readonly string[],
  alerts: { texts: string[] },
  answerBy: number,
): Promise<News> {
  const begin = Date.now()
  const latestEnd = begin < answerBy ? answerBy : Number.POSITIVE_INFINITY
  let said = ''
  let changedAt = begin
  let busyAt = begin
  for (; ; await call.sleep(PAUSE)) {
    const news = (await readDialogs(call, earlier)).map(dialog =>
      // It may say something else today than at the recording.
      told.isUsualDialog(dialog) ? { ...dialog, isQuestion: false, isBusy: false } : dialog,
    )
    const says = news.map(({ text }) => text).join()
    const mayGoOn = Date.now() - begin < PROGRESS_LIMIT
    if (mayGoOn && news.some(dialog => dialog.isBusy)) busyAt = Date.now()
    if (mayGoOn && says !== said) changedAt = Date.now()
    said = says
    const isQuestion = news.some(dialog => dialog.isQuestion)
    const isOver = isQuestion
      ? Date.now() - Math.max(changedAt, busyAt) > PASSES
      : Date.now() - busyAt > LATE_QUESTION
    if (!isOver && Date.now() <= latestEnd) continue
    // What lies above the question says more.
    const last = news.at(-1)
    if (last && (isQuestion || last.isBusy)) return { says: alerts.texts, open: last }
    return { says: last ? [...alerts.texts, last.text] : alerts.texts }
  }
}

/** Whether the task has ended elsewhere than at the recording. Some pages change their title late, or blink. */
async function endsElsewhere(call: PageCall, told: Told, answerBy: number): Promise<boolean> {
  const begin = Date.now()
  for (let workedAt = begin; ; await call.sleep(PAUSE)) {
    const { title } = call.page
    if (isUnfinished(title)) workedAt = Date.now()
    else if (told.isUsualEnd(title)) return false
    if (Date.now() > Math.min(workedAt + LATE_TITLE, begin + PROGRESS_LIMIT, answerBy)) return true
  }
}

/** Does a step, and hears what the page tells since then beside what it told `earlier`. */
async function hearing<Result>(
  call: PageCall,
  told: Told,
  earlier: readonly string[],
  work: (alerts: Alerts) => Promise<Result>,
): Promise<Result> {
  const alerts = followAlerts(call, earlier)
  // What the step before has brought may stand for the same.
  for (const text of earlier) told.hear(text)
  told.latest = undefined
  try {
    return await work(alerts)
  } finally {
    alerts.isOver = true
  }
}

/** A link only leads on, and can do so below an old "Your last payment failed". */
const canSend = (step: SkillStep) => step.t === 'key' || (step.t === 'click' && step.el.href === undefined)

/**
 * Gives a notice that did not come at the recording: the site may have refused the step, and the next one would go on all the
 * same, and pay the full price.
 */
const runMiddleStep = (
  call: PageCall,
  told: Told,
  earlier: readonly string[],
  sends: boolean,
  doIt: () => Promise<void>,
): Promise<string | undefined> =>
  hearing(call, told, earlier, async alerts => {
    await doIt()
    // What is read below is newer.
    alerts.isOver = true
    for (const begin = Date.now(); ; await call.sleep(PAUSE)) {
      const shown = await readAlerts(call, earlier, sends)
      for (const text of [...alerts.texts, ...shown]) told.hear(text)
      if (!told.lacksWord || Date.now() - begin > LATE_QUESTION) return told.refusal(shown)
    }
  })

const runLastStep = (
  call: PageCall,
  told: Told,
  earlier: readonly string[],
  answerBy: number,
  doIt: () => Promise<void>,
): Promise<News> =>
  hearing(call, told, earlier, async alerts => {
    const before = await readNotices(call)
    // "Saved" can still stand there from the step before.
    const confirm = async () =>
      told.confirm((await readNotices(call)).filter(notice => !before.includes(notice)))
    await doIt()
    // Some notices are soon gone, and others come late.
    await confirm()
    const { open, says } = await readNews(call, told, earlier, alerts, answerBy)
    const repeated = await readAlerts(call, earlier, true)
    const news = new Set([...says, ...repeated].filter(text => told.hear(text)))
    await confirm()
    if (!open && ((await endsElsewhere(call, told, answerBy)) || (told.lacksWord && !told.latest)))
      news.add(call.page.title)
    return { open, says: [...news] }
  })

export const asValues = (sent: unknown): SkillValues =>
  Object.fromEntries(Object.entries(isRecord(sent) ? sent : {}).map(([name, value]) => [name, String(value)]))

/** The sentence about the values that a run lacks, if it lacks any. */
export function missingValues({ steps }: Skill, params: SkillValues): string | undefined {
  const missing = askedNames(steps).filter(name => !Object.hasOwn(params, name))
  return missing.length > 0 ? `This skill needs values for: ${missing.join(', ')}` : undefined
}

async function runSteps(
  { window, signal, emit }: Run,
  tabId: string,
  { name, steps }: Skill,
  params: SkillValues,
  { answerBy, onStep }: ReplayOptions,
  told: Told,
): Promise<ReplayFailure | undefined> {
  emit({ kind: 'action', label: `Skill "${name}": started` })
  const tell = (text: string) => {
    if (told.news.includes(text)) return
    told.news.push(text)
    emit({ kind: 'action', label: `The page says: "${text}"` })
  }
  let open: PageDialog | undefined
  /** What the page told before the step, or before the first of the texts that it is one of. */
  let earlier: string[] = []
  for (let index = 0; index < steps.length; ) {
    const step = steps[index]!
    try {
      signal.throwIfAborted()
      const page = getView(tabId)
      if (!page) throw new Error('The tab was closed.')
      emit({ kind: 'action', label: numberedStep(step, index) })
      onStep(index)
      told.begin(step)
      const work = async (call: PageCall) => {
        if (step.t === 'navigate') {
          // A form can be filled in only with what its scripts ask for.
          await settledAfter(call, () => loadAnewInTab(window, tabId, call, withToday(step.url)))
          return index + 1
        }
        const isEnd = () => told.isKnownEnd(call.page.title)
        const ready = await findStep(call, steps, index, isEnd)
        if (ready !== index) {
          emit({ kind: 'action', label: 'There was nothing to do' })
          return ready
        }
        const next = steps[index + 1]
        const doIt = () => runStep(call, steps, index, params)
        if (!goesOnFilling(steps[index - 1], step)) earlier = await toldBeside(call, step)
        if (!next) {
          const news = await runLastStep(call, told, earlier, answerBy, doIt)
          open = news.open
          news.says.forEach(tell)
          if (!open && (await leavesText(call, steps, params))) tell(call.page.title)
          return index + 1
        }
        const refusal = goesOnFilling(step, next)
          ? await doIt().then(() => told.refusal())
          : await runMiddleStep(call, told, earlier, canSend(step), doIt)
        if (refusal) {
          tell(refusal)
          throw new OutcomeError(
            'after this step, which may be done, the page says something else than at the recording',
          )
        }
        return index + 1
      }
      // A click that brings "Are you sure?" has worked, and the agent must not be told to make it again. What only looks
      // at the page passes over that question, or fails on it, so the answer is awaited at the end, too.
      const workAndWait = (call: PageCall) => work(call).finally(() => call.sleep(0))
      index = await PageCall.run(page, workAndWait, {
        signal,
        answerBy,
        mayDecline: question => mayDecline(step, question),
      })
    } catch (error) {
      // It goes on in the middle of other sentences.
      const sentence = messageOf(error).replace(/\.$/, '')
      const dialog = error instanceof DialogError ? error : undefined
      return {
        failedAt: index,
        error: sentence,
        isOfRecording: error instanceof RecordingError,
        isCarriedOut: error instanceof OutcomeError,
        tabId,
        isStopped: signal.aborted,
        dialog,
      }
    }
  }
  if (!open) return undefined
  const error = `after this step, the page ${open.isBusy ? 'still works' : 'asks'}: "${open.text}"`
  return { failedAt: steps.length - 1, error, tabId, isStopped: false, open }
}

/**
 * Runs all steps as the window's one task, in the tab that is selected now, wherever the user goes meanwhile. Ends with
 * the first step that fails.
 */
export async function replaySkill(
  window: NativeWindow,
  skill: Skill,
  params: SkillValues,
  options: ReplayOptions = { answerBy: Number.POSITIVE_INFINITY, onStep: () => {} },
): Promise<ReplayResult> {
  if (isRunning(window)) throw new Error('The agent is already working in this window.')
  const tabId = workingTabId({ window })
  const page = tabId === undefined ? undefined : getView(tabId)
  if (tabId === undefined || !page || window.isClosed) throw new Error(NO_TAB)
  let failure: ReplayFailure | undefined
  const today = { ...skill, steps: skill.steps.map(step => ofToday(step, params)) }
  const told = new Told(today.steps, params)
  await runAlone(
    window,
    async run => {
      run.begin()
      replaying.set(window, tabId)
      // Behind another tab the page would stop drawing what the next step waits for.
      const release = await page.remote.keepDrawn().catch(swallow)
      const onShown = (dialog: ShownDialog, isDeclined: boolean, asking: PageView) => {
        const isAlert = dialog.type === 'alert'
        const text = textOfDialog(dialog)
        // A silenced page may say the same for ever.
        if (isDeclined || (isAlert && (told.news.includes(text) || !told.hear(dialog.message)))) return
        // Nobody waits for the answer to what a page asks that this one has opened.
        if (isAlert || asking !== page) told.news.push(text)
        // The user may be in another tab.
        const tabId = getTabIDFromWebContents(asking)
        run.emit({ kind: 'action', label: `The page ${isAlert ? 'says' : 'asks'}: "${text}"`, tabId })
      }
      const stopListening = onDialog(page, onShown, { withOpened: true })
      failure = await runSteps(run, tabId, today, params, options, told)
      stopListening()
      release?.()
      replaying.delete(window)
    },
    // The agent knows nothing of it, and could not carry on.
    'Stopped.',
  )
  return { failure, says: told.news }
}

export const noteResult = ({ id }: Skill, lastResult: string): Promise<void> =>
  skills.note(id, { lastRun: Date.now(), lastResult })

/** "Saved" and "Your card was declined" look alike to a program. */
export const resultOf = (says: readonly string[]): string =>
  says.length > 0 ? 'all steps ran, and the page said something' : 'ok'

/** The same for the user, who has the page before them. */
export const endOf = (says: readonly string[]): string =>
  says.length > 0 ? 'all steps ran, see what the page says' : 'done'

/**
 * The agent works in the selected tab, and never on what the user has just declined. While a question waits, the step may
 * be half done, and would be done twice.
 */
async function selectForAgent(
  window: NativeWindow,
  { tabId, isStopped, dialog }: ReplayFailure,
): Promise<boolean> {
  if (isStopped || dialog || !getView(tabId) || !(await isReady())) return false
  if (workingTabId({ window }) === tabId) return true
  await beforeSelecting(window)
  return (await uiRequest(window, 'switch-tab', { id: tabId }).catch(swallow)) === true
}

/** Replays a skill, and has the agent finish what no longer matches the page. True when every step ran. */
export async function runSkillInWindow(
  window: NativeWindow,
  skill: Skill,
  params: SkillValues,
  { attended }: { attended: boolean },
): Promise<boolean> {
  if (!attended && !skill.unattended) {
    throw new Error(
      `The skill "${skill.name}" may only run while you watch. Turn on "Allow running without me" for it in Corvella (agent panel > Skills).`,
    )
  }
  const missing = missingValues(skill, params)
  if (missing) throw new Error(missing)

  const { failure, says } = await replaySkill(window, skill, params)
  if (!failure) {
    await noteResult(skill, resultOf(says)).then(announceSkills)
    emit(window, { kind: 'action', label: `Skill "${skill.name}": ${endOf(says)}` })
    return true
  }
  if (failure.open) {
    await noteResult(skill, failure.open.isBusy ? 'the page still works' : 'the page asks something').then(
      announceSkills,
    )
    emit(window, { kind: 'action', label: `Skill "${skill.name}": ${failure.error}` })
    return false
  }
  const number = failure.failedAt + 1
  const title = `Skill "${skill.name}"`
  const isHandedOver = await selectForAgent(window, failure)
  await noteResult(skill, `${isHandedOver ? 'handed to agent' : 'stopped'} at step ${number}`).then(
    announceSkills,
  )
  if (isHandedOver) {
    const fault = failure.isOfRecording ? "can't be replayed" : 'did not match the page'
    const message = `Step ${number} ${fault} (${failure.error}). The agent is taking over.`
    emitError(window, { title, message, retry: false })
    startTask(window, handoffPrompt(skill, failure, params))
  } else if (!failure.isStopped) {
    const message = `The skill stopped at step ${number} (${failure.error}).`
    emitError(window, { title, message, retry: false })
  }
  return false
}

export function runFromPanel(
  window: NativeWindow,
  request: { id: string; params: unknown } | undefined,
): Promise<boolean> {
  if (!request) throw new Error('Not allowed')
  const skill = skills.find(request.id)
  if (!skill) throw new Error('That skill no longer exists.')
  if (recordings.has(window)) throw new Error('Stop recording first.')
  return runSkillInWindow(window, skill, asValues(request.params), { attended: true })
}
