import { swallow } from '../../../platform/debug.ts'
import { recordsOf, textsOf } from '../../../platform/extensions/manifest.ts'
import type { RunAt } from '../../../platform/extensions/shared/wire.ts'
import type { DocumentWorld } from '../../../platform/extensions/worlds.ts'
import type { FrameDocument } from '../../../platform/pages/frames.ts'
import { withinLimit } from '../../../platform/timeLimit.ts'
import { asRecord } from '../../util/json.ts'
import { readScripts, readStyles, setContentScripts, stageOf, worldIn } from '../contentScripts.ts'
import { CrxError, type Extension, perExtension } from '../extension.ts'
import { keptBy } from '../kept.ts'
import { canAccessPage, hasHostPermission, isVisibleWebAddress } from './access.ts'
import { type Caller, inNamespace, type Methods, needing } from './caller.ts'
import { documentIdOf, documentsOf, frameNumber, judgedAddress } from './frames.ts'
import { type Tab, tabOrThrow } from './tabList.ts'
import { afterId, tabNamed } from './tabs.ts'

const NO_ACCESS = 'Cannot access contents of the page.'
const NO_PERMISSION = `${NO_ACCESS} Extension manifest must request permission to access the respective host.`
const LOAD_LIMIT = 15_000

type Details = Record<string, unknown>

/** A click on the extension's button opens the tab's site to it, not the other sites in its frames. */
function mayEnter(ext: Extension, { id, page }: Tab, document: FrameDocument): boolean {
  const url = judgedAddress(page, document)
  if (!isVisibleWebAddress(url) || !isVisibleWebAddress(page.url)) return false
  return new URL(url).origin === new URL(page.url).origin
    ? canAccessPage(ext, id, url)
    : hasHostPermission(ext, url)
}

/** With `allFrames` those that are closed to the extension are left out; else they refuse the whole call. */
function findDocuments(
  ext: Extension,
  tab: Tab,
  { frameIds, documentIds, allFrames }: Details,
  refusal: string,
) {
  const all = documentsOf(tab.page)
  if (allFrames === true) {
    const open = all.filter(document => mayEnter(ext, tab, document))
    if (open.length === 0) throw new CrxError(refusal)
    return open
  }
  const idOf = (document: FrameDocument) =>
    documentIds ? documentIdOf(document) : frameNumber(tab.page, document.frameId)
  return [documentIds ?? frameIds ?? 0].flat().map(id => {
    const document = all.find(each => idOf(each) === id)
    if (!document && id !== 0) throw new CrxError(`No frame with id ${id} in tab with id ${tab.id}.`)
    if (!document || !mayEnter(ext, tab, document)) throw new CrxError(refusal)
    return document
  })
}

/** A tab that was just opened or sent elsewhere is asked for its coming page, not for the one that it leaves. */
async function whenCommitted({ page }: Tab): Promise<void> {
  if (!page.isLoading() || page.url) return
  const arrived = new Promise(resolve =>
    page.once('did-navigate', resolve).once('did-stop-loading', () => resolve(0)),
  )
  await withinLimit(arrived, LOAD_LIMIT)
}

/** Each document is judged by itself, and the work can reach no other, however long the wait. */
async function inject<Result>(
  ext: Extension,
  tab: Tab,
  target: Details,
  stage: RunAt,
  work: (world: DocumentWorld) => Promise<Result>,
  refusal = NO_PERMISSION,
) {
  await whenCommitted(tab)
  const outcomes = findDocuments(ext, tab, target, refusal).map(async document => {
    const place = { frameId: frameNumber(tab.page, document.frameId), documentId: documentIdOf(document) }
    const world = worldIn(ext, tab.page, document)
    try {
      if (stage !== 'document_start') await withinLimit(world.reach(stage), LOAD_LIMIT)
      return [{ ...place, result: (await work(world)) ?? null }]
    } catch (error) {
      swallow(error)
      // A script that throws has no result, and that is no failure of the call.
      if (world.line.isOpen) return [{ ...place, result: null }]
      if (target.allFrames === true) return []
      throw new CrxError(`Frame with ID ${place.frameId} was removed.`)
    }
  })
  return (await Promise.all(outcomes)).flat()
}

/** The methods of `tabs` in version 2. */
function oldForm(caller: Caller, first: unknown, second: unknown) {
  const [id, details] = afterId(first, second)
  const { code, file, frameId, allFrames, runAt, cssOrigin } = details
  const tab = tabNamed(caller, id)
  const text = code == null ? caller.ext.readFile(file) : String(code)
  return {
    tab,
    text,
    file: String(file ?? 'script.js'),
    target: { frameIds: frameId, allFrames },
    stage: stageOf(runAt),
    isUsers: cssOrigin !== 'author',
  }
}

export const oldInjectionMethods = inNamespace('tabs', {
  async executeScript(caller, first, second) {
    const { tab, text, file, target, stage } = oldForm(caller, first, second)
    const code = `${text}\n//# sourceURL=${new URL(file, caller.ext.url)}`
    return (await inject(caller.ext, tab, target, stage, world => world.run(code))).map(
      ({ result }) => result,
    )
  },
  async insertCSS(caller, first, second) {
    const { tab, text, target, stage, isUsers } = oldForm(caller, first, second)
    await inject(caller.ext, tab, target, stage, world => world.addStyle(text, isUsers))
  },
  async removeCSS(caller, first, second) {
    const { tab, text, target } = oldForm(caller, first, second)
    await inject(caller.ext, tab, target, 'document_start', world => world.removeStyle(text), NO_ACCESS)
  },
})

async function executeScript({ ext }: Caller, injection: unknown) {
  const { target, func, args, files, world, injectImmediately } = asRecord(injection)
  if ((func == null) === (files == null))
    throw new CrxError("Exactly one of 'func' and 'files' must be specified")
  const code = files ? readScripts(ext, textsOf(files)) : `(${func})(...${JSON.stringify(args ?? [])})`
  const stage = injectImmediately ? 'document_start' : 'document_idle'
  const tab = tabOrThrow(asRecord(target).tabId)
  return inject(ext, tab, asRecord(target), stage, each => each.run(code, world === 'MAIN'))
}

async function setStyle({ ext }: Caller, injection: unknown, isOn: boolean): Promise<void> {
  const { target, css, files, origin } = asRecord(injection)
  if ((css == null) === (files == null))
    throw new CrxError("Exactly one of 'css' and 'files' must be specified.")
  const text = files ? readStyles(ext, textsOf(files)) : String(css)
  const tab = tabOrThrow(asRecord(target).tabId)
  await inject(ext, tab, asRecord(target), 'document_start', world =>
    isOn ? world.addStyle(text, origin === 'USER') : world.removeStyle(text),
  )
}

const registeredBy = perExtension(ext => ({ scripts: keptBy(ext.id).value.registeredScripts }))

/** Unlike the manifest's, which the user has seen, these run only where the extension has a host permission. */
export function applyContentScripts(ext: Extension, scripts = registeredBy(ext).scripts): void {
  setContentScripts(
    ext,
    scripts.map(script => ({ ...script, onlyOn: ext.origins })),
  )
}

function register(ext: Extension, scripts: Details[]): void {
  applyContentScripts(ext, scripts)
  registeredBy(ext).scripts = scripts
  const kept = keptBy(ext.id)
  kept.value.registeredScripts = scripts.filter(script => script.persistAcrossSessions !== false)
  kept.save()
}

function requireKnown(ext: Extension, ids: unknown[]): void {
  const unknown = ids.find(id => !registeredBy(ext).scripts.some(script => script.id === id))
  if (unknown !== undefined) throw new CrxError(`Nonexistent script ID '${unknown}'`)
}

const DEFAULTS = {
  allFrames: false,
  matchOriginAsFallback: false,
  persistAcrossSessions: true,
  runAt: 'document_idle',
  world: 'ISOLATED',
}

const methods: Methods = {
  executeScript,
  insertCSS: (caller, injection) => setStyle(caller, injection, true),
  removeCSS: (caller, injection) => setStyle(caller, injection, false),
  registerContentScripts({ ext }, list) {
    const scripts = [...registeredBy(ext).scripts]
    for (const script of recordsOf(list)) {
      const { id, matches } = script
      if (typeof id !== 'string' || id === '') throw new CrxError("Script's ID must not be empty")
      if (scripts.some(each => each.id === id)) throw new CrxError(`Duplicate script ID '${id}'`)
      if (textsOf(matches).length === 0) throw new CrxError(`Script with ID '${id}' must specify 'matches'`)
      scripts.push({ ...DEFAULTS, ...script })
    }
    register(ext, scripts)
  },
  updateContentScripts({ ext }, list) {
    const changes = recordsOf(list)
    requireKnown(
      ext,
      changes.map(({ id }) => id),
    )
    register(
      ext,
      registeredBy(ext).scripts.map(script => ({ ...script, ...changes.find(({ id }) => id === script.id) })),
    )
  },
  unregisterContentScripts({ ext }, filter) {
    const { ids } = asRecord(filter)
    requireKnown(ext, textsOf(ids))
    register(
      ext,
      ids ? registeredBy(ext).scripts.filter(({ id }) => !textsOf(ids).includes(id as string)) : [],
    )
  },
  getRegisteredContentScripts({ ext }, filter) {
    const { ids } = asRecord(filter)
    return registeredBy(ext).scripts.filter(({ id }) => !ids || textsOf(ids).includes(id as string))
  },
}

export const scriptingMethods = inNamespace('scripting', needing('scripting', methods))
