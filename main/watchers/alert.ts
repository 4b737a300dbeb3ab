import { setTimeout as sleep } from 'node:timers/promises'
import type { Watcher } from '../../messages/watchers.ts'
import { swallow } from '../../platform/debug.ts'
import { showNotification } from '../../platform/services/notifications.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { emit, emitError, isRunning } from '../agent/sessions.ts'
import { startTask } from '../agent/tasks.ts'
import { beforeSelecting } from '../agent/tools/selectedTab.ts'
import { uiRequest } from '../agent/uiRequest.ts'
import { wrapUntrusted } from '../agent/untrusted.ts'
import { recordings } from '../skills/activity.ts'
import { runSkillInWindow } from '../skills/replay.ts'
import { skills } from '../skills/skillList.ts'
import { messageOf } from '../util/errors.ts'
import { windows } from '../windows/windows.ts'
import { PAGE_CHANGED } from './conditions.ts'
import { updateWatcher } from './watcherList.ts'

/** For the page in its new tab. */
const LOAD_PAUSE = 3000

/** Those in which an action has opened its tab and is about to begin. */
const reserved = new WeakSet<NativeWindow>()

const isOccupied = (window: NativeWindow) => isRunning(window) || recordings.has(window)

async function openInBrowser(url: string): Promise<void> {
  const window = windows.getCurrent()
  if (!window) return
  await window.focus()
  await uiRequest(window, 'new-tab', { url })
}

async function notify({ id, name, url }: Watcher, body: string): Promise<void> {
  const window = windows.getCurrent()
  const end = window && (await showNotification(window, { title: `Corvella: ${name}`, body }).ended)
  if (end !== 'clicked') return
  await openInBrowser(url)
  await updateWatcher({ id, read: true })
}

function agentTask({ name, url, prompt }: Watcher, message: string): string {
  const event = message.startsWith(PAGE_CHANGED)
    ? PAGE_CHANGED + wrapUntrusted(undefined, message.slice(PAGE_CHANGED.length))
    : message
  return `My page watcher "${name}" just triggered on ${url}: ${event}\n\nWhat I asked to happen next: ${prompt}`
}

/** False when the window has turned to something else meanwhile. */
async function openForAction(window: NativeWindow, url: string): Promise<boolean> {
  reserved.add(window)
  try {
    await beforeSelecting(window)
    const id = isOccupied(window) ? null : await uiRequest(window, 'new-tab', { url })
    if (!id) return false
    await sleep(LOAD_PAUSE)
    await beforeSelecting(window)
    if (isOccupied(window)) return false
    // Skill and agent work in the selected tab, and must not take over the one that the user went back to.
    return (await uiRequest(window, 'switch-tab', { id })) === true && !isOccupied(window)
  } finally {
    reserved.delete(window)
  }
}

async function runAction(watcher: Watcher, message: string): Promise<void> {
  const { action, name, url, skillId, prompt } = watcher
  const window = windows.getCurrent()
  if (action === 'notify' || !window || isOccupied(window) || reserved.has(window)) return
  if (!(await openForAction(window, url))) return
  if (action === 'agent' && prompt) {
    emit(window, { kind: 'action', label: `Page watcher "${name}": ${prompt}` })
    await startTask(window, agentTask(watcher, message))
  }
  const skill = action === 'skill' && skills.find(skillId)
  if (!skill) return
  await runSkillInWindow(window, skill, {}, { attended: false }).catch(error => {
    const message = `Watcher "${name}": ${messageOf(error)}`
    emitError(window, { title: "Couldn't run the skill", message, retry: false })
  })
}

/** Tells the user that a watcher has fired, and starts what is to follow. */
export function alertUser(watcher: Watcher, message: string): void {
  notify(watcher, message).catch(swallow)
  runAction(watcher, message).catch(swallow)
}
