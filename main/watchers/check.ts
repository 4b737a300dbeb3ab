import type { Watcher } from '../../messages/watchers.ts'
import { messageOf } from '../util/errors.ts'
import { alertUser } from './alert.ts'
import { isExcusable, isNews, judge } from './conditions.ts'
import { watchesSame } from './form.ts'
import { loadHidden } from './loadHidden.ts'
import { announce, checking, watchers } from './watcherList.ts'

async function readAndJudge(asked: Watcher): Promise<void> {
  const reading = await loadHidden(asked, {
    isNews: text => isNews(asked, text),
    isExcusable: text => isExcusable(asked, text),
  }).catch(error => ({ problem: messageOf(error) }))
  const watcher = watchers.find(asked.id)
  if (!watcher) return
  // Edited meanwhile: this reading must not become the baseline of another page.
  if (!watchesSame(asked, watcher)) return readAndJudge(watcher)
  const result: Partial<Watcher> =
    'text' in reading
      ? { ...judge(watcher, reading.text), isDirect: reading.isDirect, hasFailures: reading.hasFailures }
      : { lastCheck: Date.now(), lastError: reading.problem }
  await watchers.note(watcher.id, result)
  if (result.lastMessage) alertUser(watcher, result.lastMessage)
}

/** False when there is no such watcher. One whose check is under way gets no second. */
export async function checkWatcher(id: string, { manual }: { manual: boolean }): Promise<boolean> {
  const watcher = watchers.find(id)
  if (!watcher || checking.has(id)) return watcher !== undefined
  checking.add(id)
  announce({ kind: 'checking', id })
  try {
    await readAndJudge(watcher)
  } finally {
    checking.delete(id)
    announce({ kind: 'changed', id, manual })
  }
  return true
}
