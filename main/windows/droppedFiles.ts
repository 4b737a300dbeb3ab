import { pathToFileURL } from 'node:url'
import { DROPPED_FILE } from '../../messages/windows/droppedFile.ts'
import { handle } from '../../platform/router.ts'
import { pathOfDroppedFile } from '../../platform/services/droppedFile.ts'

/** Lets a window open the files that the user drops on it. */
export function initialize(): void {
  handle(
    'getDroppedFileURL',
    async (_, window) => pathToFileURL(await pathOfDroppedFile(window, DROPPED_FILE)).href,
  )
}
