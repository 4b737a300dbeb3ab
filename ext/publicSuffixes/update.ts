/**
 * Rewrites `public_suffix_list.json` from a published list:
 *
 *     npx tsx ext/publicSuffixes/update.ts [list file]
 *
 * Without a file it takes the one of Debian's package `publicsuffix`.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { reduceSuffixList } from './reduce.ts'

const listFile = process.argv[2] ?? '/usr/share/publicsuffix/public_suffix_list.dat'
const suffixes = reduceSuffixList(readFileSync(listFile, 'utf8'))
if (!suffixes.includes('.com')) throw new Error(`${listFile} is not a Public Suffix List`)

// One text is read much faster than a list of ten thousand, and every window reads it as it starts.
writeFileSync(new URL('public_suffix_list.json', import.meta.url), `${JSON.stringify(suffixes.join(' '))}\n`)
console.log(`${suffixes.length} public suffixes written`)
