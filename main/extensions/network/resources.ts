import { readFile } from 'node:fs/promises'
import { swallow } from '../../../platform/debug.ts'
import { recordsOf, textsOf } from '../../../platform/extensions/manifest.ts'
import { matches, wildcards } from '../../../platform/extensions/shared/matchPatterns.ts'
import { contentType } from '../../../platform/files.ts'
import type { Verdict } from '../../../platform/requests.ts'
import { readStyles } from '../contentScripts.ts'
import type { Extension } from '../extension.ts'

const OPEN_TO_ALL = { 'Access-Control-Allow-Origin': '*', 'Cross-Origin-Resource-Policy': 'cross-origin' }

/** The path of a file that the manifest opens to a page of this origin. */
export function accessiblePath(ext: Extension, url: string, origin: string | undefined): string | undefined {
  if (!url.startsWith(ext.url)) return undefined
  const path = decodeURIComponent(new URL(url).pathname).slice(1)
  // An escaped slash would lead out of a listed folder.
  if (path.split(/[/\\]/).includes('..')) return undefined
  const entries = ext.manifest.web_accessible_resources
  const isForPage = ({ matches: patterns }: Record<string, unknown>) =>
    !origin || matches(textsOf(patterns), `${origin}/`)
  const listed = ext.isOld
    ? textsOf(entries)
    : recordsOf(entries)
        .filter(isForPage)
        .flatMap(entry => textsOf(entry.resources))
  return listed.some(pattern => new RegExp(`^${wildcards(pattern.replace(/^\//, ''))}$`).test(path))
    ? path
    : undefined
}

export const answerWith = (type: string, body: Buffer): Verdict => ({
  action: 'answer',
  status: 200,
  headers: { ...OPEN_TO_ALL, 'Content-Type': type },
  body,
})

export async function serveResource(
  ext: Extension,
  url: string,
  origin: string | undefined,
): Promise<Verdict> {
  try {
    const path = accessiblePath(ext, url, origin)
    if (path === undefined) return { action: 'block' }
    const body = path.endsWith('.css')
      ? Buffer.from(readStyles(ext, [path]))
      : await readFile(ext.fileOf(path))
    return answerWith(contentType(path), body)
  } catch (error) {
    swallow(error)
    return { action: 'missing' }
  }
}
