import { join } from 'node:path'
import writeFileAtomic from 'write-file-atomic'
import { handle } from '../../platform/router.ts'
import { settings } from '../settings/settings.ts'
import { userDataPath } from '../util/program.ts'

/** Keeps the bookmarks as a file that every browser reads, should the database ever be lost. */
export function initialize(): void {
  handle('saveBookmarksBackup', async html => {
    await writeFileAtomic(join(userDataPath, 'bookmarksBackup.html'), html)
    // A failed write has thrown by now: it is tried again with the next check.
    settings.set('lastBookmarksBackup', Date.now())
  })
}
