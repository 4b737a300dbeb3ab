import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { FilterStore } from '../../ext/blocklistEngine/store.ts'

/** Reads the lists in a thread that ends with the work, and takes its memory along. */
export async function readLists(workerFile: URL, files: readonly string[]): Promise<FilterStore> {
  const [store] = await once(new Worker(workerFile, { workerData: files }), 'message')
  return store
}
