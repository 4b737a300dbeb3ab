import type { MessageBoxOptions } from '../../messages/windows/windows.ts'
import { askedOnce } from '../../platform/askedOnce.ts'
import { swallow } from '../../platform/debug.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { neighbours } from '../neighbours.ts'
import { corvProfile } from '../util/program.ts'
import { outwaitTyping } from './attention.ts'
import { showMessageBox } from './dialogs.ts'
import { windows } from './windows.ts'

/** A page that saves or exports its work can be busy for so long. One that is silent for longer hangs. */
const PATIENCE = 5000
/** By then the user goes on typing elsewhere. */
const COMES_AT_ONCE = 300
const MAX_NAMES = 3
const MAX_TITLE = 60

function nameOf({ title, url }: PageView): string {
  const name = title || url
  return `"${name.length > MAX_TITLE ? `${name.slice(0, MAX_TITLE)}…` : name}"`
}

const lossOn = (names: readonly string[]) =>
  `Changes on ${new Intl.ListFormat('en').format(names)} may not be saved.`

function lossWith(pages: readonly PageView[]): string | undefined {
  const names = pages.map(nameOf)
  if (names.length === 0) return undefined
  const others = names.splice(MAX_NAMES).length
  if (others > 0) names.push(others === 1 ? 'another page' : `${others} other pages`)
  return lossOn(names)
}

/** The user decides about a page that is too busy to say. */
export const mayLoseWork = async (page: PageView): Promise<boolean> =>
  (await page.wouldAsk().catch(() => false)) ?? true

/** Says what would be lost with these pages; nothing if none of them would ask before it is left. */
async function describe(pages: readonly PageView[]): Promise<string | undefined> {
  const wouldAsk = await Promise.all(pages.map(mayLoseWork))
  return lossWith(pages.filter((_, index) => wouldAsk[index]))
}

const LOST_DOWNLOADS = 'What is still being downloaded would be lost.'

const linesOf = (...losses: (string | false | undefined)[]) => losses.filter(Boolean).join('\n')

/** Those of installed apps go on without the browser's. */
export const countWindows = (): number => windows.count() + (neighbours.corvApps?.windowCount() ?? 0)

/** An extension's window with unsaved work keeps the program, too, and on macOS it outlives all of its windows. */
export const goesOnWith = async (windowCount: number): Promise<boolean> =>
  windowCount > 0 ||
  (process.platform === 'darwin' && !corvProfile.isGuest) ||
  (await neighbours.extensions?.hasUnsavedWindow()) === true

interface Ending {
  message: string
  button: string
  detail: string | undefined
  parent?: NativeWindow
}

const questionOf = ({ message, button, detail }: Omit<Ending, 'parent'>): MessageBoxOptions => ({
  type: 'question',
  message,
  detail,
  buttons: [button, 'Cancel'],
  isOfKey: true,
})

/** The desktop's own list of windows closes one behind others, too. */
function bringForward(window: NativeWindow | undefined): void {
  if (window?.isFocused === false) window.focus().catch(swallow)
}

async function isGivenUp({ parent, ...ending }: Ending): Promise<boolean> {
  if (!ending.detail) return true
  bringForward(parent)
  return (await showMessageBox({ parent, ...questionOf(ending) })) === 0
}

/** The user is closing the window, and with it all pages that live there, and perhaps the program. */
export async function mayCloseWindow(window: NativeWindow): Promise<boolean> {
  const loss = await describe(platform.pages.all().filter(page => page.isIn(window)))
  const cutsOff = neighbours.isDownloading?.() && !(await goesOnWith(countWindows() - 1))
  const detail = linesOf(loss, cutsOff && LOST_DOWNLOADS)
  return isGivenUp({ message: 'Close this window?', button: 'Close', detail, parent: window })
}

export async function mayCloseTabs(pages: readonly PageView[], window: NativeWindow): Promise<boolean> {
  const message = `Close ${pages.length === 1 ? 'this tab' : 'these tabs'}?`
  return isGivenUp({ message, button: 'Close', detail: await describe(pages), parent: window })
}

/** These have work that a new load in another window would lose. */
export const mayMovePages = (pages: readonly PageView[], parent: NativeWindow): Promise<boolean> =>
  isGivenUp({ message: 'Move to another window?', button: 'Move', detail: lossWith(pages), parent })

/**
 * What the user has to answer before this page goes, which is to be shown with the question; nothing if it has no unsaved
 * work. Nobody waits for it, so a busy one has time to say.
 */
export async function questionBeforeClosing(
  page: PageView,
  window: NativeWindow,
  what = 'tab',
): Promise<MessageBoxOptions | undefined> {
  const closed = performance.now()
  if (!(await page.wouldAsk(PATIENCE).catch(swallow))) return undefined
  const isUnexpected = performance.now() - closed > COMES_AT_ONCE
  if (isUnexpected) await outwaitTyping(window)
  bringForward(window)
  const detail = lossOn([nameOf(page)])
  const question = questionOf({ message: `Close this ${what}?`, button: 'Close', detail })
  return { ...question, isUnexpected, isAboutPage: true }
}

export async function mayClosePage(
  page: PageView,
  window: NativeWindow,
  { what = 'tab', show = async (): Promise<void> => {} } = {},
): Promise<boolean> {
  const question = await questionBeforeClosing(page, window, what)
  if (!question) return true
  await show()
  return (await showMessageBox({ parent: window, ...question })) === 0
}

async function mayEnd(button: string): Promise<boolean> {
  const [pages, hasUnsavedWindow] = await Promise.all([
    describe(platform.pages.all()),
    neighbours.extensions?.hasUnsavedWindow(),
  ])
  const extension = hasUnsavedWindow ? "Changes in an extension's window may not be saved." : undefined
  return isGivenUp({
    message: `${button} Corvella?`,
    button,
    detail: linesOf(pages, extension, neighbours.isDownloading?.() && LOST_DOWNLOADS),
  })
}

export const mayQuit = askedOnce(() => mayEnd('Quit'))
export const mayRestart = askedOnce(() => mayEnd('Restart'))
