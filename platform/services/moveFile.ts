import { randomBytes } from 'node:crypto'
import { copyFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/**
 * Whatever stands at `to` stays as it is until the whole file can take its place. Only then does `choosePath` say where in
 * the same folder that is.
 */
export async function moveFile(
  from: string,
  to: string,
  { signal, choosePath = () => to }: { signal?: AbortSignal; choosePath?: () => string } = {},
): Promise<void> {
  const beside = join(dirname(to), `.${randomBytes(8).toString('hex')}.part`)
  try {
    await rename(from, beside).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EXDEV') throw error
      return copyFile(from, beside)
    })
    signal?.throwIfAborted()
    await rename(beside, choosePath())
  } finally {
    await rm(beside, { force: true })
  }
  await rm(from, { force: true })
}
