import { APP_PAGE_SCRIPT, type AppPageScript, FETCH_MS } from '../../messages/apps.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { withinLimit } from '../../platform/timeLimit.ts'
import { callInPage } from '../util/pageScript.ts'

const WORLD = 1077
const LIMIT = FETCH_MS + 2000

/** Runs a function of the script that reads a site for its app. Its answer, if there is one, is the page's word. */
export async function askPage<Name extends keyof AppPageScript>(
  page: PageView,
  name: Name,
  ...args: Parameters<AppPageScript[Name]>
): Promise<unknown> {
  const code = callInPage('apps', `${APP_PAGE_SCRIPT}.${name}`, args)
  return withinLimit(page.executeJavaScriptInIsolatedWorld(WORLD, code), LIMIT).catch(swallow)
}
