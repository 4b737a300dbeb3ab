import { randomUUID } from 'node:crypto'
import { fill, l } from '../../localization/index.ts'
import { platform } from '../../platform/index.ts'
import type { PageView } from '../../platform/pages/pageView.ts'
import type { NewWindowRequest } from '../../platform/pages/questions.ts'
import { shell } from '../../platform/services/shell.ts'
import { filterPopups } from '../filtering/index.ts'
import { neighbours } from '../neighbours.ts'
import { sitePermissions } from '../sites/permissions.ts'
import { getTabIDFromWebContents, getWindowFromViewContents, keepPopup } from '../tabs/viewManager.ts'
import { outwaitTyping, whenShown } from '../windows/attention.ts'
import { showMessageBox } from '../windows/dialogs.ts'
import { windows } from '../windows/windows.ts'
import { mayLeave, maySendAgain, showDialog } from './pageDialogs.ts'
import { noteLinkedWindow } from './scriptedPages.ts'
import { signIn } from './signIn.ts'

/** For links to other programs: a page that has more within this time is ignored. */
const LAUNCH_WINDOW = 20_000
const MAX_LAUNCH_QUESTIONS = 2
/** Each look for the program of a link starts one itself. */
const MAX_LAUNCH_LOOKS = 6
const MAX_ADDRESS = 160

const windowOf = (page: PageView) => getWindowFromViewContents(page) ?? windows.getCurrent()

async function openNewWindow(page: PageView, request: NewWindowRequest): Promise<void> {
  if (neighbours.corvApps?.openNewWindow(page, request)) return
  const { url, hasFeatures, disposition, hasOpener } = request
  const tabId = getTabIDFromWebContents(page)
  const window = windowOf(page)
  if (!window || tabId === undefined) return
  if (url && !filterPopups(url, page)) return
  const isLink = url !== '' && url !== 'about:blank' && !hasFeatures
  if (!isLink && sitePermissions.popupBlocked(page)) return
  const popupId = randomUUID()
  const popup = request.adopt()
  if (hasOpener) noteLinkedWindow(page, popup)
  // The program goes on there, and so would whoever is typing.
  if (page.remote.hasJustActed) await outwaitTyping(window)
  keepPopup(popupId, popup)
  // What a program, or the page itself, opens where the user is not must not take their keyboard.
  const isInFront = windows.getState(window).selectedTab === tabId || page.isFocused()
  // What the opener writes into the window must not wear the address that it has only asked for.
  const args = [popupId, hasOpener ? 'about:blank' : url, isInFront && disposition !== 'background-tab']
  window.send('view-event', { tabId, event: 'did-create-popup', args })
}

/** Says yes so many times within the time of `LAUNCH_WINDOW`. */
function atMost(count: number): () => boolean {
  let left = count
  return () => {
    if (left === 0) return false
    left--
    setTimeout(() => left++, LAUNCH_WINDOW)
    return true
  }
}

const mayLookForProgram = atMost(MAX_LAUNCH_LOOKS)
const mayAskToLaunch = atMost(MAX_LAUNCH_QUESTIONS)

/** A link to another program, such as a mail address: the user decides whether it starts. */
async function openOtherApplication(page: PageView, url: string): Promise<void> {
  if (getTabIDFromWebContents(page) === undefined || !mayLookForProgram()) return
  const application = await shell.applicationFor(url.slice(0, url.indexOf(':')))
  if (!application || !(await whenShown(page)) || !mayAskToLaunch()) return

  const name = application.replace(/[^A-Za-z0-9.]/g, '')
  const choice = await showMessageBox({
    parent: windowOf(page),
    type: 'question',
    message: fill(l('openExternalApp'), { '%s': name }).replaceAll('\\', ''),
    detail: url.length > MAX_ADDRESS ? `${url.slice(0, MAX_ADDRESS)}...` : url,
    buttons: ['OK', 'Cancel'],
    isUnexpected: true,
  })
  if (choice === 0) await shell.openAddress(url)
}

/** Answers pages that want to leave their own rectangle: new windows, sign-ins, dialogs, other programs. */
export function initialize(): void {
  const { pages, requests } = platform
  pages.answer('newWindow', openNewWindow)
  pages.answer('otherApplication', openOtherApplication)
  pages.answer('dialog', showDialog)
  pages.answer('leave', mayLeave)
  pages.answer('resend', maySendAgain)
  requests.onSignIn(signIn)
}
