import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { fromBufferPromise, getFileNameLowLevel } from 'yauzl'
import { fileInside } from '../../../platform/files.ts'
import type { FileReader } from '../manifest.ts'

/** The entries by their names, in the order of the archive. The names of folders end in a slash. */
export type Archive = Map<string, Buffer>

/** In bytes, of all entries together. */
const MAX_UNPACKED = 600 * 1024 * 1024

/** Fails at an entry of another size than the archive's directory says: a small one could fill the memory. */
export async function unzip(bytes: Buffer, most = MAX_UNPACKED): Promise<Archive> {
  const zip = await fromBufferPromise(bytes, { lazyEntries: true, decodeStrings: false })
  const archive: Archive = new Map()
  let size = 0
  for await (const entry of zip.eachEntry()) {
    size += entry.uncompressedSize
    if (size > most) throw new Error('The extension is too large to install.')
    const { generalPurposeBitFlag, fileNameRaw, extraFields } = entry
    const name = getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true)
    archive.set(name, await buffer(await zip.openReadStreamPromise(entry)))
  }
  return archive
}

/** Where an entry belongs, or nothing when its name leads elsewhere on any system. */
export function safeEntryPath(folder: string, name: string): string | undefined {
  const isUnsafe = name === '' || /^(?:[/\\]|[a-z]:)/i.test(name) || name.split(/[/\\]/).includes('..')
  return isUnsafe ? undefined : fileInside(folder, name)
}

/** Every entry becomes a plain file, also one that says it is a link. What was written before a failure stays. */
export function writeFiles(folder: string, archive: Archive): void {
  for (const [name, content] of archive) {
    if (/[/\\]$/.test(name)) continue
    const file = safeEntryPath(folder, name)
    if (!file) throw new Error(`The package contains an unsafe file path: ${name.slice(0, 200)}`)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, content)
  }
}

/** Some archives have backslashes in their names. */
export const zipText =
  (archive: Archive): FileReader =>
  path =>
    (archive.get(path) ?? archive.get(path.replaceAll('/', '\\')))?.toString() ?? null
