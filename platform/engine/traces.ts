import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { swallow } from '../debug.ts'
import { changePreferences, type Preferences } from './preferences.ts'

/** Chromium's own name for it, in its folder of the profile. */
export const CRASHES = 'Crashpad'

/**
 * Folders for the state of Chromium's windows: in ours the titles of private tabs, and what was typed around them. It
 * does without when a file has the name.
 */
const SESSIONS = ['Sessions', 'Sessions_Encrypted']

/**
 * Chromium keeps records of its own about what its pages visit, and takes private tabs for ordinary ones. Nothing
 * here reads them, so they are removed whenever it does not run.
 */
const RECORDS = [
  'DIPS',
  'Favicons',
  'History',
  'Network Action Predictor',
  ...SESSIONS,
  'Shortcuts',
  'Site Characteristics Database',
  'Top Sites',
  'Visited Links',
  // Among much else, the address of every download.
  'shared_proto_db',
]
/** Each partition has its own, and they outlive all that clears its data. */
const NETWORK_RECORDS = ['Network Persistent State', 'Reporting and NEL', 'Shared Dictionary']
/** What a database keeps beside its file. */
const ENDINGS = ['', '-journal', '-shm', '-wal']

function forgetSites(preferences: Preferences): void {
  delete preferences.partition?.per_host_zoom_levels
  for (const bySite of Object.values(preferences.profile?.content_settings?.exceptions ?? {})) {
    for (const site of Object.keys(bySite)) if (!site.startsWith('isolated-app:')) delete bySite[site]
  }
}

function remove(folder: string, records: readonly string[]): void {
  const names = new Set(records.flatMap(record => ENDINGS.map(ending => record + ending)))
  // Asked for one by one, those that are not there would hold up each start.
  for (const name of readdirSync(folder).filter(name => names.has(name))) {
    rmSync(join(folder, name), { recursive: true, force: true })
  }
}

function partitionsIn(folder: string): string[] {
  const all = join(folder, 'Storage', 'ext')
  if (!existsSync(all)) return []
  return readdirSync(all).flatMap(owner => readdirSync(join(all, owner)).map(name => join(all, owner, name)))
}

/** `folder` is Chromium's "Default". */
export function removeTraces(folder: string): void {
  try {
    remove(folder, RECORDS)
    for (const partition of [folder, ...partitionsIn(folder)]) remove(partition, NETWORK_RECORDS)
    // Every address with an icon would go into this file at once. Chromium does without when a folder has its name.
    mkdirSync(join(folder, 'Favicons'))
    for (const name of SESSIONS) writeFileSync(join(folder, name), '')
    changePreferences(folder, forgetSites)
    // The memory of pages that have crashed. It is last, as the program that keeps it may still hold it.
    rmSync(join(folder, '..', CRASHES), { recursive: true, force: true })
  } catch (error) {
    // A Chromium that is still ending holds its files; the next start or end removes them.
    swallow(error)
  }
}
