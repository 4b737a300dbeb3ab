import { readFile } from 'node:fs/promises'
import { swallow } from '../../../platform/debug.ts'
import type { Manifest } from '../../../platform/extensions/manifest.ts'
import { fromFramedAddress } from '../../../platform/extensions/shared/framedPages.ts'
import { matches, wildcards } from '../../../platform/extensions/shared/matchPatterns.ts'
import { contentType } from '../../../platform/files.ts'
import type { Answer, PageRequest, Verdict } from '../../../platform/requests.ts'
import { asRecord } from '../../util/json.ts'
import { readStyles, scriptForFramed } from '../contentScripts.ts'
import type { Extension } from '../extension.ts'
import { openFilesOf, textOr } from '../manifest.ts'

const OPEN_TO_ALL = { 'Access-Control-Allow-Origin': '*', 'Cross-Origin-Resource-Policy': 'cross-origin' }

/** The path of a file that the manifest opens to a page of this origin. */
export function accessiblePath(ext: Extension, url: string, origin: string | undefined): string | undefined {
  if (!url.startsWith(ext.url)) return undefined
  const path = decodeURIComponent(new URL(url).pathname).slice(1)
  // An escaped slash would lead out of a listed folder.
  if (path.split(/[/\\]/).includes('..')) return undefined
  const listed = openFilesOf(ext.manifest, patterns => !origin || matches(patterns, `${origin}/`))
  return listed.some(pattern => new RegExp(`^${wildcards(pattern.replace(/^\//, ''))}$`).test(path))
    ? path
    : undefined
}

export const answerWith = (type: string, body: Buffer): Answer & { action: 'answer' } => ({
  action: 'answer',
  status: 200,
  headers: { ...OPEN_TO_ALL, 'Content-Type': type },
  body,
})

async function serveFile(ext: Extension, path: string): Promise<Verdict> {
  const body = path.endsWith('.css') ? Buffer.from(readStyles(ext, [path])) : await readFile(ext.fileOf(path))
  return answerWith(contentType(path), body)
}

/** What goes wrong looks to the page like a file that is not there. */
async function orMissing(serve: () => Promise<Verdict>): Promise<Verdict> {
  try {
    return await serve()
  } catch (error) {
    swallow(error)
    return { action: 'missing' }
  }
}

export const serveResource = (ext: Extension, url: string, origin: string | undefined): Promise<Verdict> =>
  orMissing(async () => {
    const path = accessiblePath(ext, url, origin)
    return path === undefined ? { action: 'block' } : serveFile(ext, path)
  })

const FRAMED_SCRIPT = 'corvella-framed.js'
const DEFAULT_POLICY = "script-src 'self'; object-src 'self'"

function policyOf({ content_security_policy: policy }: Manifest): string {
  return textOr(policy, textOr(asRecord(policy).extension_pages, DEFAULT_POLICY))
}

/** A site may load the pages that the manifest opens to it, and such a page all of its extension's files. */
export const serveFramed = (
  ext: Extension,
  request: PageRequest,
  origin: string | undefined,
): Promise<Verdict> =>
  orMissing(async () => {
    const url = fromFramedAddress(request.url)
    const isOwn = fromFramedAddress(request.headers.Referer ?? '').startsWith(ext.url)
    const isPage = request.type === 'Document'
    if (!isOwn && (!isPage || accessiblePath(ext, url, origin) === undefined)) return { action: 'block' }
    const path = decodeURIComponent(new URL(url).pathname).slice(1)
    if (path === FRAMED_SCRIPT) return answerWith('text/javascript', Buffer.from(scriptForFramed(ext)))
    if (!isPage) return serveFile(ext, path)
    const page = ext
      .readFile(path)
      .replace(/^\s*<!doctype[^>]*>|^/i, start => `${start}<script src="/${FRAMED_SCRIPT}"></script>`)
    const verdict = answerWith('text/html; charset=utf-8', Buffer.from(page))
    return { ...verdict, headers: { ...verdict.headers, 'Content-Security-Policy': policyOf(ext.manifest) } }
  })
