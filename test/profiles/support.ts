import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { isAlive } from '../../main/startup/profile.ts'
import type { ProfileEntry } from '../../messages/profiles.ts'
import { type BrowserWindow, findWindowAt, keepTrying, NO_WARNING, xdotool } from '../support/browser.ts'
import { invoke } from '../support/ipc.ts'

export const CARD = '.corv-profile-popover:popover-open'
export const DIALOG = '.profile-dialog'

export const control = (key: string): string => `[data-key="${key}"]`
export const has = (selector: string): string => `document.querySelector('${selector}') !== null`
export const textOf = (selector: string): string => `document.querySelector('${selector}')?.textContent`
export const FOCUSED = 'document.activeElement.dataset.key'

export const storedProfiles = (base: string): ProfileEntry[] =>
  JSON.parse(readFileSync(join(base, 'profiles.json'), 'utf8')).profiles

/** A base folder in which these profiles exist beside the main one. */
export function baseWith(...profiles: (Partial<ProfileEntry> & { id: string })[]): string {
  const base = mkdtempSync(join(tmpdir(), 'corvella-base-'))
  writeFileSync(join(base, 'profiles.json'), JSON.stringify({ profiles }))
  for (const { id } of profiles) {
    if (id !== 'default') mkdirSync(join(base, 'Profiles', id), { recursive: true })
  }
  return base
}

export async function openCard(window: BrowserWindow): Promise<void> {
  await window.until('document.hasFocus()')
  xdotool('key', 'ctrl+shift+o')
  await window.until(has(CARD))
}

/** A browser that another one has launched, with `CORVELLA_TEST_CHILD_CDP` set. */
export interface Child extends BrowserWindow {
  pid: number
  port: number
  end(signal?: NodeJS.Signals): Promise<void>
}

const children = new Set<Child>()

export async function findChild(folder: string, pidFile = 'corvella-profile.pid'): Promise<Child> {
  const firstNumber = (file: string) =>
    keepTrying(file, () => Number.parseInt(readFileSync(join(folder, file), 'utf8'), 10))
  const pid = await firstNumber(pidFile)
  const port = await firstNumber('engine/DevToolsActivePort')
  const window = await findWindowAt(port, `${has('#navbar')} && document.readyState === 'complete'`)
  const child: Child = {
    ...window,
    pid,
    port,
    async end(signal = 'SIGTERM') {
      children.delete(child)
      if (isAlive(pid)) process.kill(pid, signal)
      // Its engine outlives a kill by a moment, in which it writes into the folder.
      const isInUse = () => execFileSync('ps', ['-ewwo', 'args='], { encoding: 'utf8' }).includes(folder)
      await keepTrying('the end of a launched browser', () => !isAlive(pid) && !isInUse())
    },
  }
  children.add(child)
  for (const [key, value] of Object.entries(NO_WARNING)) await invoke(child, 'settingChanged', { key, value })
  // On a slow computer the warning can be there already.
  await child.evaluate(`document.querySelector('.message-box')?.close()`)
  return child
}

export async function endChildren(): Promise<void> {
  await Promise.all([...children].map(child => child.end()))
}
