import { readFileSync } from 'node:fs'
import { Request } from '@ghostery/adblocker'
import { EASYLIST } from '../../ext/filterLists/names.ts'

export const readEasylist = (): string => readFileSync(`ext/filterLists/${EASYLIST}`, 'utf8')

const TYPES = ['script', 'image', 'stylesheet', 'xmlhttprequest', 'subdocument'] as const

export interface ListedRequest {
  url: string
  pageHost: string
  type: (typeof TYPES)[number]
}

/** For each rule, a request that it is about and a near miss. Of the many bare hosts a tenth will do. */
export function requestsFrom(list: string): ListedRequest[] {
  const rules = list.split('\n').filter(line => !/^$|^\[|#[#?@$]|^(@@)?\/.*\/(\$|$)/.test(line))
  return rules.flatMap((rule, number) => {
    if (number % 10 !== 0 && /^\|\|[\w.-]+\^[^/]*$/.test(rule)) return []
    const [pattern = '', options = ''] = rule.replace(/^@@/, '').split('$')
    const text = pattern.replace(/\|$/, '').replaceAll('*', 'x').replaceAll('^', '/')
    const address = /^\|/.test(text)
      ? text.replace(/^\|\|/, 'https://').replace(/^\|/, '')
      : `https://cdn.example/a${text}`
    if (!/^https?:\/\/[\w.-]+\//.test(address) || !URL.canParse(address)) return []
    const { href } = new URL(address)
    const names = options.split(',')
    const type = TYPES.find(name => names.includes(name)) ?? TYPES[number % TYPES.length]!
    const pageHost = /domain=([\w.-]+)(\||,|$)/.exec(options)?.[1] ?? 'news.example'
    return [href, href.replace('://', '://x')].map(url => ({ url, pageHost, type }))
  })
}

export const asOtherEngineAsks = ({ url, pageHost, type }: ListedRequest): Request =>
  Request.fromRawDetails({
    url,
    sourceUrl: `https://${pageHost}/`,
    type: type === 'subdocument' ? 'sub_frame' : type,
  })
