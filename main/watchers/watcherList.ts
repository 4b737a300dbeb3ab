import { join } from 'node:path'
import { isWebAddress } from '../../ext/addresses.ts'
import {
  MAIN_PROFILE_ONLY,
  type Watcher,
  type WatcherForm,
  type WatcherList,
  type WatcherNotices,
} from '../../messages/watchers.ts'
import { newId, openList, withFields } from '../skills/savedList.ts'
import { skills } from '../skills/skillList.ts'
import { corvProfile, userDataPath } from '../util/program.ts'
import { sendToAllWindows } from '../windows/windows.ts'
import { readForm, watchesSame } from './form.ts'

const NO_BASELINE = { lastHash: null, lastHit: false, lastValue: null, isDirect: false, hasFailures: false }

export const watchers = openList<Watcher>(
  join(userDataPath, 'watchers.json'),
  ({ name, url }) => typeof name === 'string' && isWebAddress(url),
)

/** The ids of those whose check is under way. */
export const checking = new Set<string>()

export const announce = (event: WatcherNotices['watchers:event']): void =>
  sendToAllWindows('watchers:event', event)

export const listWatchers = (): WatcherList => ({
  watchers: watchers
    .all()
    .map(({ lastHash: _, ...shown }) => ({ ...shown, checking: checking.has(shown.id) })),
  mainProfile: corvProfile.isDefault,
  skills: skills.all().map(({ id, name, unattended }) => ({ id, name, unattended })),
})

/** Gives the watcher's id. */
export async function saveWatcher(form: WatcherForm | undefined): Promise<string> {
  if (!form) throw new Error('Not allowed')
  if (!corvProfile.isDefault) throw new Error(MAIN_PROFILE_ONLY)
  const settings = readForm(form, skills.all())
  const id = watchers.find(form.id)?.id ?? newId()
  await watchers.change(all => {
    const before = watchers.find(id)
    if (!before) return [...all, { id, active: true, createdAt: Date.now(), ...settings }]
    return withFields(all, id, watchesSame(before, settings) ? settings : { ...settings, ...NO_BASELINE })
  })
  return id
}

export async function updateWatcher(
  update: { id: string; active?: boolean; read?: boolean } | undefined,
): Promise<boolean> {
  if (!update || !watchers.find(update.id)) return false
  const { id, active, read } = update
  const fields = { ...(typeof active === 'boolean' && { active }), ...(read && { unread: false }) }
  await watchers.change(all => withFields(all, id, fields))
  announce({ kind: 'changed', id })
  return true
}

export async function deleteWatcher(id: string): Promise<true> {
  await watchers.change(all => all.filter(watcher => watcher.id !== id))
  announce({ kind: 'changed' })
  return true
}

/** The watchers that ran a deleted skill go on notifying. */
export const forgetSkill = (skillId: string): Promise<void> =>
  watchers.change(all =>
    all.map(each => (each.skillId === skillId ? { ...each, action: 'notify', skillId: undefined } : each)),
  )
