import { swallow } from '../../../platform/debug.ts'
import { inReachOfScript, jsRanSinceLoad } from '../../page/scriptedPages.ts'
import { fillPage } from '../../passwords/autofill.ts'
import { listenerOf } from '../../tabs/viewManager.ts'
import { emit } from '../sessions.ts'
import { explainSilence, type PageCall } from './pageCall.ts'

const FILL_POLL = 500
/** The user may have to unlock the password manager. */
const FILL_LIMIT = 90_000
const SCRIPT_LIMIT = 20_000
const MAX_RESULT = 20_000

export const LOGIN_FILLED =
  'Filled the saved login. Ask the user before signing in if they have not already said to.'
const NOTHING_FILLED =
  'Nothing was filled: there is no saved login for this site, the page has no username and password fields, or the password manager was not unlocked.'
const CHOICE_NOTE = 'Several logins are saved for this site. Choose one under the username field in the page.'

const GUARDED = {
  screenshot: {
    danger: 'isRevealed',
    refusal:
      'screenshot is disabled while a filled password on this page is shown as plain text. Use read_page instead.',
  },
  run_javascript: {
    danger: 'isFilled',
    refusal:
      'run_javascript is disabled while a password field on this page is filled. Use read_page, click and the other tools instead.',
  },
} as const

/** Why a tool must not run now. A page that can't be searched for passwords may well hold one. */
export async function passwordRefusal(
  call: PageCall,
  tool: keyof typeof GUARDED,
): Promise<string | undefined> {
  const state = await call.step(() => call.page.remote.passwords().catch(swallow))
  if (!state)
    return `${tool} is disabled because this page could not be checked for filled passwords. Try again, or use read_page.`
  const { danger, refusal } = GUARDED[tool]
  return state[danger] ? refusal : undefined
}

export async function fillSavedLogin(call: PageCall): Promise<string> {
  const { page } = call
  if (inReachOfScript.has(page)) {
    return 'fill_saved_login is not available in a tab that run_javascript can reach through a window it has opened. Open the page with new_tab, then call fill_saved_login.'
  }
  if (jsRanSinceLoad.has(page)) {
    return 'fill_saved_login is not available on a page where run_javascript has run. Reload the page (navigate to it again), then call fill_saved_login.'
  }
  let deadline = Date.now() + FILL_LIMIT
  const stopWaiting = fillPage(page, {
    onNothing() {
      deadline = 0
    },
    onChoice() {
      const window = listenerOf(page)
      if (window) emit(window, { kind: 'note', message: CHOICE_NOTE })
    },
  })
  try {
    while (Date.now() < deadline) {
      await call.sleep(FILL_POLL)
      const state = await call.step(() => page.remote.passwords({ marksThem: true }).catch(swallow))
      if (state?.isFilled) return LOGIN_FILLED
    }
    return NOTHING_FILLED
  } finally {
    stopWaiting()
  }
}

/** The line break keeps a comment at the code's end from swallowing the rest. */
const asJSON = (code: string) => `(async () => {
  const value = await (${code.replace(/;\s*$/, '')}
  )
  let text
  try { text = JSON.stringify(value) } catch { text = String(value) }
  return text?.slice(0, ${MAX_RESULT})
})()`

export async function runJavaScript(call: PageCall, { code }: { code: string }): Promise<string> {
  const { page } = call
  if (/^(zuli|file):/.test(page.url)) {
    throw new Error("run_javascript is not available on the browser's own pages and local files.")
  }
  const refusal = await passwordRefusal(call, 'run_javascript')
  if (refusal) return refusal
  if (!jsRanSinceLoad.has(page)) {
    jsRanSinceLoad.add(page)
    page.once('document-gone', () => jsRanSinceLoad.delete(page))
  }
  const result = await call.step(() =>
    page.remote.runInWebPage(asJSON(code), SCRIPT_LIMIT).catch(explainSilence),
  )
  return String(result).slice(0, MAX_RESULT)
}
