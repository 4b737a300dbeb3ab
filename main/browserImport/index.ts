import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { FoundBrowser, ImportOptions, ImportRunResult } from '../../messages/browserImport.ts'
import type { ImportItem } from '../../messages/places/places.ts'
import { handle } from '../../platform/router.ts'
import { lockhavenUrl } from '../passwords/lockhaven/lockhavenUrl.ts'
import { places } from '../places/history.ts'
import { builtFile } from '../util/program.ts'
import { RETENTION_DAYS } from './limits.ts'
import { handlePasswordsFiles } from './passwordsFile.ts'
import type { FromImportWorker, ImportTask } from './worker.ts'

interface Reader {
  next<Message extends FromImportWorker>(): Promise<Message>
  ask<Message extends FromImportWorker>(): Promise<Message>
  end(): void
}

/** Other browsers' files are read in a thread of their own: there can be a hundred thousand pages in them. */
function startReader(task: ImportTask): Reader {
  const worker = new Worker(builtFile('browserImportWorker.js'), { workerData: task })
  const next = async () => (await once(worker, 'message'))[0]
  return {
    next,
    ask() {
      worker.postMessage('next')
      return next()
    },
    end: () => void worker.terminate(),
  }
}

/** Writes batch by batch, and counts what is new. */
async function writeItems(reader: Reader, { bookmarks, history }: ImportRunResult): Promise<void> {
  for (;;) {
    const items = await reader.ask<ImportItem[]>()
    if (items.length === 0) return
    const answer = await places.request('importPlaces', { items })
    if ('error' in answer) throw new Error(answer.error)
    if (bookmarks) {
      bookmarks.added += answer.bookmarksAdded
      bookmarks.existing += answer.bookmarksExisting
    }
    if (history) {
      history.added += answer.historyAdded
      history.existing += answer.historyExisting
    }
  }
}

async function runImport(options: ImportOptions): Promise<ImportRunResult> {
  const reader = startReader({ options })
  try {
    const result = await reader.next<ImportRunResult>()
    await writeItems(reader, result).catch(error => result.errors.push(`Saving failed: ${error.message}`))
    return result
  } finally {
    reader.end()
  }
}

/** Takes bookmarks and history over from the other browsers of this computer. */
export function initialize(): void {
  let isRunning = false

  handle('import:detect', async () => {
    const reader = startReader({})
    const browsers = await reader.next<FoundBrowser[]>()
    return { browsers, retentionDays: RETENTION_DAYS, lockhavenUrl: lockhavenUrl() }
  })

  handle('import:run', async options => {
    if (isRunning) throw new Error('An import is already running.')
    isRunning = true
    try {
      return await runImport(options)
    } finally {
      isRunning = false
    }
  })

  handlePasswordsFiles()
}
