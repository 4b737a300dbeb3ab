import type { Range } from '../../messages/sites/siteData.ts'
import { button, buttonRow } from '../elements/dialog.ts'
import { muted, PRIMARY, textButton } from '../elements/dialogParts.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { makeOverlay } from '../windows/houseOverlay.ts'
import { type Choice, clearChosen, type Item, RANGE_LABELS, type ResultLine, TITLES } from './clearing.ts'

/** With `allTime`, the item's name in the warning that it does not follow the range. */
const ITEMS: { key: Item; icon: IconName; description: string; allTime?: string }[] = [
  {
    key: 'history',
    icon: 'carbon:time',
    description:
      'Pages you visited, by their last visit. Bookmarked pages stay. If Sync is on, your other devices lose them too.',
  },
  {
    key: 'downloads',
    icon: 'carbon:download',
    description:
      'The Downloads list (Ctrl+J) for the chosen time range, by when each download started, and finished items in ' +
      'the download bar. Downloads in progress stay, and so do your files on disk.',
  },
  {
    key: 'cookies',
    icon: 'carbon:cookie',
    description:
      'Signs you out of most sites. Cookies, local storage, databases and service workers. Extensions keep theirs.',
    allTime: 'cookies and site data',
  },
  {
    key: 'cache',
    icon: 'carbon:data-base',
    description: 'Frees space. Some sites load more slowly the next time.',
    allTime: 'cached files',
  },
  {
    key: 'permissions',
    icon: 'carbon:security',
    description: 'Allow and Block decisions (camera, notifications, pop-ups...). Sites will ask again.',
  },
]

const NOTES = [
  'Autofill form data: Corvella does not save form entries, so there is nothing to clear.',
  'Saved passwords are not cleared here: they are kept in Lockhaven / your password manager.',
  'Cookies, site data and cached files cannot be cleared by date, so they are always cleared for all time.',
]

const FIRST_CHOICE: Choice = {
  range: 'hour',
  history: true,
  downloads: true,
  cookies: false,
  cache: true,
  permissions: false,
}

const ov = makeOverlay({
  id: 'corv-clear-data',
  title: 'Clear browsing data',
  icon: 'carbon:clean',
  sub: "This profile's normal tabs only. Private tabs are not affected.",
  className: 'is-tall corv-cd-card',
})

function warningFor(choice: Choice): string {
  const phrases = ITEMS.flatMap(({ key, allTime }) => (choice[key] && allTime) || [])
  if (choice.range === 'all' || phrases.length === 0) return ''
  const range = RANGE_LABELS[choice.range].toLowerCase()
  return `Note: ${phrases.join(' and ')} will be cleared for all time, not only the ${range}.`
}

function rangeRow(choice: Choice): HTMLElement {
  const select = make('select', 'field corv-sd-select')
  for (const [range, text] of Object.entries(RANGE_LABELS)) select.add(new Option(text, range))
  select.id = 'corv-cd-range'
  select.value = choice.range
  select.dataset.autofocus = ''
  select.addEventListener('change', () => {
    choice.range = select.value as Range
  })
  const label = make('label', 'corv-cd-range-label', 'Time range')
  label.htmlFor = select.id
  return make('div', 'corv-cd-range', label, select)
}

function itemRow(choice: Choice, item: (typeof ITEMS)[number]): HTMLElement {
  const { key } = item
  const box = Object.assign(make('input'), { type: 'checkbox', name: key, checked: choice[key] })
  box.addEventListener('change', () => {
    choice[key] = box.checked
  })
  const title = make('span', 'corv-cd-title', TITLES[key])
  if (item.allTime) title.append(make('span', 'chip', 'All time only'))
  return make(
    'label',
    'corv-cd-item',
    box,
    icon(item.icon),
    make('div', 'corv-cd-text', title, muted(item.description)),
  )
}

function renderDone(lines: ResultLine[]): void {
  const isOk = lines.every(({ succeeded }) => succeeded)
  const head = isOk
    ? make('p', 'corv-cd-done-head is-ok', icon('carbon:checkmark-outline'), 'Cleared')
    : make('p', 'corv-cd-done-head is-error', icon('carbon:warning-alt'), 'Some data could not be cleared')
  head.role = 'status'
  const items = lines.map(({ title, detail, succeeded }) => {
    const name = make('span', 'corv-cd-title', ...(succeeded ? [] : [icon('carbon:warning-alt')]), title)
    return make('li', succeeded ? '' : 'is-error', name, muted(detail))
  })
  ov.body.replaceChildren(
    head,
    make('ul', 'corv-cd-done', ...items),
    make('p', 'corv-sd-note', 'Private tabs, saved passwords and bookmarks were not touched.'),
    buttonRow(textButton('done', 'Done', ov.close, { className: PRIMARY })),
  )
  ov.focusFirst()
}

async function run(form: HTMLFormElement, submit: HTMLElement, choice: Choice): Promise<void> {
  ov.busy = true
  for (const control of form.elements) control.setAttribute('disabled', '')
  submit.textContent = 'Clearing...'
  ov.focusFirst()
  const lines = await clearChosen(choice)
  // The dialog was closed, and may have been opened again.
  if (!form.isConnected) return
  ov.busy = false
  renderDone(lines)
}

function renderForm(): void {
  const choice = { ...FIRST_CHOICE }
  const warning = make('p', 'corv-cd-warn')
  warning.ariaLive = 'polite'
  const submit = make('button', PRIMARY, 'Clear data')
  const legend = make('legend', 'corv-sd-unseen', 'What to clear')
  const choices = make(
    'div',
    'corv-cd-choices',
    make('fieldset', 'corv-cd-items', legend, ...ITEMS.map(item => itemRow(choice, item))),
    make('ul', 'corv-cd-notes', ...NOTES.map(text => make('li', '', text))),
  )
  const actions = buttonRow(button('Cancel', ov.close), submit)
  const form = make('form', 'corv-cd-form', rangeRow(choice), choices, warning, actions)
  form.noValidate = true

  function update(): void {
    submit.disabled = !ITEMS.some(({ key }) => choice[key])
    warning.textContent = warningFor(choice)
    warning.hidden = warning.textContent === ''
  }
  form.addEventListener('change', update)
  form.addEventListener('submit', event => {
    event.preventDefault()
    if (!submit.disabled) run(form, submit, choice)
  })
  update()
  ov.body.replaceChildren(form)
}

/** The dialog that clears history, downloads, cookies, cache and permissions. */
export const clearData = {
  open(): void {
    ov.show()
    renderForm()
    ov.focusFirst()
  },
}
