import { isRecord } from '../../messages/define.ts'
import type { SkillSummary, SkillValues } from '../../messages/skills.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { emit } from '../agent/sessions.ts'
import { aboutDialog, type DialogError } from '../agent/tools/pageCall.ts'
import { wrapUntrusted } from '../agent/untrusted.ts'
import { dialogOf } from '../page/pageDialogs.ts'
import { getView } from '../tabs/viewManager.ts'
import { recordings } from './activity.ts'
import { asValues, endOf, missingValues, noteResult, replaySkill, resultOf } from './replay.ts'
import { announceSkills, listSkills, skills } from './skillList.ts'
import { notTwice, stepToDo } from './texts.ts'

/** For the steps, and for the user's answer to what the page asks. */
const LEAST_TIME = 30_000

/** For what ends by `answerBy`, and is told. */
const LAST_MOMENT = 5000

const TOO_LATE =
  'The skill was not started: the user has only just allowed this app to use Corvella, and your request would end too soon. Run the skill again now.'

const GOES_ON =
  'It goes on by itself: do not run it again, and do none of its steps. Read the page in a while to see how it ends.'

const block = ({ name, unattended, params, steps }: SkillSummary) => [
  `- ${name}${unattended ? '' : ' (runs only while the user watches: run_skill will refuse it)'}`,
  ...(params.length > 0 ? [`  needs: ${params.join(', ')}`] : []),
  `  steps: ${steps.join(' / ')}`,
]

export const listForApp = (): string =>
  listSkills().flatMap(block).join('\n') ||
  'No skills recorded yet. The user records them in Corvella: agent panel > Skills > Record.'

function parseValues(json: string): SkillValues {
  let values: unknown
  try {
    values = JSON.parse(json || '{}')
  } catch {
    throw new Error('params_json is not valid JSON.')
  }
  if (!isRecord(values)) throw new Error('params_json must be a JSON object.')
  return asValues(values)
}

const DECLINED =
  'The skill ended there. Do not do this step, or what the page asks about, by other means without asking them.'
const UNANSWERED =
  'The skill ended there. If they accept, this step is done: read the page, and go on with the next one. If they decline, do not do it by other means without asking them.'

const STOPPED = 'Stopped by the user.'
const STILL_OPEN =
  'If they accept it, the step is done all the same: read the page before you say what was done.'

const aboutAnswer = (stopped: string, { dialog, isDeclined }: DialogError) =>
  isDeclined
    ? aboutDialog(`${stopped}: the user declined the page's dialog`, dialog, DECLINED)
    : `${aboutDialog(`${stopped}: the page shows a dialog`, dialog)}\n${UNANSWERED}`

/** The app is an agent itself: it gets the steps that remain, and finishes them. */
export async function runForApp(
  window: NativeWindow,
  wanted: string,
  json: string,
  answerBy: number,
): Promise<string> {
  const named = skills.all().filter(each => each.name.toLowerCase() === wanted.trim().toLowerCase())
  const [skill] = named
  if (!skill) throw new Error(`No skill named "${wanted}". Use list_skills.`)
  if (named.length > 1)
    throw new Error(
      `The user has ${named.length} skills named "${skill.name}". Ask them to rename or delete one.`,
    )
  const { name, steps } = skill
  if (!skill.unattended) {
    throw new Error(
      `The skill "${name}" may only run while the user watches. Ask the user to run it from Corvella, or to turn on "Allow running without me" for it.`,
    )
  }
  if (recordings.has(window))
    throw new Error('The user is recording a skill in Corvella right now. Try again later.')
  const params = parseValues(json)
  const missing = missingValues(skill, params)
  if (missing) throw new Error(`${missing}. Pass them in params_json.`)

  if (answerBy - Date.now() < LEAST_TIME) throw new Error(TOO_LATE)
  let at = 0
  const onStep = (index: number) => {
    at = index
  }
  const replay = replaySkill(window, skill, params, { answerBy, onStep }).then(async ended => {
    const { failure, says } = ended
    const stopped = failure && `stopped at step ${failure.failedAt + 1}`
    await noteResult(skill, stopped ? `${stopped} (connected app)` : resultOf(says)).then(announceSkills)
    const why = failure?.isStopped ? '' : ` (${failure?.error})`
    const end = stopped ? stopped + why : endOf(says)
    emit(window, { kind: 'action', label: `Skill "${name}": ${end}` })
    return ended
  })
  const timeLeft = answerBy + LAST_MOMENT - Date.now()
  const ended = await (Number.isFinite(timeLeft) ? withinLimit(replay, timeLeft) : replay)
  if (!ended) return `Skill "${name}" still runs, at step ${at + 1} of ${steps.length}. ${GOES_ON}`
  const { failure, says } = ended
  if (!failure) {
    if (says.length === 0) return `Skill "${name}" finished all ${steps.length} steps.`
    const ran = `Skill "${name}" ran all ${steps.length} steps. Whether they have worked, see by what the page says:`
    return `${ran}\n${wrapUntrusted(undefined, says.join('\n'))}`
  }
  if (failure.isStopped) {
    const page = getView(failure.tabId)
    const open = page && dialogOf(page)
    throw new Error(
      open ? aboutDialog(`${STOPPED} The page still shows a dialog`, open, STILL_OPEN) : STOPPED,
    )
  }
  const stoppedAt = `Skill "${name}" stopped at step ${failure.failedAt + 1} of ${steps.length}`
  if (failure.dialog) return aboutAnswer(stoppedAt, failure.dialog)
  if (failure.open) {
    const { text, isBusy } = failure.open
    return [
      `${stoppedAt}: after this step, the page ${isBusy ? 'still works' : 'asks'}:`,
      wrapUntrusted(undefined, [...says, text].join('\n')),
      isBusy
        ? 'Do not repeat the step. Read the page in a while to see how it ends.'
        : 'Read the page, and ask the user before you answer.',
    ].join('\n')
  }
  const remaining = steps.map(stepToDo).slice(failure.failedAt + (failure.isCarriedOut ? 1 : 0))
  return [
    `${stoppedAt}: ${failure.error}.`,
    ...(says.length > 0 ? [wrapUntrusted(undefined, says.join('\n'))] : []),
    ...(failure.isCarriedOut ? [notTwice(failure.failedAt)] : []),
    ...(remaining.length > 0 ? ['Remaining steps:', ...remaining] : ['No other step remains.']),
    'Finish the task with the browser tools (read_page first), and ask the user before submitting, paying or sending anything.',
  ].join('\n')
}
