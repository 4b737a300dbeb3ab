import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import type { PageView } from '../../platform/pages/pageView.ts'

export function fakePage(url: string, partition = TAB_PARTITION): PageView {
  const fields = { url, partition, isPrivate: partition !== TAB_PARTITION, zoomFactor: 1 }
  return Object.assign(new EventEmitter(), fields) as unknown as PageView
}

/** A file of its own that holds this value. */
export function fileWith(value: unknown): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-store-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true }))
  const file = join(folder, 'store.json')
  writeFileSync(file, JSON.stringify(value))
  return file
}
