import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../messages/define.ts'

/** Chromium's settings of a profile, as far as they are looked into. */
export interface Preferences extends Record<string, unknown> {
  extensions?: Record<string, unknown>
  partition?: { per_host_zoom_levels?: unknown }
  profile?: { content_settings?: { exceptions?: Record<string, Record<string, unknown>> } }
}

function read(file: string): Preferences {
  try {
    const stored: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(stored) ? stored : {}
  } catch {
    // Chromium too starts anew from a file that is missing or damaged.
    return {}
  }
}

/** Only while Chromium does not run: it would write its own copy over the change. */
export function changePreferences(folder: string, change: (preferences: Preferences) => void): void {
  const file = join(folder, 'Preferences')
  const preferences = read(file)
  const before = JSON.stringify(preferences)
  change(preferences)
  const after = JSON.stringify(preferences)
  if (after === before) return
  // A program that is killed meanwhile leaves the old file or the new one.
  const unfinished = `${file}.new`
  writeFileSync(unfinished, after, { mode: 0o600 })
  renameSync(unfinished, file)
}

/**
 * Chromium starts anew from a missing file, but over a damaged one it also shows a message box of its own. On some
 * systems the key to the cookies is in there.
 */
export function setDamagedAside(file: string): void {
  try {
    if (isRecord(JSON.parse(readFileSync(file, 'utf8')))) return
  } catch (error) {
    if (!(error instanceof SyntaxError)) return
  }
  renameSync(file, `${file}-damaged-${Date.now()}`)
}

/** Sets the values of `wanted`, and leaves all that stands beside them. */
export function overlay(stored: Record<string, unknown>, wanted: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(wanted)) {
    const present = stored[name]
    if (isRecord(value) && isRecord(present)) overlay(present, value)
    else stored[name] = value
  }
}
