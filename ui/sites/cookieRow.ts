import type { CookieDescription, CookieSite } from '../../messages/sites/siteData.ts'
import { errorLine, iconButton, muted } from '../elements/dialogParts.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { plural } from '../util/plural.ts'
import { sizeText } from '../util/sizeText.ts'

const MAX_ORIGINS = 12

function cookieTable(site: string, cookies: CookieDescription[]): HTMLElement {
  const headers = ['Name', 'Domain', 'Path', 'Expires'].map(name => make('th', '', name))
  const rows = cookies.map(({ name, domain, path, expires }) => {
    const expiry = expires === null ? 'When the browser closes' : new Date(expires).toLocaleString()
    const rest = [domain, path, expiry].map(text => make('td', '', text))
    return make('tr', '', make('td', 'corv-sd-mono', name || '(no name)'), ...rest)
  })
  return make(
    'table',
    'corv-sd-table',
    make('caption', 'corv-sd-unseen', `Cookies of ${site} (values are not shown)`),
    make('thead', '', make('tr', '', ...headers)),
    make('tbody', '', ...rows),
  )
}

async function cookiesOf(site: string): Promise<HTMLElement> {
  const answer = await ipc.invoke('site:cookieDetails', site).catch(refusal)
  if (!answer.ok) return errorLine(answer.error || 'Could not read the cookies.')
  if (answer.cookies.length > 0) return cookieTable(site, answer.cookies)
  return muted('No cookies; this site only keeps stored data (local storage, databases or caches).')
}

async function fillDetail(detail: HTMLElement, { site, origins }: CookieSite): Promise<void> {
  detail.replaceChildren(await cookiesOf(site))
  const more = origins.length > MAX_ORIGINS ? ' ...' : ''
  if (origins.length > 0) detail.append(muted(`Origins: ${origins.slice(0, MAX_ORIGINS).join(', ')}${more}`))
}

/** One site of the list; its cookies are asked for when it is first unfolded. */
export function cookieRow(entry: CookieSite, onDelete: (row: HTMLElement) => Promise<void>): HTMLElement {
  const { site, cookies, bytes } = entry
  const facts = plural(cookies, 'cookie') + (bytes === null ? '' : ` · ${sizeText(bytes)} stored`)
  const lines = [make('span', 'corv-sd-row-title', site), make('span', 'corv-sd-row-sub', facts)]
  const summary = make(
    'summary',
    'corv-sd-summary',
    icon('carbon:chevron-right'),
    make('span', 'corv-sd-lines', ...lines),
  )
  const detail = make('div', 'corv-sd-cookie-detail', muted('Loading...'))
  const details = make('details', 'corv-sd-details', summary, detail)
  details.addEventListener('toggle', () => fillDetail(detail, entry), { once: true })

  const remove = iconButton(site, 'carbon:trash-can', `Delete cookies and data of ${site}`, async () => {
    // A button that is really disabled would lose the focus.
    if (remove.ariaDisabled) return
    remove.ariaDisabled = 'true'
    await onDelete(row)
    remove.ariaDisabled = null
  })
  remove.classList.add('corv-sd-del')
  const row = make('li', 'corv-sd-item corv-sd-cookie-site', details, remove)
  return row
}
