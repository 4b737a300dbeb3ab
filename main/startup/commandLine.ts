import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'

const LOCAL_PAGE = /\.(html?|mht|mhtml|pdf)$/

function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false
}

/**
 * What a command line asks to open: addresses, the text after each "-s" as if it had been typed, and local pages.
 * Relative names belong to the folder in which the command was given.
 */
export function addressesFrom(args: readonly string[], folder: string): string[] {
  return args.flatMap((arg, index) => {
    if (arg === '') return []
    if (args[index - 1] === '-s') return arg
    if (arg.startsWith('--')) return []
    if (arg.includes('://')) return arg
    const path = resolve(folder, arg)
    return LOCAL_PAGE.test(arg) && isFile(path) ? pathToFileURL(path).href : []
  })
}
