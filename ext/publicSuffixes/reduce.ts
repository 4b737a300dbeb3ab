import { domainToASCII } from 'node:url'

const byCodeUnit = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** The suffixes of a published Public Suffix List, each with a leading dot, short ones first. */
export function reduceSuffixList(list: string): string[] {
  return list
    .split('\n')
    .map(line => line.trim())
    .filter(rule => rule !== '' && !rule.startsWith('//') && !rule.startsWith('!'))
    .map(rule => `.${domainToASCII(rule.replace(/^\*\./, ''))}`)
    .sort(byCodeUnit)
    .sort((a, b) => a.length - b.length)
}
