import { DEV_PAGE_SCRIPT, type DevPageScript } from '../../messages/devtools.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { callInPage } from '../util/pageScript.ts'

const DEV_WORLD = 1849
const LIMIT = 20_000

export async function askPage<Name extends keyof DevPageScript>(
  page: PageView,
  name: Name,
  ...args: Parameters<DevPageScript[Name]>
): Promise<ReturnType<DevPageScript[Name]> | undefined> {
  const code = callInPage('devtools', `${DEV_PAGE_SCRIPT}.${name}`, args)
  const answer = await withinLimit(page.executeJavaScriptInIsolatedWorld(DEV_WORLD, code), LIMIT)
  return answer as ReturnType<DevPageScript[Name]> | undefined
}
