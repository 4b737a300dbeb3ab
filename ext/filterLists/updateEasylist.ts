import { execFile } from 'node:child_process'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import writeFileAtomic from 'write-file-atomic'

/** Gives the texts of EasyList and EasyPrivacy. */
export type ListSource = () => Promise<string[]>

const NAMES = ['easylist.txt', 'easyprivacy.txt']
const LIMIT = 60_000

const DEBIAN_PACKAGE = 'webext-ublock-origin-chromium'
const IN_PACKAGE = 'usr/share/chromium/extensions/ublock-origin/assets/thirdparties/easylist'

export const fromPublisher =
  (origin = 'https://easylist.to'): ListSource =>
  async () => {
    const lists: string[] = []
    for (const name of NAMES) {
      const response = await fetch(`${origin}/easylist/${name}`, { signal: AbortSignal.timeout(LIMIT) })
      if (response.status !== 200) throw new Error(`${response.url} answered with ${response.status}`)
      lists.push(await response.text())
    }
    return lists
  }

/** The package is only unpacked: installed, it would be an extension in every Chromium of this computer. */
export const fromDebian: ListSource = async () => {
  const cwd = await mkdtemp(join(tmpdir(), 'corvella-lists-'))
  const run = (program: string, ...args: string[]) =>
    promisify(execFile)(program, args, { cwd, timeout: LIMIT })
  const download = () => run('apt-get', 'download', DEBIAN_PACKAGE)
  try {
    // A new computer knows no packages yet, and an old one versions that are gone.
    await download().catch(() => run('apt-get', 'update').then(download, download))
    const [archive = ''] = await readdir(cwd)
    await run('dpkg-deb', '-x', archive, 'unpacked')
    return await Promise.all(NAMES.map(name => readFile(join(cwd, 'unpacked', IN_PACKAGE, name), 'utf8')))
  } finally {
    await rm(cwd, { recursive: true, force: true })
  }
}

const isKept = (line: string) => !line.includes('##') && !line.includes('#@') && !line.trim().startsWith('!')

/** Writes the lists of the first source that has both. Else the file stays, and the error names each reason. */
export async function updateEasylist(file: string, sources: readonly ListSource[]): Promise<void> {
  const reasons: string[] = []
  for (const source of sources) {
    try {
      const lists = await source()
      if (!lists.every(list => list.trimStart().startsWith('[Adblock')))
        throw new Error('what came is no filter list')
      return await writeFileAtomic(file, lists.join('\n').split('\n').filter(isKept).join('\n'))
    } catch (error) {
      const { message, cause } = error as Error
      reasons.push((cause instanceof Error ? cause.message || message : message).split('\n')[0]!)
    }
  }
  throw new Error(reasons.join('; '))
}
