import { basename } from 'node:path'
import { isRecord } from '../../messages/define.ts'
import { TAB_PARTITION } from '../../messages/tabs/pages.ts'
import { withinHostOf } from '../../platform/pages/download.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { startDownload } from '../downloads/downloads.ts'
import type { AppPage } from './appPage.ts'

/** The PDF viewer's, which also asks by itself when a file is damaged: the server must not lead it to another site. */
async function save(url: string, window: NativeWindow): Promise<void> {
  try {
    await startDownload(url, { partition: TAB_PARTITION, window, mayFollow: withinHostOf(url) })
  } catch (error) {
    window.send('download-info', {
      id: '',
      path: '',
      name: basename(new URL(url).pathname),
      status: 'interrupted',
      size: { received: 0, total: 0 },
      error: (error as Error).message,
    })
  }
}

/** Does for an app's page what a browser window does when a tab's page tells it of these. */
export function hearPage(window: NativeWindow, appPage: AppPage, name: string, data: unknown): void {
  if (name === 'downloadFile' && typeof data === 'string' && URL.canParse(data)) save(data, window)
  if (name === 'wheel-event' && isRecord(data)) appPage.turnWheel(data)
}
