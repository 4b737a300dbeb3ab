import type { Outcome } from '../../messages/define.ts'
import { type CookieSite, type CookieSites, MAX_CANDIDATES, originOf } from '../../messages/sites/siteData.ts'
import { errorLine, listNote, PRIMARY, reported, textButton } from '../elements/dialogParts.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { places } from '../places/places.ts'
import { tasks } from '../tabState/tabState.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { count, plural } from '../util/plural.ts'
import { wordsOf } from '../util/searchWords.ts'
import { confirmBox } from '../windows/confirmBox.ts'
import type { HouseOverlay } from '../windows/houseOverlay.ts'
import { cookieRow } from './cookieRow.ts'
import { searchBox } from './searchBox.ts'

const DELETE_ALL_QUESTION =
  'Delete all cookies and site data of your normal tabs? You will be signed out of most sites. ' +
  'Private tabs and extensions keep their data.'

/** The engine lists cookies, but not who has stored anything else: every site that the user was on may have. */
async function candidateOrigins(): Promise<string[]> {
  const visited = await places.getAllItems().catch(() => [])
  const open = tasks.slice().flatMap(({ tabs }) => tabs.get().filter(tab => !tab.private))
  const origins = new Set<string>()
  for (const { url } of [...visited, ...open]) {
    const origin = originOf(url)
    if (origin) origins.add(origin)
    if (origins.size === MAX_CANDIDATES) break
  }
  return [...origins]
}

/** A whole host leads to the site that it belongs to. */
const isSought = (site: string, words: readonly string[]) =>
  words.every(word => site.includes(word) || word.endsWith(`.${site}`))

function statusOf({ sites, storageMeasured }: CookieSites, matching: number | undefined): string {
  const cookies = sites.reduce((sum, site) => sum + site.cookies, 0)
  const part = matching === undefined ? '' : `${count(matching)} of `
  const hint = storageMeasured ? '' : '. Storage sizes need an open tab: open any site to measure them.'
  return `${part}${plural(sites.length, 'site')}, ${plural(cookies, 'cookie')}${hint}`
}

/** Fills a panel with the sites that have cookies or stored data, and the ways to delete them. */
export function cookiesPanel(panel: HTMLElement, search: { text: string }, ov: HouseOverlay): void {
  let answer: Outcome<CookieSites> | undefined
  /** A row that stays keeps what was unfolded in it. */
  const rows = new WeakMap<CookieSite, HTMLElement>()

  const box = searchBox('Search cookies and site data by site', search.text, text => {
    search.text = text
    fill()
  })
  const deleteAll = textButton('delete-all', 'Delete all', askToDeleteAll, { icon: 'carbon:trash-can' })
  const status = make('p', 'corv-sd-status')
  status.role = 'status'
  const question = make('div', '')
  const list = make('ul', 'corv-sd-list corv-sd-cookie-list')
  list.ariaLabel = 'Sites with cookies or stored data'

  async function deleteSite(entry: CookieSite, row: HTMLElement): Promise<void> {
    const { site, origins } = entry
    const deleted = await reported(ipc.invoke('site:deleteSite', { site, origins }), 'Could not delete.')
    if (!deleted.ok) return
    toast(`Deleted ${plural(deleted.cookies, 'cookie')} and the stored data of ${site}.`)
    if (answer?.ok) answer.sites = answer.sites.filter(each => each !== entry)
    const neighbour = row.nextElementSibling ?? row.previousElementSibling
    const isTyping = document.activeElement === box
    fill()
    if (!isTyping) (neighbour?.querySelector<HTMLElement>('.corv-sd-del') ?? box).focus()
  }

  function rowOf(entry: CookieSite): HTMLElement {
    const row = rows.get(entry) ?? cookieRow(entry, element => deleteSite(entry, element))
    rows.set(entry, row)
    return row
  }

  function fill(): void {
    deleteAll.disabled = !answer?.ok || answer.sites.length === 0
    if (!answer?.ok) {
      status.textContent = answer ? '' : 'Loading cookies and site data...'
      list.replaceChildren(
        ...(answer ? [listNote(errorLine(answer.error || 'Could not read cookies.'))] : []),
      )
      return
    }
    const words = wordsOf(search.text)
    const matching = answer.sites.filter(({ site }) => isSought(site, words))
    status.textContent = statusOf(answer, words.length > 0 ? matching.length : undefined)
    const none = answer.sites.length > 0 ? 'No site matches.' : 'No cookies or site data stored.'
    list.replaceChildren(...(matching.length > 0 ? matching.map(rowOf) : [listNote(none)]))
  }

  async function loadCookies(): Promise<void> {
    answer = undefined
    fill()
    answer = await ipc.invoke('site:cookieSites', await candidateOrigins()).catch(refusal)
    fill()
  }

  function withdrawQuestion(): void {
    question.replaceChildren()
    ov.confirming = undefined
    deleteAll.focus()
  }

  function askToDeleteAll(): void {
    if (ov.busy) return
    const cancel = textButton('cancel', 'Cancel', withdrawQuestion)
    const confirm = textButton('confirm', 'Delete all', run, { className: PRIMARY })
    const setBusy = (isBusy: boolean) => {
      ov.busy = cancel.disabled = confirm.disabled = isBusy
    }

    async function run(): Promise<void> {
      panel.focus()
      setBusy(true)
      const deleted = await reported(ipc.invoke('site:deleteAllSites'), 'Could not delete the data.')
      if (deleted.ok) toast(`Deleted ${plural(deleted.cookies, 'cookie')} and all site data.`)
      // The dialog was closed, and may have been opened again.
      if (!panel.isConnected) return
      setBusy(false)
      if (!deleted.ok) return confirm.focus()
      withdrawQuestion()
      box.focus()
      await loadCookies()
    }

    question.replaceChildren(confirmBox('Delete all', DELETE_ALL_QUESTION, cancel, confirm))
    ov.confirming = withdrawQuestion
    confirm.focus()
  }

  panel.append(make('div', 'corv-sd-toolbar', box, deleteAll), status, question, list)
  loadCookies()
}
