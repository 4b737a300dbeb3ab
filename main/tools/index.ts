import { handle } from '../../platform/router.ts'
import { corvBridgeTools } from '../agent/tools/registry.ts'
import { settings } from '../settings/settings.ts'
import { failure } from '../util/answers.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { devPortList, devServersTool, watchDevServers } from './devServers.ts'
import { createInbox } from './inbox.ts'
import { inboxTools } from './inboxTools.ts'
import { lanUrls } from './lanUrls.ts'

/** What the user has sent to Claude Code. */
export const inbox = createInbox(count => sendToAllWindows('tools:inbox-changed', { count }))
const devServers = watchDevServers(() =>
  devPortList(settings.get('devServerExtraPorts'), process.env.CORVELLA_DEV_PORTS),
)

function withScreenshots<Answer>(work: (screenshots: typeof import('./screenshots.ts')) => Promise<Answer>) {
  return import('./screenshots.ts').then(work).catch(failure)
}

function serveScreenshots(): void {
  handle('tools:capture', (wanted, window) => withScreenshots(({ capture }) => capture(wanted, window)))
  handle('tools:crop', (wanted, window) => withScreenshots(({ crop }) => crop(wanted, window)))
  handle('tools:copy-image', (wanted, window) => withScreenshots(({ copy }) => copy(wanted, window)))
  handle('tools:save-image', (wanted, window) => withScreenshots(({ save }) => save(wanted, window)))
  handle('tools:model-image', (wanted, window) =>
    withScreenshots(({ modelImage }) => modelImage(wanted, window)),
  )
  handle('tools:drop-image', async (wanted, window) =>
    (await import('./screenshots.ts')).drop(wanted, window),
  )
}

function serveInbox(): void {
  handle('tools:inbox-add', (request, window) =>
    import('./inboxItems.ts')
      .then(({ buildItem }) => buildItem(request, window))
      .then(item => ({ ok: true as const, id: inbox.add(item), count: inbox.count() }))
      .catch(failure),
  )
  handle('tools:inbox-list', () =>
    inbox
      .list()
      .map(({ id, kind, url, title, time, png }) => ({ id, kind, url, title, time, hasImage: !!png })),
  )
  handle('tools:inbox-remove', ({ id }) =>
    Number.isInteger(id) ? { ok: inbox.remove(id), count: inbox.count() } : { error: 'Bad id' },
  )
  handle('tools:inbox-clear', () => {
    inbox.clear()
    return { ok: true, count: 0 } as const
  })
}

/** Screenshots, the inbox of Claude Code, and the development servers on this computer. */
export function initialize(): void {
  serveScreenshots()
  serveInbox()
  handle('tools:dev-servers', ({ refresh }) => devServers.find(refresh))
  handle('tools:lan-urls', ({ url }) => lanUrls(url))
  for (const tool of [...inboxTools(inbox), devServersTool(devServers)]) corvBridgeTools.register(tool)
}
