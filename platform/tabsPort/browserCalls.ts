import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { PageView } from '../pages/pageView.ts'
import type { Session } from '../protocol/session.ts'
import type { Attachment, Attachments } from './attachments.ts'
import type { PortContext } from './context.ts'
import { clientDownloads } from './downloads.ts'
import { isOpenToClients, NO_TARGET, type Params } from './rules.ts'
import type { WebTab } from './webTabs.ts'

const OPEN_LIMIT = 20_000
const CLOSE_LIMIT = 5000
const LOAD_POLL = 10

const THE_BROWSER = {
  targetId: 'browser',
  type: 'browser',
  title: '',
  url: '',
  attached: true,
  canAccessOpener: false,
}

/** Where a call came in: on a session with the browser, or on one with a page. */
interface Caller {
  sessionId: string | undefined
  attachment: Attachment | undefined
}

type BrowserCall = (params: Params, caller: Caller) => Promise<object>

export interface BrowserCalls {
  /** Nothing for a call that is not to be had, such as those for permissions, windows and further profiles. */
  find(method: string): BrowserCall | undefined
  isSession(sessionId: string | undefined): boolean
  end(): void
}

export async function closeTab({ actions }: PortContext, { page }: WebTab): Promise<void> {
  const closed = once(page, 'destroyed', { signal: AbortSignal.timeout(CLOSE_LIMIT) })
  actions.close(page)
  await closed.catch(() => Promise.reject(new Error('The browser did not close the tab')))
}

async function whenListed({ tabs }: PortContext, page: PageView): Promise<WebTab> {
  const signal = AbortSignal.timeout(OPEN_LIMIT)
  for (;;) {
    const tab = tabs.of(page)
    if (tab) return tab
    await once(tabs, 'added', { signal }).catch(() => Promise.reject(new Error('The new tab did not open')))
  }
}

/** A new tab is listed before its empty page has come, which would replace whatever a client loads meanwhile. */
async function whenEmpty({ page }: WebTab): Promise<void> {
  for (const deadline = Date.now() + OPEN_LIMIT; page.isLoading() && Date.now() < deadline; )
    await sleep(LOAD_POLL)
}

/** At the browser's level the engine would take the cookies of the interface, not those of the tabs. */
function withTabCookies<Value>(
  { pages, partition }: PortContext,
  work: (session: Session) => Promise<Value>,
) {
  const inPage = async (page: PageView) => {
    await page.whenReady()
    if (!page.live) throw new Error(NO_TARGET)
    return work(page.live.guest.session)
  }
  const open = pages.all().find(page => page.partition === partition && page.live)
  return open ? inPage(open) : pages.withHiddenPage(partition, inPage)
}

/** Plays the browser for one client: the engine's own answers would show the interface, and leave out the tabs. */
export function browserCalls(context: PortContext, attachments: Attachments): BrowserCalls {
  const { engine, tabs, actions } = context
  const sessions = new Set<string | undefined>([undefined])
  const discovering = new Set<string | undefined>()
  const autoAttaching = new Set<string | undefined>()
  const attaching = new WeakMap<WebTab, Promise<unknown>>()
  const downloads = clientDownloads(attachments)

  const announce = (method: string, params: Params) => {
    for (const sessionId of discovering) attachments.send(method, params, sessionId)
  }
  const onChanged = (tab: WebTab) => announce('Target.targetInfoChanged', { targetInfo: tabs.describe(tab) })
  const onRemoved = ({ targetId }: WebTab) => announce('Target.targetDestroyed', { targetId })
  function onAdded(tab: WebTab): void {
    announce('Target.targetCreated', { targetInfo: tabs.describe(tab) })
    attaching.set(tab, Promise.allSettled([...autoAttaching].map(parent => attachments.attach(tab, parent))))
  }
  tabs.on('added', onAdded).on('changed', onChanged).on('removed', onRemoved)

  const calls: Record<string, (params: Params, caller: Caller) => Promise<object | undefined | void>> = {
    'Browser.getVersion': () => engine.browser.send('Browser.getVersion'),
    'Browser.setDownloadBehavior': async params => downloads.setBehavior(params),
    'Browser.cancelDownload': downloads.cancel,

    'Target.getBrowserContexts': async () => ({ browserContextIds: [] }),
    'Target.getTargets': async () => ({ targetInfos: tabs.all().map(tab => tabs.describe(tab)) }),
    async 'Target.getTargetInfo'({ targetId }, { attachment }) {
      if (targetId) return { targetInfo: tabs.describe(tabs.get(targetId)) }
      if (!attachment) return { targetInfo: THE_BROWSER }
      const { tab, session } = attachment
      return attachment.targetId === tab.targetId
        ? { targetInfo: tabs.describe(tab) }
        : session.send('Target.getTargetInfo')
    },
    async 'Target.setDiscoverTargets'({ discover }, { sessionId }) {
      if (!discover) return void discovering.delete(sessionId)
      if (discovering.has(sessionId)) return
      discovering.add(sessionId)
      for (const tab of tabs.all())
        attachments.send('Target.targetCreated', { targetInfo: tabs.describe(tab) }, sessionId)
    },
    async 'Target.setAutoAttach'({ autoAttach }, { sessionId }) {
      if (!autoAttach) return void autoAttaching.delete(sessionId)
      if (autoAttaching.has(sessionId)) return
      autoAttaching.add(sessionId)
      await Promise.all(tabs.all().map(tab => attachments.attach(tab, sessionId).catch(swallow)))
    },
    async 'Target.attachToTarget'({ targetId, flatten }, { sessionId }) {
      const tab = tabs.get(targetId)
      if (!flatten) throw new Error('Only flattened sessions are available on the tabs-only port')
      return { sessionId: await attachments.attach(tab, sessionId) }
    },
    async 'Target.attachToBrowserTarget'(_, caller) {
      const sessionId = randomUUID()
      sessions.add(sessionId)
      const attached = { sessionId, targetInfo: THE_BROWSER, waitingForDebugger: false }
      attachments.send('Target.attachedToTarget', attached, caller.sessionId)
      return { sessionId }
    },
    async 'Target.detachFromTarget'({ sessionId }, caller) {
      const attachment = attachments.find(sessionId)
      if (attachment) return attachments.detach(attachment)
      if (typeof sessionId !== 'string' || !sessions.has(sessionId)) throw new Error(NO_TARGET)
      for (const each of attachments.all()) if (each.parentId === sessionId) attachments.detach(each)
      for (const set of [sessions, discovering, autoAttaching]) set.delete(sessionId)
      attachments.send(
        'Target.detachedFromTarget',
        { sessionId, targetId: THE_BROWSER.targetId },
        caller.sessionId,
      )
    },

    async 'Target.createTarget'({ url, background }) {
      if (url && !isOpenToClients(url))
        throw new Error('Only web addresses are allowed on the tabs-only port')
      const tab = await whenListed(context, await actions.open('about:blank', background === true))
      // Clients look for the new page among those that they are attached to.
      await attaching.get(tab)
      await whenEmpty(tab)
      if (url && url !== 'about:blank') {
        await tab.page.remote.expectLoad()
        tab.page.load(String(url))
      }
      return { targetId: tab.targetId }
    },
    async 'Target.closeTarget'({ targetId }) {
      await closeTab(context, tabs.get(targetId))
      return { success: true }
    },
    'Target.activateTarget': async ({ targetId }) => actions.activate(tabs.get(targetId).page),

    'Storage.getCookies': () => withTabCookies(context, session => session.send('Network.getAllCookies')),
    'Storage.setCookies': ({ cookies }) =>
      withTabCookies(context, session =>
        session.send('Network.setCookies', { cookies: cookies as Protocol.Network.CookieParam[] }),
      ),
    'Storage.clearCookies': () =>
      withTabCookies(context, session => session.send('Network.clearBrowserCookies')),
  }

  return {
    find(method) {
      const call = Object.hasOwn(calls, method) ? calls[method] : undefined
      return call && (async (params, caller) => (await call(params, caller)) ?? {})
    },
    isSession: sessionId => sessions.has(sessionId),
    end() {
      tabs.off('added', onAdded).off('changed', onChanged).off('removed', onRemoved)
      downloads.end()
    },
  }
}
