import { readFileSync } from 'node:fs'
import { DEV_PAGE_SCRIPT, type DevPageScript } from '../../messages/devtools.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { builtFile } from '../util/program.ts'

const DEV_WORLD = 1849
const LIMIT = 20_000

let source: string | undefined

export async function askPage<Name extends keyof DevPageScript>(
  page: PageView,
  name: Name,
  ...args: Parameters<DevPageScript[Name]>
): Promise<ReturnType<DevPageScript[Name]> | undefined> {
  source ??= readFileSync(builtFile('devtoolsPage.js'), 'utf8')
  // The script remembers what it has outlined, so a document gets it once.
  const code = `if (!globalThis.${DEV_PAGE_SCRIPT}) {${source}};${DEV_PAGE_SCRIPT}.${name}(...${JSON.stringify(args)})`
  const answer = await withinLimit(page.executeJavaScriptInIsolatedWorld(DEV_WORLD, code), LIMIT)
  return answer as ReturnType<DevPageScript[Name]> | undefined
}
