import { day } from '../../ext/clock/clock.ts'
import type { BotStatus, GroupUsage } from '../../messages/pageBot.ts'
import { make } from '../elements/make.ts'
import { startRecord } from '../util/ipc.ts'
import { count } from '../util/plural.ts'
import type { Draft } from './draft.ts'
import { addUp, type Period, periods } from './usagePeriods.ts'

const HEADINGS = ['', 'AI replies', 'Est. cost', 'Avg per reply', 'Avg tokens']

const pesos = (amount: number) =>
  `₱${amount.toLocaleString(startRecord.language, { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`

function row({ name, includes }: Period, usage: GroupUsage, rate: number): HTMLElement {
  const { replies, total, cost_usd } = addUp(usage, includes)
  const cost = cost_usd * rate
  const cells = [
    String(replies),
    pesos(cost),
    replies ? pesos(cost / replies) : '-',
    replies ? count(Math.round(total / replies)) : '-',
  ]
  return make('tr', '', make('th', '', name), ...cells.map(cell => make('td', '', cell)))
}

/** What the AI's replies of each group would cost. */
export function renderUsage({ usage, usdToPhp }: BotStatus, { groups }: Draft): HTMLElement[] {
  const entries = Object.entries(usage)
  if (entries.length === 0) {
    return [
      make('p', 'corv-sd-muted', 'No AI replies counted yet. Totals appear here after the bot answers.'),
    ]
  }
  const rows = periods(day(Date.now()))
  const tables = entries.flatMap(([id, record]) => {
    const name = groups.find(group => group.id === id)?.name.trim() || record.name || id
    const head = make('tr', '', ...HEADINGS.map(heading => make('th', '', heading)))
    const body = rows.map(period => row(period, record, usdToPhp))
    return [
      make('strong', '', name),
      make('table', 'bot-usage', make('thead', '', head), make('tbody', '', ...body)),
    ]
  })
  return [
    ...tables,
    make(
      'p',
      'corv-sd-muted',
      `Estimated at API list prices, ${usdToPhp} PHP per USD. With My Claude Code, replies use your Claude subscription instead of being billed. Details: usage.md in the bot folder.`,
    ),
  ]
}
