import { copyFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Engine } from '../engine/engine.ts'

/** A file on its way to this computer. */
export interface Download {
  /** As the site calls the file. */
  name: string
  /** Puts the file where it belongs, once it is there whole; fails when it does not arrive. */
  saveTo(path: string): Promise<void>
  cancel(): void
}

async function move(from: string, to: string): Promise<void> {
  try {
    await rename(from, to)
  } catch {
    // Another disk.
    await copyFile(from, to)
    await rm(from, { force: true })
  }
}

/** Tells of each download that a page was allowed. The file waits in the folder until somebody saves it. */
export async function watchDownloads(
  engine: Engine,
  folder: string,
  onDownload: (download: Download) => void,
): Promise<void> {
  async function watch(): Promise<void> {
    const { browser } = engine
    const settle = new Map<string, (isWhole: boolean) => void>()
    browser.on('Browser.downloadWillBegin', ({ guid, suggestedFilename: name }) => {
      const arrival = new Promise<boolean>(resolve => settle.set(guid, resolve))
      const file = join(folder, guid)
      onDownload({
        name,
        async saveTo(path) {
          if (!(await arrival)) throw new Error('The download was broken off.')
          await move(file, path)
        },
        cancel() {
          browser.tell('Browser.cancelDownload', { guid })
          arrival.then(() => rm(file, { force: true }))
        },
      })
    })
    browser.on('Browser.downloadProgress', ({ guid, state }) => {
      if (state === 'inProgress') return
      settle.get(guid)?.(state === 'completed')
      settle.delete(guid)
    })
    await browser.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: folder,
      eventsEnabled: true,
    })
  }

  await rm(folder, { recursive: true, force: true })
  engine.on('restarted', () => watch().catch(error => console.error(error)))
  await watch()
}
