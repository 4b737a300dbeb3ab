import assert from 'node:assert/strict'
import { test } from 'node:test'
import { FiltersEngine, type NetworkFilter } from '@ghostery/adblocker'
import { asOtherEngineAsks, readEasylist, requestsFrom } from '../../test/support/listedRequests.ts'
import { matches } from './matches.ts'
import { parse } from './parse.ts'

/** Options that the other engine obeys and ours ignores. Without the rules that have one, both must agree. */
const IGNORED_OPTION =
  /[$,]~?(important|badfilter|redirect(-rule)?|method|xhr|match-case|1p|3p|all|from|to|denyallow|header)(=|,|$)/
/** There are no regular expressions, and no "*" in the names of pages. */
const UNSUPPORTED = /^(@@)?\/.*\/(\$|$)|domain=.*\.\*/

/** The other engine leaves out every rule that names pop-ups. */
const POPUP = /[$,]popup(,|$)/

/** For us, sibling sub-domains are strangers to each other. */
const isAboutParty = (rule: NetworkFilter | undefined) => rule && rule.firstParty() !== rule.thirdParty()

test('another engine judges the requests of the real lists alike', () => {
  const list = readEasylist()
    .split('\n')
    .filter(rule => ![IGNORED_OPTION, UNSUPPORTED, POPUP].some(limit => limit.test(rule)))
    .join('\n')
  const store = parse(list)
  const other = FiltersEngine.parse(list, { loadCosmeticFilters: false })
  const requests = requestsFrom(list)
  let blocked = 0

  const differences = requests.filter(request => {
    const isBlocked = matches(store, request.url, { domain: request.pageHost, elementType: request.type })
    const asked = asOtherEngineAsks(request)
    if (isBlocked) blocked++
    if (isBlocked === other.match(asked).match) return false
    const areSiblings = asked.isFirstParty && asked.hostname !== request.pageHost
    return !(areSiblings && [...other.matchAll(asked)].some(isAboutParty))
  })

  assert.deepEqual(differences, [])
  assert.ok(
    blocked > requests.length / 3 && blocked < requests.length,
    `${blocked} of ${requests.length} are blocked`,
  )
})
