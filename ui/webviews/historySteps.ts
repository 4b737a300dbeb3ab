import { historySteps } from '../../ext/history/steps.ts'
import { urlParser } from '../util/urlParser.ts'

/** Addresses that were loaded over HTTP instead. */
export const failedUpgrades = new Set<string>()

export const steps = historySteps(url => failedUpgrades.has(urlParser.normalize(url)))
