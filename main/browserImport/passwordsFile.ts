import { readFile, stat, unlink } from 'node:fs/promises'
import path from 'node:path'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { showOpenDialog } from '../windows/dialogs.ts'
import { inspectCsv } from './inspectCsv.ts'

const MAX_CSV_BYTES = 20 * 1024 * 1024

/** The file that each window has chosen. Windows never name a path, so they can delete no other file. */
const csvPicked = new WeakMap<NativeWindow, string>()

async function choose(parent: NativeWindow): Promise<string | undefined> {
  const testFile = process.env.CORVELLA_TEST_PICK_CSV
  if (testFile) return path.resolve(testFile)
  const [file] = await showOpenDialog({
    parent,
    title: 'Choose the passwords CSV file you exported',
    filters: [{ name: 'CSV files', extensions: ['csv'] }],
  })
  return file
}

async function read(file: string): Promise<string> {
  const found = await stat(file).catch((error: NodeJS.ErrnoException) => {
    throw error.code === 'ENOENT' ? new Error('That file is gone.') : error
  })
  if (!found.isFile()) throw new Error('That is not a file.')
  if (found.size > MAX_CSV_BYTES) throw new Error('That file is too large for a password export.')
  return readFile(file, 'utf8')
}

export function handlePasswordsFiles(): void {
  handle('import:csvPick', async (_, window) => {
    const file = await choose(window)
    if (file === undefined) return undefined
    const inspection = inspectCsv(await read(file))
    csvPicked.set(window, file)
    return { fileName: path.basename(file), ...inspection }
  })

  handle('import:csvDelete', async (_, window) => {
    const file = csvPicked.get(window)
    if (file === undefined) throw new Error('No CSV file was chosen in this window.')
    const fileName = path.basename(file)
    const failure = await unlink(file).catch((error: NodeJS.ErrnoException) => error)
    if (failure && failure.code !== 'ENOENT') {
      throw new Error(
        `Could not delete ${fileName} (${failure.code ?? failure.message}). Delete it yourself.`,
      )
    }
    csvPicked.delete(window)
    return { fileName, alreadyGone: failure !== undefined }
  })

  handle('import:csvForget', (_, window) => {
    csvPicked.delete(window)
  })
}
