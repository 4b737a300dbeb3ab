import { l } from '../../localization/index.ts'
import type { Failure, Place } from '../../messages/places/places.ts'
import { showMessageBox } from '../elements/messageBox.ts'
import { toast } from '../elements/toast.ts'
import { readerDecision } from '../readerView/readerView.ts'
import { tasks } from '../tabState/tabState.ts'
import { ipc } from '../util/ipc.ts'
import { places } from './places.ts'
import { siteIcons } from './siteIcons.ts'
import { placeAddress } from './visitRecorder.ts'

async function tellFailure(text: string, deletion: Promise<Failure | null | void>): Promise<void> {
  const failure = await deletion.catch((error: Error) => ({ error: error.message }))
  if (!failure) return
  console.warn(text, failure.error)
  toast(text, true)
}

/** Takes a page out of the history and the bookmarks, with what else tells of visits to it. */
export function forgetPlace(url: string): Promise<Failure | null> {
  readerDecision.forgetPage(url)
  const closed = tasks.tasks.flatMap(({ tabHistory }) => tabHistory.stack.map(tab => tab.url))
  const ofPlace = closed.filter(address => placeAddress(address) === url)
  tasks.forgetClosedTabs(0, [url, ...ofPlace])
  ipc.send('tabs:forget-histories', { since: 0, url })
  return places.deleteHistory(url)
}

export const deletePlace = (url: string): Promise<void> =>
  tellFailure("The page couldn't be removed from the history.", forgetPlace(url))

/** For a list of visits: a bookmark goes with its page only if the user agrees. False when nothing was done. */
export async function deleteVisited({ url, title, isBookmarked }: Place): Promise<boolean> {
  if (isBookmarked) {
    const choice = await showMessageBox({
      type: 'question',
      message: 'Delete the bookmark too?',
      detail: `"${title}" is in your bookmarks.`,
      buttons: ['Delete', l('dialogSkipButton')],
      defaultId: 1,
    })
    if (choice !== 0) return false
  }
  deletePlace(url)
  return true
}

/** Takes away what tells of visits beside the history, after that was cleared. */
export async function forgetVisits(since: number): Promise<void> {
  tasks.forgetClosedTabs(since)
  ipc.send('tabs:forget-histories', { since })
  readerDecision.forgetPages(since)
  siteIcons.keepOnly((await places.getAllItems()).map(({ url }) => url))
}

async function deleteVisits(): Promise<Failure | null> {
  const failure = await places.deleteAllHistory()
  await forgetVisits(0)
  return failure
}

/** Clears the history and all that sites stored, if the user agrees; bookmarks stay. False when nothing was done. */
export async function clearHistory(): Promise<boolean> {
  const choice = await showMessageBox({
    type: 'warning',
    message: l('clearHistoryConfirmation'),
    buttons: [l('clearHistory'), l('dialogSkipButton')],
    defaultId: 1,
  })
  if (choice !== 0) return false
  await tellFailure("The history couldn't be cleared.", deleteVisits())
  await tellFailure("The data of the sites couldn't be cleared.", ipc.invoke('clearStorageData'))
  return true
}
