import { createHash } from 'node:crypto'
import { copyFile, mkdir, readdir, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { swallow } from '../debug.ts'
import type { Conversion } from './manifest.ts'

/** The engine refuses a folder with such names at its top, and writes one of them itself. */
const isLeftOut = (path: string) => path === '.git' || (/^_[^/]*$/.test(path) && path !== '_locales')

/** Thousands of files at once would keep the whole program busy. */
const AT_A_TIME = 50

async function inGroups<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  for (let first = 0; first < items.length; first += AT_A_TIME) {
    results.push(...(await Promise.all(items.slice(first, first + AT_A_TIME).map(work))))
  }
  return results
}

/** Every file with its size and time. Links are followed, but for broken ones and those that lead in a circle. */
async function listFiles(
  folder: string,
  inner = '',
  above: string[] = [],
): Promise<[string, number, number][]> {
  const real = await realpath(join(folder, inner))
  if (above.includes(real)) return []
  const names = (await readdir(real)).sort()
  const lists = await inGroups(names, async (name): Promise<[string, number, number][]> => {
    const path = inner ? `${inner}/${name}` : name
    const found = isLeftOut(path) ? undefined : await stat(join(real, name)).catch(swallow)
    if (found?.isDirectory()) return listFiles(folder, path, [...above, real])
    return found?.isFile() ? [[path, found.size, found.mtimeMs]] : []
  })
  return lists.flat()
}

const stampOf = (copy: string) => `${copy}.stamp`

export async function removeCopy(copy: string): Promise<void> {
  await rm(stampOf(copy), { force: true })
  await rm(copy, { recursive: true, force: true })
}

/** The engine writes into the folder that it loads, so it gets a copy. One that is up to date is left as it is. */
export async function makeCopy(source: string, copy: string, { manifest, files }: Conversion): Promise<void> {
  const own = await listFiles(source)
  const added = { ...files, 'manifest.json': JSON.stringify(manifest) }
  const stamp = createHash('sha256')
    .update(JSON.stringify([source, own, added]))
    .digest('hex')
  const isThere = await stat(join(copy, 'manifest.json')).catch(() => undefined)
  if (isThere && stamp === (await readFile(stampOf(copy), 'utf8').catch(() => ''))) return

  await removeCopy(copy)
  const copied = own.map(([path]) => path).filter(path => !Object.hasOwn(added, path))
  for (const folder of new Set([...copied, ...Object.keys(added)].map(dirname))) {
    await mkdir(join(copy, folder), { recursive: true })
  }
  await inGroups(copied, path => copyFile(join(source, path), join(copy, path)))
  await inGroups(Object.entries(added), ([path, text]) => writeFile(join(copy, path), text))
  await writeFile(stampOf(copy), stamp)
}
