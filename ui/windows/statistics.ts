import { readFiltering } from '../../ext/settings/filtering.ts'
import type { Json } from '../../messages/define.ts'
import { settings } from '../util/settings/settings.ts'

const WRITE_INTERVAL = 60_000
const HOUR = 60 * 60 * 1000

interface Getter {
  key: string
  fn: () => unknown
}

const startedAt = Date.now()
/** What this window has counted since it last wrote. */
let newCounts: Record<string, number> = {}

function save(): void {
  const isOff = settings.get('collectUsageStats') === false
  const stored = settings.get('usageData') as Record<string, number> | null | undefined
  const counts = Object.entries(newCounts)
  newCounts = {}
  if (isOff) {
    if (stored) settings.set('usageData', null)
  } else if (!stored || counts.length > 0) {
    const usageData = { ...(stored ?? { created: startedAt }) }
    for (const [key, count] of counts) usageData[key] = (usageData[key] ?? 0) + count
    settings.set('usageData', usageData)
  }
}

/** Only tells the installations apart; it says nothing about anybody. */
function keepClientID(collects: Json | undefined): void {
  const isKnown = settings.get('clientID') !== undefined
  if (collects === false) {
    if (isKnown) settings.set('clientID', undefined)
  } else if (!isKnown) settings.set('clientID', String(Math.random()).slice(2))
}

/** Counts how the browser is used. The figures stay on this computer. */
export const statistics = {
  envGetters: [] as Getter[],

  incrementValue(key: string): void {
    newCounts[key] = (newCounts[key] ?? 0) + 1
  },

  /** Names a value that belongs to the figures. */
  registerGetter(key: string, fn: () => unknown): void {
    statistics.envGetters.push({ key, fn })
  },

  initialize(): void {
    setInterval(save, WRITE_INTERVAL)
    settings.listen('collectUsageStats', keepClientID)
    if (!settings.get('installTime')) settings.set('installTime', Math.floor(startedAt / HOUR) * HOUR)
    statistics.registerGetter(
      'contentTypeFilters',
      () => readFiltering(settings.get('filtering')).contentTypes,
    )
  },
}
