import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import type { FoundBrowser, FoundProfile } from '../../messages/browserImport.ts'
import { readJson, readText } from './limits.ts'

interface DetectedProfile extends FoundProfile {
  dir: string
}

export interface DetectedBrowser extends FoundBrowser {
  kind: Kind
  profiles: DetectedProfile[]
}

type Kind = 'chromium' | 'firefox'
type System = 'windows' | 'mac' | 'linux'
type Base = 'local' | 'roaming' | 'support' | 'config' | 'home'
type Place = readonly [base: Base, folder: string]

interface BrowserDef extends Partial<Record<System, Place>> {
  id: string
  name: string
  kind: Kind
  /** Where its earlier versions keep their profiles, and go on doing so after an update. */
  before?: Partial<Record<System, Place>>
}

const browserDefs: readonly BrowserDef[] = [
  {
    id: 'chrome',
    name: 'Google Chrome',
    kind: 'chromium',
    windows: ['local', 'Google/Chrome/User Data'],
    mac: ['support', 'Google/Chrome'],
    linux: ['config', 'google-chrome'],
  },
  {
    id: 'chromium',
    name: 'Chromium',
    kind: 'chromium',
    mac: ['support', 'Chromium'],
    linux: ['config', 'chromium'],
  },
  {
    id: 'edge',
    name: 'Microsoft Edge',
    kind: 'chromium',
    windows: ['local', 'Microsoft/Edge/User Data'],
    mac: ['support', 'Microsoft Edge'],
    linux: ['config', 'microsoft-edge'],
  },
  {
    id: 'brave',
    name: 'Brave',
    kind: 'chromium',
    windows: ['local', 'BraveSoftware/Brave-Browser/User Data'],
    mac: ['support', 'BraveSoftware/Brave-Browser'],
    linux: ['config', 'BraveSoftware/Brave-Browser'],
  },
  {
    id: 'opera',
    name: 'Opera',
    kind: 'chromium',
    windows: ['roaming', 'Opera Software/Opera Stable'],
    mac: ['support', 'com.operasoftware.Opera'],
    linux: ['config', 'opera'],
  },
  {
    id: 'operagx',
    name: 'Opera GX',
    kind: 'chromium',
    windows: ['roaming', 'Opera Software/Opera GX Stable'],
  },
  {
    id: 'vivaldi',
    name: 'Vivaldi',
    kind: 'chromium',
    windows: ['local', 'Vivaldi/User Data'],
    mac: ['support', 'Vivaldi'],
    linux: ['config', 'vivaldi'],
  },
  {
    id: 'firefox',
    name: 'Mozilla Firefox',
    kind: 'firefox',
    windows: ['roaming', 'Mozilla/Firefox'],
    mac: ['support', 'Firefox'],
    linux: ['config', 'mozilla/firefox'],
    before: { linux: ['home', '.mozilla/firefox'] },
  },
]

const MAX_LOCAL_STATE = 16 * 1024 * 1024
const MAX_PROFILES_INI = 1024 * 1024
const MAX_PROFILES = 50
const MAX_NAME = 80
const NAME_RE = /^(?![. ]+$)[^\\/:*?"<>|\0]{1,128}$/

interface Roots {
  system: System
  bases: Record<Base, string>
  /** The end-to-end tests have a folder that stands for all of these. */
  isTest: boolean
}

function findRoots(): Roots {
  const { CORVELLA_TEST_BROWSER_ROOTS: testRoots, LOCALAPPDATA, APPDATA, XDG_CONFIG_HOME = '' } = process.env
  const home = testRoots ? path.resolve(testRoots) : homedir()
  const system = process.platform === 'darwin' ? 'mac' : 'linux'
  return {
    system: testRoots || process.platform === 'win32' ? 'windows' : system,
    isTest: Boolean(testRoots),
    bases: {
      home,
      local: testRoots ? path.join(home, 'Local') : LOCALAPPDATA || path.join(home, 'AppData/Local'),
      roaming: testRoots ? path.join(home, 'Roaming') : APPDATA || path.join(home, 'AppData/Roaming'),
      support: path.join(home, 'Library/Application Support'),
      config: path.isAbsolute(XDG_CONFIG_HOME) ? XDG_CONFIG_HOME : path.join(home, '.config'),
    },
  }
}

const isFile = (file: string) => statSync(file, { throwIfNoEntry: false })?.isFile() === true

const isInside = (folder: string, file: string) => {
  const way = path.relative(folder, file)
  return way !== '' && !way.startsWith('..') && !path.isAbsolute(way)
}

const keyOf = (id: string, dir: string): string =>
  createHash('sha256').update(`${id}\0${dir}`).digest('hex').slice(0, 16)

function chromiumProfile(id: string, dir: string, name: string): DetectedProfile[] {
  const has = {
    bookmarks: isFile(path.join(dir, 'Bookmarks')),
    history: isFile(path.join(dir, 'History')),
  }
  if (!has.bookmarks && !has.history) return []
  return [{ key: keyOf(id, dir), name: name.slice(0, MAX_NAME), dir, has }]
}

/** The names that the user gave the profiles, by folder. */
function readProfileNames(folder: string): [folder: string, name: string][] {
  try {
    const state = readJson(path.join(folder, 'Local State'), MAX_LOCAL_STATE) as {
      profile?: { info_cache?: Record<string, { name?: unknown } | null> }
    } | null
    return Object.entries(state?.profile?.info_cache ?? {}).map(([dir, info]) => {
      const name = typeof info?.name === 'string' ? info.name.trim() : ''
      return [dir, name || dir]
    })
  } catch {
    return []
  }
}

function chromiumProfiles(id: string, folder: string): DetectedProfile[] {
  const named = readProfileNames(folder)
    .slice(0, MAX_PROFILES)
    .filter(([dir]) => NAME_RE.test(dir))
    .flatMap(([dir, name]) => chromiumProfile(id, path.join(folder, dir), name))
  if (named.length > 0) return named
  // Some of the family keep a single profile, and not all of those in a folder of its own.
  return [path.join(folder, 'Default'), folder].flatMap(dir => chromiumProfile(id, dir, 'Default'))
}

interface Section {
  name: string
  values: Partial<Record<string, string>>
}

function parseIni(text: string): Section[] {
  const sections: Section[] = []
  for (const line of text.split(/\r?\n/)) {
    const name = /^\s*\[(.*)\]\s*$/.exec(line)?.[1]
    if (name !== undefined) sections.push({ name, values: {} })
    const [, key, value] = /^\s*([^=;#]+?)\s*=\s*(.*?)\s*$/.exec(line) ?? []
    const section = sections.at(-1)
    if (key && section) section.values[key] = value
  }
  return sections
}

/** Where a profile lies: inside the browser's folder, or wherever the user has put it. */
function firefoxFolder({ values }: Section, folder: string, isTest: boolean): string | undefined {
  const { Path: place, IsRelative: isRelative } = values
  if (!place) return undefined
  if (isRelative === '0') return path.isAbsolute(place) && !isTest ? path.resolve(place) : undefined
  const dir = path.resolve(folder, place)
  return isInside(folder, dir) ? dir : undefined
}

function firefoxProfiles(id: string, folder: string, isTest: boolean): DetectedProfile[] {
  const sections = parseIni(readText(path.join(folder, 'profiles.ini'), MAX_PROFILES_INI))
    .filter(({ name }) => /^Profile\d+$/.test(name))
    .slice(0, MAX_PROFILES)
  const found = new Map<string, DetectedProfile>()
  for (const section of sections) {
    const dir = firefoxFolder(section, folder, isTest)
    if (!dir || found.has(dir) || !isFile(path.join(dir, 'places.sqlite'))) continue
    const name = (section.values.Name || path.basename(dir)).slice(0, MAX_NAME)
    found.set(dir, { key: keyOf(id, dir), name, dir, has: { bookmarks: true, history: true } })
  }
  return [...found.values()]
}

/** Finds the other browsers of this user that have something to take over. */
export function detect(): DetectedBrowser[] {
  const { system, bases, isTest } = findRoots()
  return browserDefs.flatMap(({ id, name, kind, before, [system]: place }) => {
    const profiles = [before?.[system], place].flatMap(each => {
      if (!each) return []
      const folder = path.join(bases[each[0]], each[1])
      try {
        return kind === 'firefox' ? firefoxProfiles(id, folder, isTest) : chromiumProfiles(id, folder)
      } catch {
        // One broken folder must not hide the others.
        return []
      }
    })
    return profiles.length > 0 ? [{ id, name, kind, profiles }] : []
  })
}

/** What a window may know: no folders. */
export const publicList = (browsers: readonly DetectedBrowser[]): FoundBrowser[] =>
  browsers.map(({ id, name, profiles }) => ({
    id,
    name,
    profiles: profiles.map(({ key, name, has }) => ({ key, name, has })),
  }))
