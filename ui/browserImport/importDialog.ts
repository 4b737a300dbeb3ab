import type { ImportSources } from '../../messages/browserImport.ts'
import { bookmarkConverter } from '../bookmarks/bookmarkConverter.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { ipc } from '../util/ipc.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { type Choice, createForm, HTML_SOURCE, selectionOf } from './importForm.ts'
import { createPasswordSteps, forgetPasswordsFile } from './passwordSteps.ts'
import { type Summary, summarize, summarizeFailure, summarizeHtml } from './summary.ts'

export interface OpenOptions {
  /** A browser's id, or "html" for a bookmarks file. */
  source?: unknown
  /** "csv" begins with the passwords. */
  view?: unknown
}

const overlay = makeOverlay({
  id: 'corv-browser-import',
  title: 'Import from another browser',
  icon: 'carbon:import-export',
  sub: 'Bookmarks and history into this profile. Passwords through a CSV file.',
  onClose: forgetPasswordsFile,
})

let data: ImportSources
let choice: Choice

function primary(caption: string, onClick: () => void): HTMLButtonElement {
  const element = button(caption, onClick)
  element.classList.add('primary')
  element.dataset.autofocus = ''
  return element
}

function draw(...content: HTMLElement[]): void {
  overlay.body.replaceChildren(...content)
  overlay.focusFirst()
}

function showError(text: string): void {
  const alert = make('p', 'import-outcome error', icon('carbon:warning-alt'), make('span', '', text))
  alert.role = 'alert'
  draw(alert, buttonRow(primary('Close', overlay.close)))
}

function showPasswordSteps(): void {
  const { browser } = selectionOf(data, choice)
  const { lockhavenUrl } = data
  draw(createPasswordSteps({ overlay, browser, lockhavenUrl, onBack: showForm }))
}

function showForm(): void {
  const { form, showProgress } = createForm({
    data,
    choice,
    redraw(focused) {
      showForm()
      document.getElementById(focused)?.focus()
    },
    onCancel: overlay.close,
    onPasswords: showPasswordSteps,
    onSubmit: () => (choice.browser === HTML_SOURCE ? importFile() : importProfile()),
  })

  /** The import goes on when the dialog is closed meanwhile; only its summary is not shown. */
  async function run(progress: string, work: () => Promise<Summary>): Promise<void> {
    overlay.busy = true
    showProgress(progress)
    overlay.focusFirst()
    const summary = await work().catch((error: Error) =>
      summarizeFailure(error.message || 'The import failed.'),
    )
    if (!form.isConnected) return
    overlay.busy = false
    showSummary(summary)
  }

  function importProfile(): void {
    const { browser, profile, takes } = selectionOf(data, choice)
    if (!browser || !profile) return
    const options = {
      browser: browser.id,
      profile: profile.key,
      bookmarks: takes.bookmarks,
      history: takes.history && choice.range,
    }
    run(`Importing from ${browser.name}...`, async () =>
      summarize(await ipc.invoke('import:run', options), data.retentionDays),
    )
  }

  async function importFile(): Promise<void> {
    try {
      const html = await bookmarkConverter.openFile()
      if (html === undefined || !form.isConnected) return
      run('Importing the HTML file...', async () => summarizeHtml(await bookmarkConverter.import(html)))
    } catch (error) {
      if (form.isConnected) showSummary(summarizeFailure((error as Error).message))
    }
  }

  draw(form)
}

function showSummary({ headline, source, rows, errors }: Summary): void {
  const isFine = errors.length === 0
  const head = make(
    'p',
    'import-headline',
    icon(isFine ? 'carbon:checkmark-outline' : 'carbon:warning-alt'),
    make('span', '', headline),
  )
  head.role = 'status'
  head.classList.toggle('error', !isFine)
  const list = make(
    'dl',
    'import-results',
    ...rows.flatMap(({ title, text }) => [make('dt', '', title), make('dd', '', text)]),
    ...errors.flatMap(text => [make('dt', 'error', 'Not imported'), make('dd', '', text)]),
  )
  draw(
    head,
    ...(source ? [make('p', 'import-note', source)] : []),
    list,
    buttonRow(button('Import more', showForm), primary('Done', overlay.close)),
  )
}

export async function openImportDialog({ source, view }: OpenOptions = {}): Promise<void> {
  overlay.show()
  const loading = make('p', 'import-note', 'Looking for browsers on this computer...')
  loading.role = 'status'
  overlay.body.replaceChildren(loading)
  try {
    const found = await ipc.invoke('import:detect')
    if (!loading.isConnected) return
    data = found
  } catch (error) {
    console.warn('Looking for browsers failed:', error)
    if (loading.isConnected) showError('Could not look for browsers.')
    return
  }
  const [first] = data.browsers
  const wanted = source === HTML_SOURCE ? undefined : (data.browsers.find(({ id }) => id === source) ?? first)
  choice = {
    browser: wanted?.id ?? HTML_SOURCE,
    profile: undefined,
    bookmarks: true,
    history: true,
    range: '90d',
  }
  if (view === 'csv') showPasswordSteps()
  else showForm()
}
