import { recordsOf } from '../../../platform/extensions/manifest.ts'
import { asRecord } from '../../util/json.ts'
import { hasPermission } from '../api/access.ts'
import { type Extension, perExtension } from '../extension.ts'
import { parseJson } from '../state.ts'
import { type Decision, mayTouch, type RequestDetails } from './request.ts'
import { type Rule, redirectOf } from './ruleActions.ts'

/** `declarativeNetRequest`. The engine applies no rule to our tabs, but says which of them a request matches. */

export interface RuleOutcome extends Decision {
  requestHeaders?: Record<string, unknown>[]
  responseHeaders?: Record<string, unknown>[]
  /** Everything in the frame that this document loads into is let through. */
  allowsFrame?: boolean
}

const METHODS = ['connect', 'delete', 'get', 'head', 'options', 'patch', 'post', 'put']
const CHANGING = { _dynamic: 'getDynamicRules', _session: 'getSessionRules' }

/** By the id of the rule set. Each is read when its first rule has matched. */
const rulesOf = perExtension(() => new Map<string, Promise<Map<unknown, Rule>>>())

export const rulesetsOf = (ext: Extension) =>
  recordsOf(asRecord(ext.manifest.declarative_net_request).rule_resources)

export const hasRules = (ext: Extension): boolean =>
  hasPermission(ext, 'declarativeNetRequest') || hasPermission(ext, 'declarativeNetRequestWithHostAccess')

export function forgetChangingRules(ext: Extension): void {
  for (const id of Object.keys(CHANGING)) rulesOf(ext).delete(id)
}

async function readRuleset(ext: Extension, id: string): Promise<Map<unknown, Rule>> {
  const rules = Object.hasOwn(CHANGING, id)
    ? await ext.callEngine(`declarativeNetRequest.${CHANGING[id as keyof typeof CHANGING]}`)
    : parseJson(ext.readFile(rulesetsOf(ext).find(each => each.id === id)?.path))
  return new Map(recordsOf(rules).map(rule => [rule.id, rule]))
}

async function matchingRules(
  ext: Extension,
  { url, type, tabId, initiator, method }: RequestDetails,
): Promise<Rule[]> {
  const question = {
    url,
    type,
    tabId,
    initiator,
    method: METHODS.find(each => each === method.toLowerCase()) ?? 'other',
  }
  const { matchedRules } = asRecord(await ext.callEngine('declarativeNetRequest.testMatchOutcome', question))
  const rules = recordsOf(matchedRules).map(async ({ rulesetId, ruleId }) => {
    const id = String(rulesetId)
    if (!rulesOf(ext).has(id)) rulesOf(ext).set(id, readRuleset(ext, id))
    return (await rulesOf(ext).get(id)!).get(ruleId) ?? []
  })
  return (await Promise.all(rules)).flat()
}

export async function applyRules(ext: Extension, request: RequestDetails): Promise<RuleOutcome> {
  const hasAccess = mayTouch(ext, request)
  if (!hasAccess && !hasPermission(ext, 'declarativeNetRequest')) return {}
  const outcome: RuleOutcome = {}
  for (const rule of await matchingRules(ext, request)) {
    const { type, requestHeaders, responseHeaders } = asRecord(rule.action)
    if (type === 'block') return { cancel: true }
    if (type === 'allowAllRequests') outcome.allowsFrame = true
    if (type === 'upgradeScheme' || (type === 'redirect' && hasAccess)) {
      return { redirectUrl: redirectOf(rule, request.url, ext.url), by: ext }
    }
    if (type === 'modifyHeaders' && hasAccess) {
      outcome.requestHeaders = [...(outcome.requestHeaders ?? []), ...recordsOf(requestHeaders)]
      outcome.responseHeaders = [...(outcome.responseHeaders ?? []), ...recordsOf(responseHeaders)]
    }
  }
  return outcome
}
