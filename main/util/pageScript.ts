import { readFileSync } from 'node:fs'
import { builtFile } from './program.ts'

const NO_SCRIPT = 'corvella: no script'

const sources = new Map<string, string>()

/** Code that brings the script of a `content/<feature>/onDemand.ts` into a page, and calls one of its functions. */
export function callInPage(feature: string, name: string, args: unknown[] = []): string {
  const source = sources.get(feature) ?? readFileSync(builtFile(`${feature}Page.js`), 'utf8')
  sources.set(feature, source)
  return `${source};${name}(...${JSON.stringify(args)})`
}

/** Such a call, for which the script is brought only into a page that does not have it yet. */
export async function callAgainInPage(
  page: { runInPage(code: string): Promise<unknown> },
  ...[feature, name, args = []]: Parameters<typeof callInPage>
): Promise<unknown> {
  const [owner] = name.split('.')
  const answer = await page.runInPage(
    `typeof ${owner} === 'undefined' ? '${NO_SCRIPT}' : ${name}(...${JSON.stringify(args)})`,
  )
  return answer === NO_SCRIPT ? page.runInPage(callInPage(feature, name, args)) : answer
}
