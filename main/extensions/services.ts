import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import type { ContextHost } from '../../platform/extensions/contexts.ts'
import { type CookieJar, cookiesOf } from '../../platform/extensions/cookies.ts'
import { type ExtensionEngine, startExtensionEngine } from '../../platform/extensions/engine.ts'
import { type ContentWorlds, keepContentWorlds } from '../../platform/extensions/worlds.ts'
import { platform } from '../../platform/index.ts'
import { builtFile, userDataPath } from '../util/program.ts'

/** What the engine layer does for extensions. They are there from `startServices` on. */
export let engine: ExtensionEngine
export let worlds: ContentWorlds
export let cookieJar: CookieJar

export function startServices(host: ContextHost): void {
  const scriptFolder = fileURLToPath(builtFile('.'))
  const folder = join(userDataPath, 'engine', 'extensions')
  // A worker asks for files before there is any tab.
  platform.requests.start()
  engine = startExtensionEngine(platform.engine, {
    folder,
    scriptFolder,
    host,
    theme: platform.theme,
    requests: platform.requests,
  })
  worlds = keepContentWorlds(scriptFolder, host)
  cookieJar = cookiesOf(platform.pages, TAB_PARTITION)
}
