import { BUILT_IN, type ManagerName, neverSaveDomains } from '../../ext/settings/passwords.ts'
import { isRecord } from '../../messages/define.ts'
import type { Login, SentName } from '../../messages/passwords.ts'
import { swallow } from '../../platform/debug.ts'
import type { FrameSender, PageView } from '../../platform/pages/pageView.ts'
import { sinceTyping } from '../../platform/pages/remote/keyboardLoan.ts'
import type { NativeWindow } from '../../platform/windows/nativeWindow.ts'
import { isScripted } from '../page/scriptedPages.ts'
import { settings } from '../settings/settings.ts'
import { getTabIDFromWebContents, listenerOf } from '../tabs/viewManager.ts'
import { oneAtATime } from '../util/overlap.ts'
import { isSafeOnTheWay } from '../util/serviceAddress.ts'
import { outwaitTyping } from '../windows/attention.ts'
import { showMessageBox } from '../windows/dialogs.ts'
import { hostOfDocument, placeOfLogins } from './hosts.ts'
import type { PasswordManager } from './manager.ts'
import { rememberPassword } from './redaction.ts'
import { activeManagerName, loadManager } from './registry.ts'

/** Who has typed within that time may only be looking for the next word. */
const WRITING_IS_OVER = 5000

const unlocks = new Map<ManagerName, { window: NativeWindow; outcome: Promise<boolean> }>()

/** Requests that meet the lock together share one unlock, and a cancel ends them all. */
export function unlock(
  manager: PasswordManager,
  window: NativeWindow,
  isUnexpected?: boolean,
): Promise<boolean> {
  const running = unlocks.get(manager.name)
  if (running) {
    // The user would wait for a prompt that they can't see.
    if (running.window !== window) running.window.focus().catch(swallow)
    return running.outcome
  }
  const outcome = manager.unlock(window, isUnexpected).finally(() => unlocks.delete(manager.name))
  unlocks.set(manager.name, { window, outcome })
  return outcome
}

interface Asker {
  hostname: string
  place: string
  window: NativeWindow
}

/** Nothing while the manager stays locked. An automatic request opens no dialog: it has no `openLock`. */
async function getLogins(
  manager: PasswordManager,
  { hostname, place }: Asker,
  openLock?: () => Promise<boolean>,
): Promise<Login[] | undefined> {
  const auto = !openLock
  if ((auto && !manager.isUnlocked()) || !(await manager.checkIfConfigured())) return undefined
  const logins = await manager.getSuggestions(hostname, auto, place)
  if (logins || auto) return logins
  return (await openLock()) ? manager.getSuggestions(hostname, auto, place) : undefined
}

/** Who asks, as far as it is a site in a tab. What the frame says about itself is never used. */
function askerOf({ page, frameURL, frameOrigin }: FrameSender): Asker | undefined {
  const hostname = hostOfDocument(frameURL, frameOrigin)
  const place = placeOfLogins(frameURL)
  const window = getTabIDFromWebContents(page) === undefined ? undefined : listenerOf(page)
  return hostname && place && window ? { hostname, place, window } : undefined
}

/** A login has no scheme, and anybody on the way can forge a host's http page. */
const mayFillUnasked = ({ page, frameURL }: FrameSender) => isSafeOnTheWay(frameURL) && !isScripted(page)

const logFailure = (error: unknown) =>
  console.error(`Failed to get password suggestions: ${(error as Error).message}`)

/** Gives how many logins the frame has got: only that of `username`, if there is one, and no single one of another name. */
async function sendLogins(sender: FrameSender, auto: boolean, username = ''): Promise<number> {
  const name = activeManagerName()
  const asker = askerOf(sender)
  if (!name || !asker || (auto && !mayFillUnasked(sender))) return 0
  const { hostname, window } = asker
  const isForProgram = waiting.has(sender.page)
  try {
    const manager = await loadManager(name)
    const openLock = async () => {
      if (!isForProgram) return unlock(manager, window)
      await outwaitTyping(window)
      return unlock(manager, window, (await sinceTyping(window)) < WRITING_IS_OVER)
    }
    const logins = await getLogins(manager, asker, auto ? undefined : openLock)
    if (!logins) return 0
    const named = logins.filter(login => login.username.toLowerCase() === username.toLowerCase())
    if (username && named.length === 0 && logins.length === 1) return 0
    const credentials = (named.length > 0 ? named : logins).map(login => ({
      username: login.username,
      password: login.password,
    }))
    for (const { password } of credentials) rememberPassword(password)
    const { page, frameId } = sender
    // Dropped if the frame has gone on to another document meanwhile.
    const send = () => page.sendToFrame(frameId, 'password-autofill-match', { credentials, hostname, auto })
    // One that is filled in focuses its field, while the user may be typing in another. Of several they have to choose.
    const isFilled = !auto && waiting.has(page) && credentials.length === 1
    await (isFilled ? page.remote.lendFocus(send) : send())
    return credentials.length
  } catch (error) {
    logFailure(error)
    if (auto) return 0
    const detail = (error as Error).message
    await showMessageBox({
      parent: window,
      type: 'error',
      message: 'Nothing was filled in',
      detail,
      buttons: ['OK'],
    })
    return 0
  }
}

interface Waiter {
  onNothing(): void
  /** The user has to choose one of several logins in the page. */
  onChoice(): void
}

/** Who has last asked for a page to be filled, and would wait in vain without a word. */
const waiting = new WeakMap<PageView, Waiter>()

/** Fills in the login whose name stands in the page, or the only one where none does. Gives what ends the wait. */
export function fillPage(page: PageView, waiter: Waiter): () => void {
  waiting.set(page, waiter)
  page.send('password-autofill-shortcut').catch(swallow)
  return () => waiting.delete(page)
}

export const nothingIsFilled = (page: PageView): void => waiting.get(page)?.onNothing()

export async function answerRequest(data: unknown, sender: FrameSender): Promise<void> {
  const { auto, username } = isRecord(data) ? data : {}
  if (auto === true) return void (await sendLogins(sender, true))
  const waiter = waiting.get(sender.page)
  // A user who asks may want another account than the one in the field.
  const count = await sendLogins(sender, false, waiter && typeof username === 'string' ? username : '')
  if (count === 0) waiter?.onNothing()
  else if (count > 1) waiter?.onChoice()
}

/** By page, the last one, and whether its next document is to have it: what comes later may be about another account. */
const sentNames = new WeakMap<PageView, SentName & { place: string; isForNext: boolean }>()

export function noteSentName(data: unknown, sender: FrameSender): void {
  const { page, frameId } = sender
  const place = askerOf(sender)?.place
  sentNames.delete(page)
  if (!place || !isRecord(data) || typeof data.name !== 'string') return
  const passwordKey = typeof data.passwordKey === 'string' ? data.passwordKey : undefined
  sentNames.set(page, { name: data.name, passwordKey, place, isForNext: frameId === page.documentId })
}

export function takeSentName(sender: FrameSender): SentName | undefined {
  const { page, frameId } = sender
  const sent = sentNames.get(page)
  if (!sent?.isForNext || frameId !== page.documentId) return undefined
  sent.isForNext = false
  const { name, passwordKey, place } = sent
  return place === askerOf(sender)?.place ? { name, passwordKey } : undefined
}

/** The site may have completed it to an address. */
function hasSent(name: string, { page }: FrameSender, place: string): boolean {
  const sent = sentNames.get(page)
  return sent?.place === place && isNameIn(`${name}@`, sent.name)
}

/** Whose password was changed. Of two accounts that had the same one, a page without a name may mean either. */
function nameOfChanged(replaced: string, saved: readonly Login[]): string | undefined {
  const [changed, ...others] = new Set(
    saved.filter(({ password }) => password === replaced).map(({ username }) => username),
  )
  return others.length === 0 ? changed : undefined
}

/** As it is saved: a page may write it in other capitals. */
function spellingOf(name: string, saved: readonly Login[]): string {
  const names = saved.map(({ username }) => username)
  const isSame = (each: string) => each.toLowerCase() === name.toLowerCase()
  return names.includes(name) ? name : (names.find(isSame) ?? name)
}

const isNameIn = (address: string, name: string) => address.toLowerCase().startsWith(`${name.toLowerCase()}@`)

/**
 * Whose password was changed, where the saved `owner` had the old one. The page may show the address of an account that is
 * saved by its name. But none has two names, and whoever sets the password of another account may have to enter their own.
 * Empty where only the user knows.
 */
function nameToOffer(owner: string, shown: string | undefined, mayOnlyConfirm: boolean): string {
  if (shown === undefined) return mayOnlyConfirm ? '' : owner
  const isOwn =
    isNameIn(shown, owner) ||
    isNameIn(owner, shown) ||
    (!mayOnlyConfirm && shown.includes('@') !== owner.includes('@'))
  return isOwn ? owner : shown
}

/** A page sees from the save bar whether it has guessed a password. By their sites, those that were wrong. */
type Misses = Map<string, Set<string>>
const MOST_MISSES = 5
const wrongOldPasswords: Misses = new Map()
const wrongPasswords: Misses = new Map()

const mayGuess = (misses: Misses, site: string) => (misses.get(site)?.size ?? 0) < MOST_MISSES

function noteMiss(misses: Misses, site: string, password: string): void {
  if (mayGuess(misses, site)) misses.set(site, (misses.get(site) ?? new Set()).add(password))
}

/** By their sites, those last found, as they were: the site may refuse a new password that the user has saved by then. */
const changedLogins = new Map<string, Login>()

function findChanged(site: string, replaced: string, saved: readonly Login[]): string | undefined {
  if (saved.length === 0 || !mayGuess(wrongOldPasswords, site)) return undefined
  const before = changedLogins.get(site)
  const username =
    nameOfChanged(replaced, saved) ?? (before?.password === replaced ? before.username : undefined)
  if (username === undefined) noteMiss(wrongOldPasswords, site, replaced)
  else changedLogins.set(site, { username, password: replaced })
  return username
}

/** A login that is reported later must not be judged or offered before an earlier one. */
const inLine = oneAtATime()

/** Has the window offer to save a submitted login, unless it is saved already. */
export async function handleReportedLogin(data: unknown, sender: FrameSender): Promise<void> {
  const asker = askerOf(sender)
  if (!asker || !isRecord(data) || activeManagerName() !== BUILT_IN) return
  const { username: shown, otherName, password, replaced } = data
  const mayOnlyConfirm = data.mayOnlyConfirm === true
  const domain = asker.place
  if (typeof password !== 'string') return
  if (neverSaveDomains(settings.get('passwordsNeverSaveDomains')).includes(domain)) return
  try {
    // Whoever has signed in types on elsewhere, so no PIN is asked: while it locks, a saved login is offered again. To
    // keep silent about it would tell a page, which the bar pushes down, and a passer-by that they have guessed right.
    const unlocked = await inLine(async () => getLogins(await loadManager(BUILT_IN), asker))
    const saved = unlocked ?? []
    const names = [shown, otherName]
      .filter(name => typeof name === 'string')
      .map(name => spellingOf(name, saved))
    const savedName = names.find(name => saved.some(login => login.username === name))
    const sureName = data.isSureName === true ? names[0] : undefined
    const isChange = typeof replaced === 'string'
    const owner = isChange && savedName === undefined ? findChanged(domain, replaced, saved) : undefined
    // While the saved ones are locked, the user has to say whose password it was.
    const shownName = isChange && !unlocked ? (sureName ?? '') : names[0]
    const username =
      savedName ?? (owner === undefined ? shownName : nameToOffer(owner, sureName, mayOnlyConfirm))
    if (username === undefined) return
    // The user may confirm by their own password what they do with the account of somebody else.
    const mayBeOfOther = data.mayBeOfOther === true && !hasSent(username, sender, domain)
    const known = mayBeOfOther ? saved : saved.filter(login => login.username === username)
    const isSaved = known.some(login => login.password === password)
    if (known.length > 0 && !isSaved) noteMiss(wrongPasswords, domain, password)
    // After too many, what is saved is offered like all else.
    if (isSaved && mayGuess(wrongPasswords, domain))
      asker.window.send('passwordIsSaved', { domain, username })
    else asker.window.send('offerToSavePassword', { domain, username, password })
  } catch (error) {
    logFailure(error)
  }
}
