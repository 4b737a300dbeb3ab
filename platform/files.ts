import { extname, isAbsolute, parse, relative, resolve, sep } from 'node:path'
import { lookup } from 'mrmime'

/** What the library's list of registered types lacks, or takes for something else than a source. */
const MORE_TYPES: Partial<Record<string, string>> = {
  '.ico': 'image/x-icon',
  '.map': 'application/json',
  '.rs': 'text/plain',
  '.ts': 'text/plain',
}

export function contentType(file: string): string {
  const ending = extname(file).toLowerCase()
  const type = MORE_TYPES[ending] ?? lookup(ending) ?? 'application/octet-stream'
  return type.startsWith('text/') ? `${type}; charset=utf-8` : type
}

/** The file that an address path names, or nothing when it is the folder itself or lies outside of it. */
export function fileInside(folder: string, path: string): string | undefined {
  if (path.includes('\0')) return undefined
  const file = resolve(folder, path.replace(/^\//, ''))
  const inner = relative(folder, file)
  const isInside = inner !== '' && inner !== '..' && !inner.startsWith(`..${sep}`) && !isAbsolute(inner)
  return isInside ? file : undefined
}

/** Names for several files that are called the same: "name.pdf", "name (2).pdf" and so on. */
export function numberedName(wanted: string, number: number): string {
  const { name, ext } = parse(wanted)
  return number === 1 ? wanted : `${name} (${number})${ext}`
}
