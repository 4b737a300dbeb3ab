import { button } from '../elements/dialog.ts'
import { link } from '../elements/dialogParts.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { tabs } from '../tabState/tabState.ts'
import { browserUI } from '../tabs/browserUI.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { collect, type Draft, draftOf, hasChanges, tooLarge } from './draft.ts'
import type { Editor, Selection } from './editor.ts'
import { createTabs } from './tabBar.ts'

const MAIN_ONLY =
  'The Page Reply Bot is set up from the Main profile only. Switch to the Main profile to use it.'
const NOT_FOUND = 'The Page Reply Bot files were not found next to Corvella (tools/page-reply-bot).'
const LOADING = 'Loading...'

/** Closing asks nothing, so what was not saved by then is offered at the next opening. */
let unsaved: Draft | undefined
let keepUnsaved = () => {}

const overlay = makeOverlay({
  id: 'page-bot-settings',
  title: 'Page Reply Bot',
  icon: 'carbon:chat-bot',
  sub: 'Each group is one business with its own knowledge, Facebook Page, Instagram, websites and Gmail.',
  width: 920,
  className: 'is-tall page-bot',
  onClose: () => keepUnsaved(),
})

/** The next opening shows the same. */
const selected: Selection = { tab: 'overview', kb: 'main' }

const warning = (text: string, ...actions: HTMLElement[]) =>
  make('p', 'bot-warning', icon('carbon:warning-alt'), make('span', '', text), ...actions)

/** One opening of the screen. */
function createScreen() {
  const pill = make('span', 'bot-pill')
  const message = Object.assign(make('p', 'bot-message'), { role: 'status' })
  /** Stands in the tabs' place while there is nothing to set up. */
  const notice = Object.assign(make('p', 'bot-status'), { role: 'status', hidden: true })
  const warnings = make('div', 'bot-warnings')
  const offer = warning(
    'Your last changes were not saved.',
    link('Bring them back', bringBack),
    link('Discard them', () => answerOffer(undefined)),
  )
  offer.hidden = true
  const saveButton = button('Save settings', () => editor.save(saveButton))
  saveButton.classList.add('primary')
  saveButton.disabled = true
  let isLoaded = false
  let isSaving = false
  let lastLoad = 0

  function say(text: string, isError = false): void {
    message.textContent = text
    message.classList.toggle('is-error', isError)
  }

  const busy: Editor['busy'] = async (pressed, label, work) => {
    // Two works can share a button, as when two files are removed: the first gives the caption back.
    if (!pressed || pressed.disabled) return work()
    const { textContent } = pressed
    const hadFocus = document.activeElement === pressed
    pressed.disabled = true
    pressed.textContent = label
    try {
      return await work()
    } finally {
      pressed.textContent = textContent
      pressed.disabled = false
      // A disabled button loses the focus.
      if (hadFocus && !overlay.body.contains(document.activeElement)) pressed.focus()
    }
  }

  async function save(pressed?: HTMLButtonElement): Promise<boolean> {
    const refused = tooLarge(editor.draft)
    if (refused) {
      say(refused, true)
      return false
    }
    // What is typed from now on is not in this save.
    editor.isDirty = false
    isSaving = true
    const outcome = await busy(pressed, 'Saving...', () =>
      ipc.invoke('pageBot:save', collect(editor.draft)).catch(refusal),
    )
    isSaving = false
    if (!outcome.ok) {
      editor.isDirty = true
      say(outcome.error, true)
      if (!content.isConnected) keepChanges()
      return false
    }
    // What was left unsaved before would undo this.
    unsaved = undefined
    await load()
    const { restarted, restartError } = outcome
    if (restartError) say(`Saved, but the bot could not restart: ${restartError}`, true)
    else say(restarted ? 'Saved. The bot restarted with the new settings.' : 'Saved.')
    return true
  }

  async function load(): Promise<void> {
    const own = ++lastLoad
    const answer = await ipc.invoke('pageBot:get').catch(refusal)
    // An older answer that comes last would bring back what was just changed.
    if (own !== lastLoad || !message.isConnected) return
    if ('error' in answer) return say(answer.error, true)
    isLoaded = answer.available
    saveButton.disabled = !isLoaded
    notice.hidden = isLoaded
    if (!answer.available) notice.textContent = answer.mainOnly ? MAIN_ONLY : NOT_FOUND
    else {
      editor.status = answer
      // While a save is under way, the answer can be from before it.
      if (!editor.isDirty && !isSaving) editor.draft = draftOf(answer)
      showState()
    }
    editor.showTab(selected.tab)
    if (isLoaded) for (const panel of tabBar.panels) panel.onLoad?.()
  }

  function showState(): void {
    const { status, draft } = editor
    if (!draft.kbs.some(({ id }) => id === selected.kb)) selected.kb = draft.kbs[0]!.id
    if (!draft.groups.some(({ id }) => id === selected.group)) selected.group = draft.groups[0]?.id
    const mode = status.running?.mode === 'live' ? 'Running live' : 'Running (draft)'
    pill.textContent = status.running ? mode : 'Stopped'
    pill.classList.toggle('is-on', status.running !== null)
    warnings.replaceChildren(...status.warnings.map(text => warning(text)))
    offer.hidden = !unsaved
  }

  const ownChanges = () =>
    isLoaded && editor.isDirty && hasChanges(editor.draft, editor.status) ? editor.draft : undefined

  const keepChanges = () => {
    unsaved = ownChanges() ?? unsaved
  }

  function answerOffer(left: Draft | undefined): void {
    unsaved = left
    showState()
    editor.showTab(selected.tab)
    tabBar.focus()
  }

  function bringBack(): void {
    if (!unsaved) return
    // What was changed since then can be brought back in turn.
    const replaced = ownChanges()
    editor.draft = unsaved
    editor.isDirty = true
    answerOffer(replaced)
  }

  const editor = {
    selected,
    isDirty: false,
    say,
    busy,
    save,
    load,
    showTab(tab) {
      // Work that outlives its screen must not turn the pages of the next one.
      if (!content.isConnected) return
      if (tab !== selected.tab) content.scrollTop = 0
      selected.tab = tab
      tabBar.show(tab, isLoaded)
    },
    openHelp(address) {
      overlay.close()
      browserUI.addTab(tabs.add({ url: address }), { enterEditMode: false })
    },
    // `status` and `draft` come with the first load, and no tab shows its content before.
  } as Editor

  const tabBar = createTabs(editor)
  const content = make(
    'div',
    'bot-content',
    notice,
    offer,
    warnings,
    ...tabBar.panels.map(({ element }) => element),
  )
  for (const type of ['input', 'change']) {
    content.addEventListener(type, () => {
      editor.isDirty = true
    })
  }
  const foot = make('footer', 'bot-foot', message, button('Close', overlay.close), saveButton)
  keepUnsaved = keepChanges
  overlay.body.replaceChildren(pill, tabBar.bar, content, foot)
  editor.showTab(selected.tab)
  tabBar.focus()
  say(LOADING)
  load().then(() => message.textContent === LOADING && say(''))
}

/** Opened once more, it shows what is stored. */
export function open(): void {
  keepUnsaved()
  overlay.show()
  createScreen()
}
