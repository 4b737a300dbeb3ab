import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import { destroyAllViews, keepTexts } from '../tabs/viewManager.ts'
import { stopAllProcesses } from '../util/processRunner.ts'
import { args, corvProfile, RELAUNCHED, userDataPath } from '../util/program.ts'
import { flushStores } from '../util/store.ts'
import { session } from '../windows/session.ts'
import { countWindows, goesOnWith } from '../windows/unsavedWork.ts'
import { windows } from '../windows/windows.ts'
import { removeGuestFolder } from './guestCleaner.ts'
import { startCopy } from './launch.ts'

const beforeQuit = new Set<() => void | Promise<void>>()
let isQuitting = false

/** What a feature must bring to an end before the program goes. */
export function onQuit(listener: () => void | Promise<void>): void {
  beforeQuit.add(listener)
}

export async function quit(): Promise<void> {
  if (isQuitting) return
  isQuitting = true
  await Promise.allSettled(windows.getAll().map(win => win.close()))
  const tabs = session.forNextStart?.tasks.flatMap(task => task.tabs) ?? []
  await keepTexts(tabs.map(({ id }) => id)).catch(swallow)
  await Promise.allSettled([...beforeQuit].map(async listener => listener()))
  await Promise.all([flushStores(), stopAllProcesses()])
  // Asked to end while it starts, the program has no engine yet.
  await platform?.engine.quit()
  if (corvProfile?.isGuest) removeGuestFolder(userDataPath)
  process.exit()
}

/** As at a logout, nobody is asked about unsaved work. The next run gives it back, and has to know that it is unsaved. */
export async function quitUnasked(): Promise<void> {
  await Promise.allSettled(platform?.pages.all().map(page => page.wouldAsk()) ?? [])
  await quit()
}

/** After the listener that frees the profile's lock: else the new program would hand over to this one. */
const startNext = (args: readonly string[], folder?: string) =>
  process.once('exit', () => startCopy(args, 'ignore', process.env, folder))

/** Quits, and starts the program anew as it was started this time. */
export function relaunch(): void {
  if (isQuitting) return
  session.forgetNothing()
  startNext([...args.filter(arg => arg !== RELAUNCHED), RELAUNCHED])
  quit()
}

/** A launch that comes while the program quits is one for the next program. Gives whether it was. */
export function leaveToNext(args: readonly string[], folder: string): boolean {
  if (isQuitting) startNext(args, folder)
  return isQuitting
}

/** Where the program goes on, the next browser window has the tabs of the last. */
export async function afterLastWindow(): Promise<void> {
  const goesOn = await goesOnWith(countWindows())
  // The user may have opened the next one meanwhile.
  if (windows.count() > 0) return
  if (goesOn) destroyAllViews()
  else quit()
}
