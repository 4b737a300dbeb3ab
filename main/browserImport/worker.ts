import { once } from 'node:events'
import { parentPort, workerData } from 'node:worker_threads'
import type { FoundBrowser, ImportOptions, ImportRunResult } from '../../messages/browserImport.ts'
import type { ImportItem } from '../../messages/places/places.ts'
import { detect, publicList } from './profiles.ts'
import { readProfile } from './readProfile.ts'

/** What the worker is started for: to read a profile or, without one, to look for browsers. */
export interface ImportTask {
  options?: ImportOptions
}

export type FromImportWorker = FoundBrowser[] | ImportRunResult | ImportItem[]

/** Few enough that neither the main process nor the history is busy for long with one message. */
const BATCH = 500

const port = parentPort!
const send = (message: FromImportWorker): void => port.postMessage(message)

/** Answers what was read, and then a batch of items for each message, until an empty one says that all are sent. */
async function sendProfile(options: ImportOptions): Promise<void> {
  const { result, items } = readProfile(options)
  send(result)
  for (let sent = 0; sent < items.length + BATCH; sent += BATCH) {
    await once(port, 'message')
    send(items.slice(sent, sent + BATCH))
  }
}

const { options } = workerData as ImportTask
if (options) await sendProfile(options)
else send(publicList(detect()))
