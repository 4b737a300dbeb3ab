import { ABORTED } from '../../messages/tabs/pageEvents.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { openSignInWindow } from '../windows/signInWindow.ts'
import { windows } from '../windows/windows.ts'

/** A code that the sync server exchanges for a sign-in, or the name of what went wrong. */
export type SignOnResult = { handoff: string } | { error: string }

export interface SignOn {
  result: Promise<SignOnResult>
  /** Brings the window to the front. */
  show(): void
}

export interface SignOnRequest {
  /** Origin of the sync server. */
  server: string
  deviceName: string
  /** Only who knows what it was made from can use the code. */
  challenge: string
}

/** Tabs must not see its cookies. It keeps them, so that the next sign-in needs no form. */
const PARTITION = 'persist:brimvale'
const START_PATH = '/auth/brimvale/start'
const DONE_PATH = '/auth/brimvale/done'
const LIMIT = 600_000
/** A page may send itself on after it has loaded. */
const SHOW_DELAY = 300
/** Of a server that keeps silent: the user has to see what is waited for, and be able to end it. */
const LONGEST_HIDDEN = 10_000

/** What the server says with the address at the end; nothing for any other address. */
function readDone(server: string, address: string): SignOnResult | undefined {
  if (!URL.canParse(address)) return undefined
  const { origin, pathname, searchParams } = new URL(address)
  if (origin !== server || pathname !== DONE_PATH) return undefined
  const handoff = searchParams.get('handoff') ?? ''
  if (/^[\w-]{43}$/.test(handoff)) return { handoff }
  const error = searchParams.get('error') ?? ''
  return { error: /^[a-z]{1,20}$/.test(error) ? error : 'failed' }
}

/**
 * Signs in on the maker's own pages. They begin in a hidden page, and whoever is signed in there already never sees a
 * window.
 */
export function openSignOnWindow({ server, deviceName, challenge }: SignOnRequest): SignOn {
  const query = new URLSearchParams({ device_name: deviceName, handoff_challenge: challenge })
  const parent = windows.getCurrent()
  let finish: (result: SignOnResult) => void = () => {}
  const result = new Promise<SignOnResult>(resolve => {
    finish = resolve
  })
  const close = () => finish({ error: 'closed' })
  const limit = setTimeout(finish, LIMIT, { error: 'timeout' })
  let delay: NodeJS.Timeout | undefined
  let opened: ReturnType<typeof openSignInWindow> | undefined

  function mayLoad(url: string): boolean {
    const end = readDone(server, url)
    if (end) finish(end)
    return !end
  }

  function begin(page: PageView): void {
    page.on('did-fail-load', (code, _description, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED) finish({ error: 'unreachable' })
    })
    page.load(`${server}${START_PATH}?${query}`)
  }

  const hidden =
    parent && platform.pages.create({ partition: PARTITION, window: parent, isUnattended: true, mayLoad })

  function show(): void {
    clearTimeout(delay)
    if (opened) return void opened.window.focus().catch(swallow)
    hidden?.close()
    const size = { width: 480, height: 720 }
    opened = openSignInWindow({
      title: 'Sign in with Brimvale',
      partition: PARTITION,
      ...size,
      parent,
      mayLoad,
    })
    opened.window.once('closed', close)
    begin(opened.page)
  }

  parent?.once('closed', close)
  hidden?.on('did-finish-load', () => {
    clearTimeout(delay)
    delay = setTimeout(show, SHOW_DELAY)
  })
  if (hidden) {
    delay = setTimeout(show, LONGEST_HIDDEN)
    begin(hidden)
  } else show()

  result.finally(() => {
    clearTimeout(limit)
    clearTimeout(delay)
    parent?.off('closed', close)
    hidden?.close()
    if (opened && !opened.window.isClosed) opened.window.close()
  })
  return { result, show }
}
