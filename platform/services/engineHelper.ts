import type { Engine } from '../engine/engine.ts'
import { runInExtension } from './ownExtension.ts'
import { type EngineProxy, type ProxySettings, toEngineProxy } from './proxyRules.ts'

export interface EngineTask {
  pid: number
  /** Such as "browser", "renderer", "gpu", "utility". */
  type: string
  /** Private memory in bytes; unknown in some builds of the engine. */
  memory?: number
  /** What the process works for. A tab's page is "Webview: " and its title. */
  titles: string[]
}

export interface EngineDownload {
  mime: string
  /** Such as "NETWORK_FAILED". */
  error?: string
}

/** What only an extension may ask of the engine. */
export interface EngineHelper {
  /** For all pages at once, and again after a restart of the engine. */
  setProxy(settings: ProxySettings): void
  /** Wait for it before pages load: the running engine sends them past the proxy until then. */
  proxyInForce(): Promise<void>
  processes(): Promise<EngineTask[]>
  /** What the engine knows of a download that has ended; it forgets the download with that. */
  takeDownload(guid: string): Promise<EngineDownload | undefined>
}

const SCRIPT = `
  const setProxy = value => chrome.proxy.settings.set({ value, scope: 'regular' })
  const takeDownload = async guid => {
    const ended = (await chrome.downloads.search({})).filter(({ state }) => state !== 'in_progress')
    // One that failed at once never had a file.
    const item = ended.find(({ filename }) => filename.endsWith(guid)) ?? ended.find(({ filename }) => !filename)
    if (!item) return
    await chrome.downloads.erase({ id: item.id })
    return { mime: item.mime, error: item.error }
  }
  const processes = async () =>
    Object.values(await chrome.processes.getProcessInfo([], true)).map(({ osProcessId, type, privateMemory, tasks }) => (
      { pid: osProcessId, type, memory: privateMemory, titles: tasks.map(task => task.title) }
    ))`

export function createEngineHelper(engine: Engine, folder: string): EngineHelper {
  const helper = runInExtension(engine, {
    name: 'helper',
    folder,
    manifest: { permissions: ['downloads', 'proxy', 'processes'] },
    script: SCRIPT,
  })
  let proxy: EngineProxy | undefined
  let applied = Promise.resolve()

  function applyProxy(): void {
    if (!proxy) return
    const setting = helper.call('setProxy', proxy)
    applied = setting.then(
      () => {},
      error => console.warn('The proxy could not be set:', error),
    )
  }

  engine.on('restarted', applyProxy)

  return {
    setProxy(settings) {
      const wanted = toEngineProxy(settings)
      // The engine starts without a proxy: most users never need the helper for it.
      if (!proxy && wanted.mode === 'direct') return
      proxy = wanted
      applyProxy()
    },

    proxyInForce: () => applied,

    takeDownload: guid => helper.call('takeDownload', guid) as Promise<EngineDownload | undefined>,

    async processes() {
      try {
        return (await helper.call('processes')) as EngineTask[]
      } catch {
        const { processInfo } = await engine.browser.send('SystemInfo.getProcessInfo')
        return processInfo.map(({ id, type }) => ({ pid: id, type, titles: [] }))
      }
    },
  }
}
