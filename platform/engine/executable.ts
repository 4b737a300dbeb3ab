import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome']

const USUAL_PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  win32: [process.env.LOCALAPPDATA, process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)']].flatMap(
    folder =>
      folder
        ? [
            join(folder, 'Chromium/Application/chrome.exe'),
            join(folder, 'Google/Chrome/Application/chrome.exe'),
          ]
        : [],
  ),
  linux: ['/snap/bin/chromium'],
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** The Chromium to use: the one that CORVELLA_CHROMIUM names, else the first one found on this computer. */
export function findChromium(): string | undefined {
  const chosen = process.env.CORVELLA_CHROMIUM
  if (chosen) return isExecutable(chosen) ? chosen : undefined
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean)
  const candidates = NAMES.flatMap(name => folders.map(folder => join(folder, name)))
  return [...candidates, ...(USUAL_PLACES[process.platform] ?? [])].find(isExecutable)
}
