import { readFileSync } from 'node:fs'
import { builtFile } from './program.ts'

const sources = new Map<string, string>()

/** Code that brings the script of a `content/<feature>/onDemand.ts` into a page, and calls one of its functions. */
export function callInPage(feature: string, name: string, args: unknown[] = []): string {
  const source = sources.get(feature) ?? readFileSync(builtFile(`${feature}Page.js`), 'utf8')
  sources.set(feature, source)
  return `${source};${name}(...${JSON.stringify(args)})`
}
