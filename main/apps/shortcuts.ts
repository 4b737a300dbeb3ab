import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { swallow } from '../../platform/debug.ts'
import { numberedName } from '../../platform/files.ts'
import { readArguments, writeShellLink } from '../../platform/services/shellLink.ts'
import { builtFile, corvProfile, isDevelopmentMode } from '../util/program.ts'
import { writeIco } from './icoWriter.ts'
import type { AppStore, InstalledApp } from './store.ts'

export type ShortcutKind = 'desktop' | 'startMenu'

const MAX_FILE_NAME = 60
const LAST_COPY = 49

/** Only Windows has shortcuts of this form. A guest's app would be gone before its shortcut. */
export const canShortcut = (): boolean => process.platform === 'win32' && !corvProfile.isGuest

export const appUserModelId = (id: string): string => `Corvella.App.${id}`

function shortcutDirs(): Record<ShortcutKind, string> {
  const { CORVELLA_TEST_SHORTCUT_DIR: test = '', APPDATA = join(homedir(), 'AppData/Roaming') } = process.env
  if (isAbsolute(test)) return { desktop: join(test, 'Desktop'), startMenu: join(test, 'StartMenu') }
  return {
    desktop: join(homedir(), 'Desktop'),
    startMenu: join(APPDATA, 'Microsoft/Windows/Start Menu/Programs/Corvella Apps'),
  }
}

/** A name that Windows takes for a file, without its ending. */
export function safeFileName(name: string): string {
  const cleaned = name
    .replace(/[<>:"/\\|?*\p{Cc}\s]+/gu, ' ')
    .trim()
    .replace(/[. ]+$/, '')
    .slice(0, MAX_FILE_NAME)
  if (!cleaned) return 'Corvella app'
  // Windows keeps these names for devices, whatever follows the first dot.
  return /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(cleaned) ? `App ${cleaned}` : cleaned
}

/** What starts the program with an app's window, in this profile. */
function launchCommand(id: string): { target: string; args: string; cwd: string } {
  const program = fileURLToPath(builtFile('main.js'))
  const { isDefault, isGuest, id: profile } = corvProfile
  const args = [
    `"${program}"`,
    isDevelopmentMode && '--development-mode',
    !isDefault && !isGuest && `--profile=${profile}`,
    `--app-id=${id}`,
  ]
  return { target: process.execPath, args: args.filter(Boolean).join(' '), cwd: dirname(program) }
}

function freePath(folder: string, name: string): string | undefined {
  const names = Array.from({ length: LAST_COPY }, (_, index) => numberedName(`${name}.lnk`, index + 1))
  return names.map(each => join(folder, each)).find(path => !existsSync(path))
}

/** Gives the path of the new shortcut; nothing when fifty of its name are there. */
export async function makeShortcut(
  store: AppStore,
  app: InstalledApp,
  kind: ShortcutKind,
): Promise<string | undefined> {
  const folder = shortcutDirs()[kind]
  await mkdir(folder, { recursive: true })
  const path = freePath(folder, safeFileName(app.name))
  if (!path) return undefined
  const png = store.readIcon(app)
  const own = png && (await writeIco(png).then(ico => store.writeIcon(app.id, 'ico', ico), swallow))
  const link = writeShellLink({
    ...launchCommand(app.id),
    description: `${app.name} (Corvella app)`,
    icon: own ?? fileURLToPath(builtFile('app/icons/corvella.ico')),
    appUserModelId: appUserModelId(app.id),
  })
  await writeFile(path, link, { flag: 'wx' })
  return path
}

/** Whether the shortcut is gone. One that the user has moved, or has made another's, is left alone. */
export async function removeShortcut({ id }: InstalledApp, path: string): Promise<boolean> {
  const lower = (folder: string) => resolve(folder).toLowerCase()
  const { desktop, startMenu } = shortcutDirs()
  const folder = lower(dirname(resolve(path)))
  if (!/\.lnk$/i.test(path) || ![desktop, startMenu].map(lower).includes(folder)) return false
  if (!existsSync(path)) return true
  try {
    if (
      !readArguments(await readFile(path))
        .split(/\s+/)
        .includes(`--app-id=${id}`)
    )
      return false
    await rm(path)
  } catch (error) {
    console.warn('[apps] could not remove shortcut', error instanceof Error ? error.message : error)
    return false
  }
  const isLast = folder === lower(startMenu) && (await readdir(startMenu).catch(() => ['?'])).length === 0
  if (isLast) await rmdir(startMenu).catch(swallow)
  return true
}
