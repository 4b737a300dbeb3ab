import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  readFileSync,
  readlinkSync,
  realpathSync,
} from 'node:fs'
import { dirname, resolve } from 'node:path'
import writeFileAtomic from 'write-file-atomic'

/** The text of another program's file; nothing when there is none. Fails when it is there and can't be read. */
export function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

/** Writes another program's file whole or not at all. It keeps its mode and a link to it; a new one is private. */
export function replaceFile(file: string, text: string): void {
  if (existsSync(file)) {
    // The rename would go through, though the user has locked the file.
    accessSync(file, constants.W_OK)
    writeFileAtomic.sync(file, text)
  } else if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) {
    replaceFile(resolve(realpathSync(dirname(file)), readlinkSync(file)), text)
  } else {
    writeFileAtomic.sync(file, text, { mode: 0o600 })
  }
}
