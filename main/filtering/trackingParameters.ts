import { getUrlHost } from '../../ext/blocklistEngine/hosts.ts'

const globalParamsToRemove = [
  'msclkid',
  'gclid',
  'dclid',
  'fbclid',
  'yclid',
  '_openstat',
  'icid',
  'igshid',
  'mc_eid',
]

const siteParamsToRemove = new Map([
  [
    'www.amazon.com',
    [
      '_ref',
      'ref_',
      'pd_rd_r',
      'pd_rd_w',
      'pf_rd_i',
      'pf_rd_m',
      'pf_rd_p',
      'pf_rd_r',
      'pf_rd_s',
      'pf_rd_t',
      'pd_rd_wg',
    ],
  ],
  ['www.ebay.com', ['_trkparms']],
])

const AROUND_QUERY = /^([^?#]*)\?([^#]*)(.*)$/

/** Every other byte stays as it is: written anew, a signed address would no longer hold. */
export function removeTrackingParams(url: string): string {
  const [, before, query, fragment] = AROUND_QUERY.exec(url) ?? []
  if (!query) return url
  const ofSite = siteParamsToRemove.get(getUrlHost(url))
  const pairs = query.split('&')
  const kept = pairs.filter(pair => {
    const name = pair.split('=', 1)[0]!
    return !globalParamsToRemove.includes(name) && !ofSite?.includes(name)
  })
  if (kept.length === pairs.length) return url
  const rest = kept.join('&')
  return `${before}${rest && `?${rest}`}${fragment}`
}
