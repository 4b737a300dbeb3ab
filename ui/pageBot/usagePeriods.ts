import { day } from '../../ext/clock/clock.ts'
import type { GroupUsage, UsageDay } from '../../messages/pageBot.ts'

export interface Period {
  name: string
  /** Days are compared as texts: "2030-01-31". */
  includes(date: string): boolean
}

export function periods(today: string): Period[] {
  const [year, month, date] = today.split('-').map(Number) as [number, number, number]
  const weekBegins = day(new Date(year, month - 1, date - 6).getTime())
  return [
    { name: 'Today', includes: each => each === today },
    { name: 'Last 7 days', includes: each => each >= weekBegins && each <= today },
    { name: 'This month', includes: each => each.startsWith(today.slice(0, 7)) },
    { name: 'All time', includes: () => true },
  ]
}

export function addUp({ days }: GroupUsage, includes: Period['includes']): UsageDay {
  const sum = { replies: 0, total: 0, cost_usd: 0 }
  for (const [date, { replies, total, cost_usd }] of Object.entries(days)) {
    if (!includes(date)) continue
    sum.replies += replies
    sum.total += total
    sum.cost_usd += cost_usd
  }
  return sum
}
