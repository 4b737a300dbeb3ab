/** What becomes of a request. Nothing here knows how it was caught. */

import { isWebAddress, withoutWww } from '../../ext/addresses.ts'
import { getUrlHost, isThirdPartyHost } from '../../ext/blocklistEngine/hosts.ts'
import { matches } from '../../ext/blocklistEngine/matches.ts'
import type { ElementType } from '../../ext/blocklistEngine/options.ts'
import type { FilterStore } from '../../ext/blocklistEngine/store.ts'
import { type FilteringSettings, requestDomainIsException } from '../../ext/settings/filtering.ts'
import { removeTrackingParams } from './trackingParameters.ts'

export interface FilteredRequest {
  url: string
  /** "document" for the page of a tab; absent for what the lists never judge, such as fonts. */
  elementType: ElementType | undefined
  /** The host of the tab's page, also for a request of one of its frames. */
  pageHost: string | undefined
}

export type Judgement = 'listed' | 'switchedOff' | { strippedUrl: string } | undefined

const requestIsThirdParty = (pageHost: string, url: string): boolean =>
  isThirdPartyHost(withoutWww(pageHost), withoutWww(getUrlHost(url)))

const isFilteredPage = (options: FilteringSettings, pageHost: string | undefined): boolean =>
  options.blockingLevel > 0 && (pageHost === undefined || !requestDomainIsException(options, pageHost))

/** `store` is absent until the lists are read. */
export function isListed(
  store: FilterStore | undefined,
  options: FilteringSettings,
  { url, elementType, pageHost }: FilteredRequest,
): boolean {
  if (!store || !elementType || !isWebAddress(url) || !isFilteredPage(options, pageHost)) return false
  const isChecked =
    options.blockingLevel === 2 || pageHost === undefined || requestIsThirdParty(pageHost, url)
  return isChecked && matches(store, url, { domain: pageHost, elementType })
}

export function judge(
  store: FilterStore | undefined,
  options: FilteringSettings,
  request: FilteredRequest,
): Judgement {
  const { url, elementType, pageHost } = request
  if (elementType && elementType !== 'document' && isWebAddress(url)) {
    if (options.contentTypes.includes(elementType)) return 'switchedOff'
    if (isListed(store, options, request)) return 'listed'
  }
  const strippedUrl = isFilteredPage(options, pageHost) ? removeTrackingParams(url) : url
  return strippedUrl === url ? undefined : { strippedUrl }
}
