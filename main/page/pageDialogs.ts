import { hostAndPortOf } from '../../ext/addresses.ts'
import type { PageDialogAnswer, PageDialogRequest } from '../../messages/page/pageDialogs.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { DialogAnswer, PageDialog } from '../../platform/pages/questions.ts'
import { typingInPages } from '../../platform/pages/remote/typing.ts'
import { neighbours } from '../neighbours.ts'
import { getTabIDFromWebContents } from '../tabs/viewManager.ts'
import { windows } from '../windows/windows.ts'

/** From the second dialog of a page on, its user may silence it. */
const FREE_DIALOGS = 1
const TYPING_IS_OVER = 10_000
/** What ends every question unanswered. */
const PAGE_IS_GONE = ['document-gone', 'render-process-gone', 'destroyed'] as const

/** How many dialogs the page's present document has shown; `Infinity` once it is silenced. */
const shownDialogs = new WeakMap<PageView, number>()

export type ShownDialog = Omit<PageDialogRequest, 'id' | 'tabId' | 'isUnexpected'>

let lastId = 0
const openDialogs = new WeakMap<PageView, ShownDialog>()

/** Hears of each question as it comes, and once more when the user says no to it. */
type DialogListener = (dialog: ShownDialog, isDeclined: boolean, page: PageView) => void

interface Listening {
  page: PageView
  /** Also to the pages that this one has opened. */
  withOpened: boolean
  /** A program works in the page, and not only the user. */
  works: boolean
}

const listeners = new Map<DialogListener, Listening>()

const listenersIn = (page: PageView) =>
  [...listeners].filter(([, each]) => each.page === page || (each.withOpened && each.page === page.opener))

/** Whether the page's own script asks: a no is an answer like another, and the page goes on. */
export const isOfScript = ({ type }: ShownDialog): boolean => type === 'confirm' || type === 'prompt'

/** The question on which the page stands still now. */
export const dialogOf = (page: PageView): ShownDialog | undefined => openDialogs.get(page)

/** Tells of the page's questions to the user, mostly a program that works there; the result stops that. */
export function onDialog(
  page: PageView,
  listener: DialogListener,
  { works = true, withOpened = false } = {},
): () => void {
  listeners.set(listener, { page, works, withOpened })
  return () => listeners.delete(listener)
}

function tellListeners(page: PageView, dialog: ShownDialog, isDeclined: boolean): void {
  for (const [tell] of listenersIn(page)) tell(dialog, isDeclined, page)
}

/** An alert can only be closed. */
const canDecline = ({ type }: ShownDialog) => type !== 'alert'

/**
 * Every window gets a tab's question, as any of them may come to show the tab; the first answer counts. None is needed
 * once the signal has fired.
 */
async function ask(
  page: PageView,
  request: ShownDialog,
  signal?: AbortSignal,
): Promise<PageDialogAnswer | undefined> {
  const appWindow = neighbours.corvApps?.windowOf(page)
  const tabId = appWindow ? String(page.id) : getTabIDFromWebContents(page)
  if (tabId === undefined) return undefined
  const askers = () => (appWindow ? [appWindow] : windows.getAll())
  const id = ++lastId
  const isOwn = request.type === 'leave' || request.type === 'resend'
  const needsNoAnswer = isOwn ? PAGE_IS_GONE : ([...PAGE_IS_GONE, 'dialog-closed'] as const)
  openDialogs.set(page, request)
  tellListeners(page, request, false)
  const isTyping = page.window !== undefined && typingInPages(page.window).quiet < TYPING_IS_OVER
  const isUnexpected = listenersIn(page).some(([, { works }]) => works) && isTyping
  const answers: Promise<PageDialogAnswer | undefined>[] = askers().map(win =>
    win.ask('showPageDialog', { id, tabId, isUnexpected, ...request }),
  )
  let end = () => {}
  const ended = new Promise<undefined>(resolve => {
    end = () => resolve(undefined)
  })
  for (const event of needsNoAnswer) page.once(event, end)
  signal?.addEventListener('abort', end)
  try {
    const answer = await Promise.any([...answers, ended])
    // Before the page hears it, and goes on.
    if (answer?.isAccepted === false && canDecline(request)) tellListeners(page, request, true)
    return answer
  } finally {
    if (openDialogs.get(page) === request) openDialogs.delete(page)
    for (const event of needsNoAnswer) page.off(event, end)
    for (const win of askers()) win.send('endPageDialog', id)
  }
}

export async function showDialog(page: PageView, dialog: PageDialog): Promise<DialogAnswer | undefined> {
  const shown = shownDialogs.get(page) ?? 0
  const { type, message, defaultText, url } = dialog
  const extension = neighbours.extensions?.ownerOfAddress(url)
  const request: ShownDialog = {
    type,
    message,
    defaultText,
    site: extension?.name ?? (hostAndPortOf(url) || 'This page'),
    canSilence: shown >= FREE_DIALOGS,
  }
  if (shown === Number.POSITIVE_INFINITY) {
    // Whoever silences a page says no to all that it asks from then on.
    tellListeners(page, request, canDecline(request))
    return undefined
  }
  if (shown === 0) page.once('document-gone', () => shownDialogs.delete(page))
  shownDialogs.set(page, shown + 1)

  const answer = await ask(page, request)
  if (answer?.isSilenced) shownDialogs.set(page, Number.POSITIVE_INFINITY)
  return answer
}

const askAbout = (page: PageView, type: 'leave' | 'resend', signal?: AbortSignal) =>
  ask(page, { type, message: '', defaultText: '', site: '', canSilence: false }, signal)

export const mayLeave = async (page: PageView, signal: AbortSignal): Promise<boolean> =>
  (await askAbout(page, 'leave', signal))?.isAccepted ?? true

export const maySendAgain = async (page: PageView): Promise<boolean> =>
  (await askAbout(page, 'resend'))?.isAccepted ?? false
