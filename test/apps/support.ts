import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { InstalledApp } from '../../main/apps/store.ts'
import { removeFolder } from '../../main/util/removeFolder.ts'
import type { BrowserWindow } from '../support/browser.ts'

export const APP_ID = '0123456789abcdef'
export const IS_APP_WINDOW = `document.getElementById('bar')?.childElementCount > 0`
export const IS_BROWSER_WINDOW = `document.getElementById('navbar') !== null && document.readyState === 'complete'`

/** A profile in which a site is installed already. */
export function profileWith(app: Partial<InstalledApp> & { startUrl: string }): string {
  const folder = mkdtempSync(join(tmpdir(), 'corvella-apps-'))
  process.on('exit', () => removeFolder(folder))
  const apps = [{ id: APP_ID, name: 'Notes', scope: app.startUrl, ...app }]
  writeFileSync(join(folder, 'installedApps.json'), JSON.stringify({ version: 1, apps }))
  return folder
}

/** The text of an element of the bar; nothing while it is hidden. */
export const shown = ({ evaluate }: Pick<BrowserWindow, 'evaluate'>, selector: string) =>
  evaluate<string | undefined>(`(() => {
    const element = document.querySelector(${JSON.stringify(selector)})
    return element?.checkVisibility() ? element.textContent : undefined
  })()`)
