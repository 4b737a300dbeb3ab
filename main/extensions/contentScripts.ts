import { withoutFragment } from '../../ext/addresses.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import type { Line } from '../../platform/extensions/line.ts'
import { recordsOf, textsOf } from '../../platform/extensions/manifest.ts'
import { matches } from '../../platform/extensions/shared/matchPatterns.ts'
import type { RunAt } from '../../platform/extensions/shared/wire.ts'
import type { ContentScript, DocumentWorld } from '../../platform/extensions/worlds.ts'
import { platform } from '../../platform/index.ts'
import type { FrameDocument } from '../../platform/pages/frames.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import { language } from '../util/program.ts'
import { isVisibleWebAddress } from './api/access.ts'
import { judgedAddress } from './api/frames.ts'
import { CrxError, type Extension, extensions, perExtension } from './extension.ts'
import { dirReader, openFilesOf, readMessages } from './manifest.ts'
import { worlds } from './services.ts'

/** Where a content script's line leads. */
export interface ContentPlace {
  ext: Extension
  page: PageView
  document: FrameDocument
  world: DocumentWorld
}

const places = new WeakMap<Line, ContentPlace>()

const messagesOf = perExtension(ext => readMessages(ext.manifest, dirReader(ext.path), language))

const startOf = perExtension(ext => ({
  id: ext.id,
  manifest: ext.manifest,
  language,
  messages: JSON.stringify(Object.fromEntries(messagesOf(ext))),
  hasFramedPages: openFilesOf(ext.manifest).some(pattern => /\*$|\.html?$/i.test(pattern)),
}))

/** For a page of the extension that is shown inside a site. */
export const scriptForFramed = (ext: Extension): string => worlds.scriptForFramed(startOf(ext))

const stateOf = perExtension(ext => {
  const state = {
    scripts: [] as Pick<ContentScript, 'matches' | 'onlyOn'>[],
    removers: [] as (() => void)[],
    open: new Map<FrameDocument, ContentPlace>(),
  }
  ext.once('unloaded', () => {
    for (const remove of state.removers) remove()
    for (const { world } of state.open.values()) world.line.end()
  })
  return state
})

export const placeOfContent = (line: Line): ContentPlace | undefined => places.get(line)

/** The documents in which the extension has a world. */
export const contentPlacesOf = (ext: Extension): ContentPlace[] => [...stateOf(ext).open.values()]

export const stageOf = (runAt: unknown): RunAt =>
  runAt === 'document_start' || runAt === 'document_end' ? runAt : 'document_idle'

function readOwn(ext: Extension, path: string, kind: string): string {
  try {
    return ext.readFile(path)
  } catch {
    throw new CrxError(`Could not load ${kind} '${path}' for script.`)
  }
}

/** The files run as one, so that each finds what those before it have declared. */
export const readScripts = (ext: Extension, paths: string[]): string =>
  paths.length === 0
    ? ''
    : `${paths.map(path => readOwn(ext, path, 'javascript')).join('\n;\n')}\n//# sourceURL=${new URL(paths.at(-1)!, ext.url)}`

export const readStyles = (ext: Extension, paths: string[]): string =>
  paths
    .map(path => readOwn(ext, path, 'css'))
    .join('\n')
    .replace(/__MSG_([\w@]+?)__/g, (whole, name: string) =>
      name === '@@extension_id' ? ext.id : (messagesOf(ext).get(name.toLowerCase())?.message ?? whole),
    )

/** From an entry of the manifest, or one that was registered: they spell the same members differently. */
function readEntry(ext: Extension, entry: Record<string, unknown>): ContentScript {
  return {
    matches: textsOf(entry.matches),
    onlyOn: entry.onlyOn ? textsOf(entry.onlyOn) : undefined,
    excludeMatches: textsOf(entry.exclude_matches ?? entry.excludeMatches),
    includeGlobs: textsOf(entry.include_globs),
    excludeGlobs: textsOf(entry.exclude_globs),
    allFrames: (entry.all_frames ?? entry.allFrames) === true,
    inBlankFrames: Boolean(
      entry.match_about_blank || entry.match_origin_as_fallback || entry.matchOriginAsFallback,
    ),
    runAt: stageOf(entry.run_at ?? entry.runAt),
    isInPageWorld: entry.world === 'MAIN',
    js: readScripts(ext, textsOf(entry.js)),
    css: readStyles(ext, textsOf(entry.css)),
  }
}

/** From the next document on, the manifest's scripts and these run. Nothing changes when a file is missing. */
export function setContentScripts(ext: Extension, registered: Record<string, unknown>[]): void {
  const scripts = [...recordsOf(ext.manifest.content_scripts), ...registered].map(entry =>
    readEntry(ext, entry),
  )
  const sources = scripts.length > 0 ? worlds.scriptsFor(startOf(ext), scripts) : []
  const state = stateOf(ext)
  for (const remove of state.removers) remove()
  state.scripts = scripts.map(({ matches, onlyOn }) => ({ matches, onlyOn }))
  state.removers = sources.map(source => platform.pages.addWorld({ ...source, partition: TAB_PARTITION }))
}

/** The caller has checked that the extension may be in this document. */
export function worldIn(ext: Extension, page: PageView, document: FrameDocument): DocumentWorld {
  const { open } = stateOf(ext)
  const known = open.get(document)
  if (known) return known.world
  const place = { ext, page, document, world: worlds.open(document, startOf(ext)) }
  open.set(document, place)
  places.set(place.world.line, place)
  place.world.line.onEnd(() => open.delete(document))
  return place.world
}

/** The scripts have started by themselves; this lets them be heard. */
export function connectContentScripts(page: PageView, document: FrameDocument): void {
  const url = withoutFragment(judgedAddress(page, document))
  if (!isVisibleWebAddress(url)) return
  for (const ext of extensions.values()) {
    const mayRun = stateOf(ext).scripts.some(
      script => matches(script.matches, url) && matches(script.onlyOn ?? script.matches, url),
    )
    if (mayRun) worldIn(ext, page, document)
  }
}

export function disconnectContentScripts(document: FrameDocument): void {
  for (const ext of extensions.values()) stateOf(ext).open.get(document)?.world.line.end()
}
