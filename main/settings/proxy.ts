import type { Json } from '../../messages/define.ts'
import type { EngineHelper } from '../../platform/services/engineHelper.ts'
import type { ProxySettings } from '../../platform/services/proxyRules.ts'
import type { settings } from './settings.ts'

/** The numbers are the places in the Settings page's list. */
const MANUAL = 1
const AUTOMATIC = 2

function fromRecord(record: Json | undefined): ProxySettings {
  if (typeof record !== 'object' || record === null || Array.isArray(record)) return {}
  const text = (key: string) => (typeof record[key] === 'string' ? record[key] : '')
  if (record.type === MANUAL) {
    return { proxyRules: text('proxyRules'), proxyBypassRules: text('proxyBypassRules') }
  }
  return record.type === AUTOMATIC ? { pacScript: text('pacScript') } : {}
}

export function followProxySetting(
  { listen }: Pick<typeof settings, 'listen'>,
  { setProxy }: Pick<EngineHelper, 'setProxy'>,
): void {
  listen('proxy', record => setProxy(fromRecord(record)))
}
