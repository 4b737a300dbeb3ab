import { l, type StringId } from '../../localization/index.ts'
import { startRecord } from '../util/ipc.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** Made at the first use: a window's start would wait several milliseconds for it. */
let monthFormat: Intl.DateTimeFormat | undefined

/** The heading under which a list shows something of that time, in ms since 1970. */
export function formatRelativeDate(time: number): string {
  const now = Date.now()
  const age = now - time
  const sinceMidnight = now - new Date(now).setHours(0, 0, 0, 0)
  const headings = [
    [MINUTE, 'timeRangeJustNow'],
    [5 * MINUTE, 'timeRangeMinutes'],
    [HOUR, 'timeRangeHour'],
    [sinceMidnight, 'timeRangeToday'],
    [sinceMidnight + DAY, 'timeRangeYesterday'],
    [7 * DAY, 'timeRangeWeek'],
    [30 * DAY, 'timeRangeMonth'],
  ] as const satisfies [number, StringId][]
  const heading = age >= 0 ? headings.find(([oldest]) => age <= oldest) : undefined
  if (heading) return l(heading[1])
  monthFormat ??= new Intl.DateTimeFormat(startRecord.language, { month: 'long', year: 'numeric' })
  return monthFormat.format(time)
}
