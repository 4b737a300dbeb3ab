import { l } from '../../localization/index.ts'
import { startLanguage } from '../shared/language.ts'
import { askProgram } from '../shared/program.ts'
import { followTheme } from '../shared/theme.ts'
import { describeError } from './description.ts'

const element = (id: string) => document.getElementById(id)!

/** The address comes from outside: one that runs a script would run it with this page's rights. */
const canRetry = (url: string): boolean =>
  URL.canParse(url) && ['http:', 'https:', 'file:', 'zuli:'].includes(new URL(url).protocol)

/** Empties the page first, or the error would seem to persist while the next page loads. */
function retry(url: string): void {
  document.body.replaceChildren()
  document.body.style.background = 'white'
  askProgram({ message: 'loadAddress', url })
}

followTheme()
startLanguage()

const query = new URLSearchParams(location.search)
const url = query.get('url') ?? ''
const { title, subtitle, hasArchiveSearch, retryOnReconnect } = describeError(query.get('ec') ?? '')

document.title = title
element('error-name').textContent = title
element('error-desc').textContent = subtitle

if (hasArchiveSearch) {
  const button = element('secondary-button')
  button.textContent = l('archiveSearchAction')
  button.hidden = false
  button.addEventListener('click', () =>
    askProgram({ message: 'loadAddress', url: `https://web.archive.org/web/*/${url}` }),
  )
}

if (canRetry(url)) {
  if (retryOnReconnect) addEventListener('online', () => retry(url), { once: true })
  element('primary-button').addEventListener('click', () => retry(url))
}
element('primary-button').focus()
