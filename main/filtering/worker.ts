import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { parse } from '../../ext/blocklistEngine/parse.ts'
import { buffersOf } from '../../ext/blocklistEngine/store.ts'
import { swallow } from '../../platform/debug.ts'

function readList(file: string): string {
  try {
    const text = readFileSync(file, 'utf8')
    // No text has this byte. Among random lines there is one of a single letter, and that blocks the whole web.
    return text.includes('\0') ? '' : text
  } catch (error) {
    return swallow(error) ?? ''
  }
}

const store = parse(...(workerData as string[]).map(readList))
parentPort?.postMessage(store, buffersOf(store))
