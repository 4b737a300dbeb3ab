import { copyFile, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { handle } from '../../platform/router.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { userDataPath } from '../util/program.ts'
import { showOpenDialog } from '../windows/dialogs.ts'

const PICTURES = [{ name: 'Image files', extensions: ['jpg', 'jpeg', 'png', 'gif', 'webp'] }]
/** Photographs straight from a camera are larger than any window; a smaller copy reaches it sooner. */
const SENT_WHOLE = 3 * 1024 * 1024
const LARGEST_WINDOW = { width: 3840, height: 2160 }

const file = () => join(userDataPath, 'newTabBackground')

async function fitToWindow(picture: Buffer): Promise<Buffer> {
  if (picture.length <= SENT_WHOLE) return picture
  const { default: sharp } = await import('sharp')
  return sharp(picture)
    .autoOrient()
    .resize({ ...LARGEST_WINDOW, fit: 'outside', withoutEnlargement: true })
    .webp({ quality: 85 })
    .toBuffer()
    .catch(() => picture)
}

async function read(): Promise<string | undefined> {
  const picture = await readFile(file()).catch(() => undefined)
  // Without a type the engine looks at the bytes: the file has no ending.
  return picture && `data:application/octet-stream;base64,${(await fitToWindow(picture)).toString('base64')}`
}

async function choose(window: NativeWindow): Promise<boolean> {
  const [chosen] = await showOpenDialog({ filters: PICTURES, parent: window })
  if (!chosen) return false
  // A copy that fails half-way must not take the old picture with it.
  const copy = `${file()}.new`
  try {
    await copyFile(chosen, copy)
    await rename(copy, file())
  } finally {
    await rm(copy, { force: true })
  }
  return true
}

/** Keeps the picture that the user has put behind the new tab page. */
export function initialize(): void {
  handle('readNewTabBackground', read)
  handle('chooseNewTabBackground', (_, window) => choose(window))
  handle('removeNewTabBackground', () => rm(file(), { force: true }))
}
