import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Protocol } from 'devtools-protocol'
import { swallow } from '../debug.ts'
import type { Engine } from '../engine/engine.ts'
import { ProtocolError } from '../protocol/session.ts'
import type { HeaderList, RequestPipeline } from '../requests.ts'
import { headerOf } from '../responses.ts'
import type { NativeTheme } from '../services/nativeTheme.ts'
import { type ContextHost, type Contexts, keepContexts } from './contexts.ts'
import { makeCopy, removeCopy } from './copy.ts'
import { type HiddenTarget, openHidden } from './hiddenTarget.ts'
import { HostPage, type HostPageListeners } from './hostPage.ts'
import { idFromKey, keyOf } from './ids.ts'
import { convertManifest, type Manifest } from './manifest.ts'
import { baseOf, idFromUrl, ORIGINAL_MANIFEST } from './shared/wire.ts'

/** An extension that the engine holds. */
export interface EngineExtension {
  readonly hostPage: HostPage
  readonly warnings: string[]
  /** Settles when the engine has been asked; the worker's line tells when it runs. */
  startWorker(): Promise<void>
  /** Loads a page of its own that nobody sees, and that gives `name` as its place. It closes with the extension. */
  openPage(url: string, name: string): Promise<{ close(): void }>
  /** Opens the developer tools for its worker, which starts if need be, or for its background page. */
  inspectBackground(): Promise<void>
}

export interface ExtensionEngine {
  readonly contexts: Contexts
  /** Loads a folder, in place of what was loaded under its id. The engine forgets all when it ends. */
  load(folder: string, manifest: Manifest, listeners: HostPageListeners): Promise<EngineExtension>
  /** Its storage stays. */
  unload(id: string): Promise<void>
  discardCopy(id: string): Promise<void>
}

interface Options {
  /** For the copies that the engine loads. */
  folder: string
  scriptFolder: string
  host: ContextHost
  theme: NativeTheme
  requests: RequestPipeline
}

/** The console's word of an error can come after the engine's. */
const CONSOLE_DELAY = 500

const EMBEDDER_POLICY = 'cross-origin-embedder-policy'
const RESOURCE_POLICY = 'cross-origin-resource-policy'
/** What else comes is mostly for a download, too large to be held here. */
const SHOWN = /^(?:text|image)\/|html|xml|json|javascript/i

const SET_ENABLED = '(id, isOn) => chrome.management.setEnabled(id, isOn)'
const INSPECT_WORKER = `extensionId => chrome.developerPrivate.openDevTools(
  { extensionId, renderViewId: -1, renderProcessId: -1, isServiceWorker: true })`
const READ_WARNINGS = `async id => {
  const { installWarnings, manifestErrors } = await chrome.developerPrivate.getExtensionInfo(id)
  return [...installWarnings, ...manifestErrors.map(error => error.message)]
}`

/**
 * Our windows are isolated, and so are the extensions' pages in them: there the engine shows a site only if each answer
 * agrees to that, also a redirect. The site keeps its own cookies, and gets what it has from others without theirs.
 */
function agreeToIsolation(headers: HeaderList): HeaderList | undefined {
  if (!SHOWN.test(headerOf(headers, 'content-type') ?? 'text/')) return undefined
  const agrees = /^(?:require-corp|credentialless)/.test(headerOf(headers, EMBEDDER_POLICY) ?? '')
  const added = [
    { name: RESOURCE_POLICY, value: 'cross-origin' },
    ...(agrees ? [] : [{ name: EMBEDDER_POLICY, value: 'credentialless' }]),
  ]
  const isReplaced = (name: string) => added.some(header => header.name === name.toLowerCase())
  return [...headers.filter(({ name }) => !isReplaced(name)), ...added]
}

/** The engine's own extension system, which runs workers and pages, and keeps storage, alarms and rules. */
export function startExtensionEngine(
  engine: Engine,
  { folder, scriptFolder, host, theme, requests }: Options,
): ExtensionEngine {
  const script = readFileSync(join(scriptFolder, 'contextExtension.js'), 'utf8')
  const contexts = keepContexts(engine, script, host)
  requests.onDocument(
    (headers, frameId) => (contexts.isFramed(frameId) ? agreeToIsolation(headers) : undefined),
    true,
  )
  const hiddenPages = new Map<string, { close(): void }[]>()
  let manager: Promise<HiddenTarget> | undefined

  function onEngineStart(): void {
    hiddenPages.clear()
    contexts.serveWorkers(id => hiddenPages.has(id))
  }
  onEngineStart()
  engine.on('restarted', onEngineStart)

  /** A worker that throws as it starts can be gone before its own console is heard. */
  function onWorkerError({
    errorMessage: message,
    sourceURL: url,
    lineNumber: line,
  }: Protocol.ServiceWorker.ServiceWorkerErrorMessage): void {
    const extensionId = idFromUrl(url)
    if (!extensionId || contexts.hasWorker(extensionId)) return
    setTimeout(() => {
      if (contexts.hasLogged(extensionId, message)) return
      host.logged({ extensionId, kind: 'worker', contextUrl: '', message, url, line })
    }, CONSOLE_DELAY)
  }

  /** The engine's own page of extensions: the only place that can turn one off and keep its data. */
  function openManager(): Promise<HiddenTarget> {
    const opening = openHidden(engine, 'chrome://extensions/').then(async page => {
      page.session.onEnd(forget)
      page.session.on('Inspector.targetCrashed', forget)
      // Without it an extension that is loaded a second time comes back turned off.
      await page.run('() => chrome.developerPrivate.updateProfileConfiguration({ inDeveloperMode: true })')
      page.session.on('ServiceWorker.workerErrorReported', ({ errorMessage }) => onWorkerError(errorMessage))
      await page.session.send('ServiceWorker.enable')
      return page
    })
    function forget(): void {
      if (manager === opening) manager = undefined
    }
    opening.catch(forget)
    return opening
  }

  function managerPage(): Promise<HiddenTarget> {
    manager ??= openManager()
    return manager
  }

  const inManager = async (source: string, ...args: unknown[]) => (await managerPage()).run(source, ...args)

  async function loadCopy(id: string): Promise<void> {
    try {
      await engine.browser.send('Extensions.loadUnpacked', { path: join(folder, id) })
    } catch (error) {
      throw error instanceof ProtocolError ? new Error(error.message.slice(error.method.length + 2)) : error
    }
    await inManager(SET_ENABLED, id, true)
  }

  async function unload(id: string): Promise<void> {
    const pages = hiddenPages.get(id)
    if (!pages) return
    hiddenPages.delete(id)
    for (const page of pages) page.close()
    await inManager(SET_ENABLED, id, false).catch(swallow)
  }

  return {
    contexts,
    unload,
    discardCopy: id => removeCopy(join(folder, id)),

    async load(source, manifest, listeners) {
      const key = keyOf(source, manifest)
      const id = idFromKey(key)
      const conversion = convertManifest(manifest, key, script)
      await unload(id)
      await Promise.all([makeCopy(source, join(folder, id), conversion), managerPage()])
      const pages: { close(): void }[] = []
      hiddenPages.set(id, pages)
      await loadCopy(id)
      const hostPage = await HostPage.open(engine, contexts, theme, id, listeners)
      pages.push(hostPage)
      let background: HiddenTarget | undefined
      if (conversion.backgroundPage) {
        const url = new URL(conversion.backgroundPage, baseOf(id)).href
        background = await openHidden(engine, url, session => contexts.servePage(session, 'background'))
        pages.push(background)
      }
      const ofEngine = (await inManager(READ_WARNINGS, id)) as string[]
      return {
        hostPage,
        warnings: [...conversion.warnings, ...ofEngine.filter(text => !text.includes(ORIGINAL_MANIFEST))],
        async startWorker() {
          await (await managerPage()).session.send('ServiceWorker.startWorker', { scopeURL: baseOf(id) })
        },
        async openPage(url, name) {
          let loaded: Promise<unknown> | undefined
          const page = await openHidden(engine, url, session => {
            loaded = session.next('Page.loadEventFired').catch(swallow)
            return contexts.servePage(session, 'page', name)
          })
          if (hiddenPages.get(id) === pages) pages.push(page)
          else page.close()
          await loaded
          return page
        },
        async inspectBackground() {
          if (background) await background.inspect()
          else await inManager(INSPECT_WORKER, id)
        },
      }
    },
  }
}
