import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { FSWatcher } from 'chokidar'
import { debounce } from '../../ext/timing.ts'
import { appliesTo } from '../../ext/userscripts/patterns.ts'
import type { UserscriptInfo } from '../../messages/userscripts.ts'
import { swallow } from '../../platform/debug.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { handle } from '../../platform/router.ts'
import { shell } from '../../platform/services/shell.ts'
import { settings } from '../settings/settings.ts'
import { getView, onTabPage } from '../tabs/viewManager.ts'
import { language, userDataPath } from '../util/program.ts'
import { windows } from '../windows/windows.ts'
import { readScripts, type Userscript } from './scriptFiles.ts'

const RELOAD_DELAY = 100
/** An editor may write a file in several steps. */
const WRITE_FINISH = { stabilityThreshold: 500, pollInterval: 100 }
/** All of these run when the document is ready. */
const ON_LOAD = ['document-start', 'document-body', 'document-end', 'document-idle']

let scripts: Userscript[] = []
let watcherInstance: Promise<FSWatcher> | undefined
/** Only the newest reading of the folder counts. */
let lastLoad = 0

const scriptDir = () => join(userDataPath, 'userscripts')
const listScripts = (): UserscriptInfo[] =>
  scripts.map(({ file, name, options }) => ({ file, name, options }))

function setScripts(list: Userscript[]): void {
  scripts = list
  for (const window of windows.getAll()) window.send('userscriptsChanged', listScripts())
}

async function ensureDirectoryExists(): Promise<void> {
  await mkdir(scriptDir(), { recursive: true }).catch(error => {
    console.warn('failed to create userscripts directory', error)
  })
}

/** The scripts that there are stay until the new ones are read: a page that loads meanwhile must not miss them. */
async function loadScripts(): Promise<void> {
  if (!watcherInstance) return
  const load = ++lastLoad
  const list = await readScripts(scriptDir(), language).catch(swallow)
  if (load !== lastLoad) return
  setScripts(list ?? [])
  if (!list) await ensureDirectoryExists()
}

async function startDirWatcher(): Promise<FSWatcher> {
  const [{ watch }] = await Promise.all([import('chokidar'), ensureDirectoryExists()])
  const reload = debounce(loadScripts, RELOAD_DELAY)
  // The folder above tells when this one is removed and made anew.
  const ignored = (path: string) => path !== userDataPath && !path.startsWith(scriptDir())
  return watch(userDataPath, { ignored, ignoreInitial: true, awaitWriteFinish: WRITE_FINISH })
    .on('all', reload)
    .on('ready', reload)
    .on('error', error => console.warn('The userscripts directory is not watched:', error))
}

function setEnabled(isEnabled: boolean): void {
  if (isEnabled === (watcherInstance !== undefined)) return
  watcherInstance?.then(watcher => watcher.close()).catch(swallow)
  watcherInstance = isEnabled ? startDirWatcher() : undefined
  lastLoad++
  setScripts([])
  loadScripts()
}

/** In the document that the page shows at this moment. What goes wrong in a script stays in its page. */
function runScript(page: PageView, { content }: Userscript): void {
  if (!page.url.startsWith('zuli:')) page.runInThisDocument(content).catch(swallow)
}

function onPageLoad(page: PageView): void {
  for (const script of scripts) {
    const runsOnLoad = script.options['run-at']?.some(moment => ON_LOAD.includes(moment)) ?? true
    if (runsOnLoad && appliesTo(script.options, page.url)) runScript(page, script)
  }
}

/** Runs the user's own scripts, from a folder of the profile, on the sites that they name. */
export function initialize(): void {
  settings.listen('userscriptsEnabled', stored => setEnabled(stored === true))

  onTabPage((_, page) => {
    let ready: number | undefined
    page.on('dom-ready', () => {
      if (scripts.length === 0 || page.documentId === ready) return
      ready = page.documentId
      onPageLoad(page)
    })
  })

  handle('getUserscripts', listScripts)
  handle('runUserscript', ({ tabId, file, mustMatch }) => {
    const page = getView(tabId)
    const script = scripts.find(each => each.file === file)
    if (page && script && (!mustMatch || appliesTo(script.options, page.url))) runScript(page, script)
  })
  handle('showUserscriptDirectory', async () => {
    await ensureDirectoryExists()
    await shell.openPath(scriptDir())
  })
}
