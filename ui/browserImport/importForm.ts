import type { FoundBrowser, FoundProfile, HistoryRange, ImportSources } from '../../messages/browserImport.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { weeksOf } from './summary.ts'

export const HTML_SOURCE = 'html'

/** What the user has set in the form; it outlives the form, which is drawn anew for every source. */
export interface Choice {
  /** A browser's id, or `HTML_SOURCE`. */
  browser: string
  profile: string | undefined
  bookmarks: boolean
  history: boolean
  range: HistoryRange
}

interface FormOptions {
  data: ImportSources
  choice: Choice
  /** The form shows another source from now on; the select with this name keeps the focus. */
  redraw(focused: string): void
  onCancel(): void
  onPasswords(): void
  onSubmit(): void
}

interface Selection {
  browser: FoundBrowser | undefined
  profile: FoundProfile | undefined
  /** What is both wanted and there. */
  takes: { bookmarks: boolean; history: boolean }
}

export function selectionOf({ browsers }: ImportSources, choice: Choice): Selection {
  const browser = browsers.find(({ id }) => id === choice.browser)
  const profile = browser?.profiles.find(({ key }) => key === choice.profile) ?? browser?.profiles[0]
  return {
    browser,
    profile,
    takes: {
      bookmarks: choice.bookmarks && profile?.has.bookmarks === true,
      history: choice.history && profile?.has.history === true,
    },
  }
}

function select(
  id: string,
  options: readonly (readonly [value: string, label: string])[],
  value: string,
  onChange: (value: string) => void,
): HTMLSelectElement {
  const element = make('select', 'field')
  element.id = id
  element.append(...options.map(([option, label]) => new Option(label, option, false, option === value)))
  element.addEventListener('change', () => onChange(element.value))
  return element
}

const row = (label: string, control: HTMLElement) =>
  make('label', 'import-row', make('span', '', label), control)

interface KindOptions {
  icon: IconName
  title: string
  note: string
  isThere: boolean
  isWanted: boolean
  onChange(isWanted: boolean): void
}

function kindRow({ icon: name, title, note, isThere, isWanted, onChange }: KindOptions): HTMLElement {
  const box = make('input')
  box.type = 'checkbox'
  box.disabled = !isThere
  box.checked = isThere && isWanted
  box.addEventListener('change', () => onChange(box.checked))
  const text = make(
    'span',
    '',
    make('strong', '', title),
    make('small', '', isThere ? note : 'This profile has none.'),
  )
  const element = make('label', 'import-kind', box, icon(name), text)
  element.classList.toggle('missing', !isThere)
  return element
}

/** What is taken over from a browser's profile. */
function kinds({ data, choice }: FormOptions, profile: FoundProfile, onChange: () => void): HTMLElement {
  const range = select(
    'corv-bi-range',
    [
      ['90d', 'Last 90 days'],
      ['all', 'All history'],
    ],
    choice.range,
    value => {
      choice.range = value as HistoryRange
    },
  )
  range.ariaLabel = 'History time range'
  const update = () => {
    range.disabled = !selectionOf(data, choice).takes.history
    onChange()
  }
  const weeks = weeksOf(data.retentionDays)
  const group = make(
    'fieldset',
    'import-kinds',
    kindRow({
      icon: 'carbon:bookmark',
      title: 'Bookmarks',
      note: 'Folders become tags. Bookmarks you already have are not added twice.',
      isThere: profile.has.bookmarks,
      isWanted: choice.bookmarks,
      onChange(isWanted) {
        choice.bookmarks = isWanted
        update()
      },
    }),
    kindRow({
      icon: 'carbon:time',
      title: 'Browsing history',
      note: `Pages and when you last visited them. Corvella keeps ${weeks} weeks of history, so older pages are skipped.`,
      isThere: profile.has.history,
      isWanted: choice.history,
      onChange(isWanted) {
        choice.history = isWanted
        update()
      },
    }),
    range,
  )
  group.ariaLabel = 'What to import'
  update()
  return group
}

function passwordsBox(browserName: string, onClick: () => void): HTMLElement {
  const text = `Corvella never reads another browser's password store. Export them as a CSV file from ${browserName} instead.`
  return make(
    'div',
    'import-box',
    icon('carbon:password'),
    make('strong', '', 'Passwords'),
    make('p', '', text),
    button('Import passwords from a CSV file...', onClick),
  )
}

/** Lets the user choose what is imported, and from where. */
export function createForm(options: FormOptions) {
  const { data, choice, redraw, onCancel, onPasswords, onSubmit } = options
  const { browser, profile } = selectionOf(data, choice)

  const submit = make('button', 'button primary', browser ? 'Import' : 'Choose HTML file...')
  const controls = make('fieldset', 'import-controls')
  const status = make('p', 'import-note')
  status.role = 'status'
  const updateSubmit = () => {
    const { takes } = selectionOf(data, choice)
    submit.disabled = browser !== undefined && !takes.bookmarks && !takes.history
  }

  if (data.browsers.length === 0) {
    controls.append(
      make(
        'p',
        'import-note',
        'No other browser was found on this computer (Chrome, Edge, Brave, Opera, Vivaldi, Firefox). You can still import a bookmarks HTML file that another browser exported.',
      ),
    )
  }
  const sources = [
    ...data.browsers.map(({ id, name }) => [id, name] as const),
    [HTML_SOURCE, 'Bookmarks HTML file'] as const,
  ]
  const from = select('corv-bi-browser', sources, choice.browser, id => {
    choice.browser = id
    choice.profile = undefined
    redraw('corv-bi-browser')
  })
  from.dataset.autofocus = ''
  controls.append(row('From', from))

  if (browser && profile) {
    const profiles = browser.profiles.map(({ key, name }) => [key, name] as const)
    const profileSelect = select('corv-bi-profile', profiles, profile.key, key => {
      choice.profile = key
      redraw('corv-bi-profile')
    })
    profileSelect.disabled = profiles.length < 2
    controls.append(row('Profile', profileSelect), kinds(options, profile, updateSubmit))
  } else {
    controls.append(
      make(
        'p',
        'import-note',
        'Choose a bookmarks file that a browser exported (Chrome: Bookmarks manager > ... > Export bookmarks; Firefox: Library > Import and Backup > Export Bookmarks to HTML). Folder names become tags.',
      ),
    )
  }
  controls.append(
    passwordsBox(browser?.name ?? 'the other browser', onPasswords),
    status,
    buttonRow(button('Cancel', onCancel), submit),
  )

  const form = make('form', '', controls)
  form.addEventListener('submit', event => {
    event.preventDefault()
    onSubmit()
  })
  return {
    form,
    /** Nothing can be changed any more: the import has begun. */
    showProgress(text: string): void {
      controls.disabled = true
      submit.textContent = text
      status.textContent = text
    },
  }
}
