import type { AwakeReason } from '../../messages/sleepingTabs.ts'

/** What became of the tabs, in the order in which they were looked at. */
export interface RunResult {
  slept: string[]
  kept: Map<string, AwakeReason>
  /** Another run was under way, so this one did nothing. */
  isRefused?: boolean
}

export interface Feedback {
  text: string
  error: boolean
}

/** Reasons that the user can do something about, told for one tab and for several. */
const REASONS: Partial<Record<AwakeReason, string>> = {
  'private tab': 'private tab',
  'pinned tab': 'pinned tab',
  'playing audio': 'playing audio',
  'split view pane': 'in split view',
  loading: 'still loading',
  'DevTools open': 'DevTools open',
  'unsaved input': 'unsaved input',
  'form result page': 'shows a form result',
  'used by a skill': 'a skill is using it',
  'selected meanwhile': 'selected meanwhile',
  error: 'page did not answer',
}

const SINGLE_REASONS: Partial<Record<AwakeReason, string>> = {
  gone: 'it was closed',
  'already asleep': 'it is already asleep',
  'internal page': 'browser pages do not sleep',
  'on screen': 'it is on screen',
  'recently used': 'it was used recently',
}

/** Each reason once, with how many tabs it keeps awake. */
function countReasons(reasons: readonly string[]): string {
  const counts = new Map<string, number>()
  for (const reason of reasons) counts.set(reason, (counts.get(reason) ?? 0) + 1)
  return [...counts].map(([reason, count]) => (count > 1 ? `${reason} x${count}` : reason)).join(', ')
}

export function describe({ slept, kept, isRefused }: RunResult, isSingle: boolean): Feedback {
  if (isRefused) {
    return { text: 'Tabs are already being put to sleep. Try again in a moment.', error: false }
  }
  if (isSingle) {
    if (slept.length > 0) return { text: 'Tab put to sleep. Click it to wake it.', error: false }
    const [reason = 'error'] = kept.values()
    const words = REASONS[reason] ?? SINGLE_REASONS[reason]
    return { text: `This tab was kept awake: ${words}.`, error: true }
  }
  const reasons = [...kept.values()].flatMap(reason => REASONS[reason] ?? [])
  const keptAwake = reasons.length > 0 ? ` (${reasons.length} kept awake: ${countReasons(reasons)})` : ''
  const done =
    slept.length > 0
      ? `Put ${slept.length} ${slept.length === 1 ? 'tab' : 'tabs'} to sleep`
      : 'No tabs could sleep'
  return { text: `${done}${keptAwake}.`, error: false }
}
