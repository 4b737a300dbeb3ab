import { cpSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { changePreferences, overlay, setDamagedAside } from './preferences.ts'
import { CRASHES, removeTraces } from './traces.ts'

/** Desktop commands that Chromium runs by itself and that must do nothing: menu entries for the installed app,
 *  and opening an outside program without asking the user. */
const SILENCED = ['xdg-desktop-menu', 'xdg-icon-resource', 'update-desktop-database', 'xdg-open', 'xdg-email']

/** Without a title bar the toolkit would draw its minimise, maximise and close signs over the interface's own. */
const captionSigns = (hasTitleBar: boolean) =>
  `[Settings]\ngtk-decoration-layout=${hasTitleBar ? ':minimize,maximize,close' : ':'}\n`

/** Set at every start. */
const PREFERENCES = {
  // Also the check for a captive portal, which asks Google and opens a tab of Chromium's.
  alternate_error_pages: { enabled: false },
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  // "Uninstall" in the engine's title bar asks for this at the next start, and installing the app again would hang.
  storage_partitions: { should_garbage_collect: false },
  webkit: { webprefs: { minimum_font_size: 6 } },
}

/** Debian's package hunspell-en-us has it in Chromium's format. */
const SYSTEM_DICTIONARY = '/usr/share/hunspell-bdic/en_US.bdic'
const DICTIONARY = 'en-US-10-2.bdic'

export interface EngineFolders {
  /** Chromium's own folder of this profile. */
  data: string
  /** The folder below it with Chromium's settings and records. */
  records: string
  environment: NodeJS.ProcessEnv
}

function writeOnce(file: string, text: string, mode?: number): void {
  if (!existsSync(file)) writeFileSync(file, text, { mode })
}

/** Chromium underlines wrong words only with a dictionary, and would fetch a missing one from Google. */
function prepareSpelling(data: string): Record<string, unknown> {
  const file = join(data, 'Dictionaries', DICTIONARY)
  if (!existsSync(file) && existsSync(SYSTEM_DICTIONARY)) cpSync(SYSTEM_DICTIONARY, file)
  // Other systems have a spelling check of their own.
  if (process.platform !== 'linux') return { browser: { enable_spellchecking: true } }
  const isThere = existsSync(file)
  return {
    browser: { enable_spellchecking: isThere },
    spellcheck: { dictionary: '', dictionaries: isThere ? ['en-US'] : [] },
  }
}

/** Makes the engine's folders below the profile's folder and the environment that Chromium runs in. */
export function prepareProfile(userDataPath: string, hasTitleBar: boolean): EngineFolders {
  const data = join(userDataPath, 'engine')
  const records = join(data, 'Default')
  mkdirSync(records, { recursive: true })
  removeTraces(records)
  setDamagedAside(join(data, 'Local State'))
  changePreferences(records, stored => overlay(stored, { ...PREFERENCES, ...prepareSpelling(data) }))
  if (process.platform !== 'linux') return { data, records, environment: process.env }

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
    records,
    environment: {
      ...process.env,
      PATH: [commands, process.env.PATH].join(delimiter),
      // Else they would lie outside the profile, a guest's too.
      BREAKPAD_DUMP_LOCATION: join(data, CRASHES),
      XDG_CONFIG_DIRS: [desktop, process.env.XDG_CONFIG_DIRS || '/etc/xdg'].join(delimiter),
    },
  }
}
