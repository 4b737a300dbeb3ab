import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Desktop commands that Chromium runs by itself and that must do nothing: menu entries for the installed app,
 *  and opening an outside program without asking the user. */
const SILENCED = ['xdg-desktop-menu', 'xdg-icon-resource', 'update-desktop-database', 'xdg-open', 'xdg-email']

/** Without a title bar the toolkit would draw its minimise, maximise and close signs over the interface's own. */
const captionSigns = (hasTitleBar: boolean) =>
  `[Settings]\ngtk-decoration-layout=${hasTitleBar ? ':minimize,maximize,close' : ':'}\n`

/** What a new profile starts with; afterwards Chromium keeps the file. */
const FIRST_PREFERENCES = {
  browser: { enable_spellchecking: true },
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  webkit: { webprefs: { minimum_font_size: 6 } },
}

export interface EngineFolders {
  /** Chromium's own folder of this profile. */
  data: string
  environment: NodeJS.ProcessEnv
}

function writeOnce(file: string, text: string, mode?: number): void {
  if (!existsSync(file)) writeFileSync(file, text, { mode })
}

/** Makes the engine's folders below the profile's folder and the environment that Chromium runs in. */
export function prepareProfile(userDataPath: string, hasTitleBar: boolean): EngineFolders {
  const data = join(userDataPath, 'engine')
  const preferences = join(data, 'Default')
  mkdirSync(preferences, { recursive: true })
  writeOnce(join(preferences, 'Preferences'), JSON.stringify(FIRST_PREFERENCES))
  if (process.platform !== 'linux') return { data, environment: process.env }

  const desktop = join(userDataPath, 'engine', 'desktop')
  const commands = join(desktop, 'bin')
  mkdirSync(commands, { recursive: true })
  for (const name of SILENCED) writeOnce(join(commands, name), '#!/bin/sh\nexit 0\n', 0o755)
  for (const toolkit of ['gtk-3.0', 'gtk-4.0']) {
    mkdirSync(join(desktop, toolkit), { recursive: true })
    writeFileSync(join(desktop, toolkit, 'settings.ini'), captionSigns(hasTitleBar))
  }
  return {
    data,
    environment: {
      ...process.env,
      PATH: [commands, process.env.PATH].join(delimiter),
      XDG_CONFIG_DIRS: [desktop, process.env.XDG_CONFIG_DIRS || '/etc/xdg'].join(delimiter),
    },
  }
}
