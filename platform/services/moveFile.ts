import { randomBytes } from 'node:crypto'
import { copyFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Whatever stands at `to` stays as it is until the whole file can take its place. */
export async function moveFile(from: string, to: string, signal?: AbortSignal): Promise<void> {
  try {
    return await rename(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
  }
  const beside = join(dirname(to), `.${randomBytes(8).toString('hex')}.part`)
  try {
    await copyFile(from, beside)
    signal?.throwIfAborted()
    await rename(beside, to)
  } finally {
    await rm(beside, { force: true })
  }
  await rm(from, { force: true })
}
