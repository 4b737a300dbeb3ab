import { hostAndPortOf, isWebAddress } from '../../ext/addresses.ts'
import { documentOfViewer, PDF_VIEWER } from '../../ext/viewers/addresses.ts'
import { isTextMode, MAIN_PROFILE_ONLY, type WatcherSummary } from '../../messages/watchers.ts'
import { confirmDeletion, createSubView, heading, showFailure, showRefusal } from '../agent/subView.ts'
import { openTab } from '../agent/tabRequests.ts'
import { when } from '../agent/when.ts'
import { card, deleteButton, hint, primaryButton, secondaryButton } from '../elements/formControls.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { unreadWatchers } from './unread.ts'
import { createWatcherForm, type WatcherDraft, type WatcherFormView } from './watcherForm.ts'

/** Stands above the list until it is saved or cancelled. */
let form: WatcherFormView | undefined

export const watchersView = createSubView({ icon: 'carbon:notification', title: 'Page watchers', content })

watchersView.button.classList.add('watchers-button')
unreadWatchers.showWith(count => {
  watchersView.button.dataset.count = count > 0 ? String(count) : ''
  watchersView.button.ariaLabel = `Page watchers${count > 0 ? `, ${count} unread` : ''}`
})

ipc.on('watchers:event', () => watchersView.redraw())

function edit(draft: WatcherDraft): void {
  form = createWatcherForm(draft, () => {
    form = undefined
    watchersView.redraw()
  })
  watchersView.redraw()
}

async function watchThisPage(): Promise<void> {
  const page = await ipc.invoke('watchers:currentPage')
  if (page?.url.startsWith(PDF_VIEWER)) return showRefusal("A PDF can't be watched.")
  const url = documentOfViewer(page?.url ?? '')?.href ?? page?.url
  if (!isWebAddress(url)) return showRefusal('Open the page you want to watch first.')
  edit({ url, name: page?.title || url, mode: 'changes', every: 60, action: 'notify' })
}

function schedule({ checking, active, every }: WatcherSummary): string {
  if (checking) return 'checking...'
  if (!active) return 'paused'
  return every >= 60 ? `every ${every / 60} h` : `every ${every} min`
}

function condition({ selectorText, url, mode, text, number }: WatcherSummary): string {
  const site = hostAndPortOf(url) || url
  const event = {
    changes: 'changes',
    appears: `shows "${text}"`,
    gone: `no longer shows "${text}"`,
    below: `goes below ${number}`,
    above: `goes above ${number}`,
  }[mode]
  return `When ${selectorText ? `"${selectorText.slice(0, 40)}"` : site} ${event}`
}

function checkLine({ lastCheck, lastError, lastValue = null, mode }: WatcherSummary): HTMLElement {
  const checked = `Checked ${when(lastCheck)}`
  if (lastError) return make('p', 'agent-hint watcher-problem', `${checked}. Problem: ${lastError}`)
  if (lastValue === null || isTextMode(mode)) return hint(checked)
  return hint(`${checked}. Now: ${String(lastValue).slice(0, 80)}`)
}

async function remove({ id, name }: WatcherSummary): Promise<void> {
  if (await confirmDeletion(`Delete the watcher "${name}"?`)) await ipc.invoke('watchers:delete', id)
}

function watcherCard(watcher: WatcherSummary): HTMLElement {
  const { id, name, url, active, checking, unread = false, lastMessage, lastFired } = watcher
  const update = (change: { active: boolean } | { read: true }) =>
    ipc.invoke('watchers:update', { id, ...change }).catch(showFailure)
  const markSeen = () => update({ read: true })
  const editButton = secondaryButton('Edit', () => edit(watcher))
  const checkButton = secondaryButton(checking ? 'Checking...' : 'Check now', () =>
    ipc.send('watchers:checkNow', id),
  )
  // It keeps the keyboard, which a disabled one would lose.
  checkButton.ariaDisabled = String(checking)
  // What is written in the open form would be lost.
  editButton.disabled = form !== undefined
  const buttons = make(
    'div',
    'watcher-buttons small-buttons',
    secondaryButton('Open page', () => {
      openTab(url)
      if (unread) markSeen()
    }),
    checkButton,
    secondaryButton(active ? 'Pause' : 'Resume', () => update({ active: !active })),
    editButton,
    deleteButton(() => remove(watcher).catch(showFailure)),
    ...(unread ? [secondaryButton('Mark as seen', markSeen)] : []),
  )
  const element = card(
    { id, name, aside: schedule(watcher) },
    make('p', '', condition(watcher)),
    ...(unread && lastMessage ? [make('p', 'watcher-message', `${lastMessage} (${when(lastFired)})`)] : []),
    checkLine(watcher),
    buttons,
  )
  element.classList.toggle('unread', unread)
  return element
}

async function content(): Promise<HTMLElement[]> {
  const head = heading(
    'Page watchers',
    'Corvella checks a page in the background and tells you when something appears, disappears, changes, or a price crosses your limit. Checks run while Corvella is open, using your logins.',
  )
  const { watchers, mainProfile, skills } = await ipc.invoke('watchers:list')
  if (!mainProfile) return [...head, make('p', '', MAIN_PROFILE_ONLY)]
  form?.offerSkills(skills)
  const isEmpty = watchers.length === 0 && !form
  return [
    ...head,
    form?.element ?? primaryButton('Watch this page', watchThisPage),
    ...(isEmpty ? [make('p', 'agent-hint agent-empty', 'No watchers yet.')] : watchers.map(watcherCard)),
  ]
}
