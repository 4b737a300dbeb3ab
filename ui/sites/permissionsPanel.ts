import type { Outcome } from '../../messages/define.ts'
import { type Decisions, KEYS } from '../../messages/sites/permissions.ts'
import type { PermissionList } from '../../messages/sites/siteData.ts'
import { errorLine, focusKey, LINK, listNote, muted, textButton } from '../elements/dialogParts.ts'
import { redrawKeepingFocus } from '../elements/focusTrap.ts'
import { icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { toast } from '../elements/toast.ts'
import { ipc, refusal } from '../util/ipc.ts'
import { hasAllWords, wordsOf } from '../util/searchWords.ts'
import { decisionsIn, PERMS, permissionRow, resetPermissions } from './permissionRows.ts'
import { searchBox } from './searchBox.ts'

const NOTE =
  'Notifications, camera, microphone and mouse lock ask first. Location, clipboard reading and MIDI are blocked ' +
  'unless you allow them here (Corvella does not ask for them; location also needs a Google API key to find you). ' +
  'Pop-ups are allowed unless you block them. Private tabs never remember a decision.'
const LOAD_FAILED = 'Could not load site permissions.'
const STATE_TEXT = { default: 'default', allow: 'allowed', block: 'blocked' }

const summaryOf = (perms: Decisions) =>
  KEYS.filter(key => perms[key])
    .map(key => `${PERMS[key].label}: ${perms[key]?.setting === 'allow' ? 'Allowed' : 'Blocked'}`)
    .join(' · ')

interface Options {
  /** The site to begin with, in place of the list. */
  origin: string | undefined
  showCookiesOf(origin: string): void
}

/** Fills a panel with the list of sites that have a decision, and with all permissions of the one that is chosen. */
export async function permissionsPanel(panel: HTMLElement, search: { text: string }, options: Options) {
  let chosen = options.origin
  let answer: Outcome<PermissionList> | undefined

  const list = make('ul', 'corv-sd-list')
  list.ariaLabel = 'Sites with saved permissions'
  const box = searchBox('Search sites with permissions', search.text, text => {
    search.text = text
    fillList()
  })

  function choose(origin: string | undefined): void {
    chosen = origin
    render()
    if (origin) focusKey(panel, 'back')
    else box.focus()
  }

  function siteItem({ origin, perms }: PermissionList['sites'][number]): HTMLElement {
    const button = textButton(origin, '', () => choose(origin), { className: 'corv-sd-row-btn' })
    const lines = [
      make('span', 'corv-sd-row-title', origin),
      make('span', 'corv-sd-row-sub', summaryOf(perms)),
    ]
    button.append(make('span', 'corv-sd-lines', ...lines), icon('carbon:chevron-right'))
    return make('li', 'corv-sd-item', button)
  }

  function listItems(): HTMLElement[] {
    if (!answer) return [listNote('Loading...')]
    if (!answer.ok) return [listNote(errorLine(answer.error || LOAD_FAILED))]
    if (answer.sites.length === 0) {
      return [listNote('No site has a saved permission yet. Sites you allow or block show up here.')]
    }
    const words = wordsOf(search.text)
    const matching = answer.sites.filter(({ origin }) => hasAllWords(origin, words))
    return matching.length > 0 ? matching.map(siteItem) : [listNote('No site matches.')]
  }

  const fillList = () => list.replaceChildren(...listItems())

  function take(changed: PermissionList): void {
    answer = { ...changed, ok: true }
    render()
  }

  function siteContent(origin: string): HTMLElement[] {
    if (!answer) return [muted('Loading...')]
    if (!answer.ok) return [errorLine(answer.error || LOAD_FAILED)]
    const host = URL.parse(origin)?.host ?? origin
    const perms = decisionsIn(answer, origin)
    const { defaults } = answer
    const rows = KEYS.map(key =>
      permissionRow(key, {
        name: 'corv-sd-perm',
        origin,
        perms,
        defaults,
        onStored(changed, setting) {
          take(changed)
          toast(`${PERMS[key].label} for ${host}: ${STATE_TEXT[setting]}. Reload open pages to apply.`)
        },
      }),
    )
    async function resetAll(): Promise<void> {
      const changed = await resetPermissions(origin, host)
      if (!changed) return
      take(changed)
      focusKey(panel, 'back')
    }
    const reset = textButton('reset', 'Reset permissions', resetAll, { icon: 'carbon:reset' })
    reset.disabled = Object.keys(perms).length === 0
    const toCookies = () => options.showCookiesOf(origin)
    const cookies = textButton('site-cookies', 'Cookies and site data', toCookies, { icon: 'carbon:cookie' })
    return [make('div', 'corv-sd-perms', ...rows), make('div', 'corv-sd-actions', reset, cookies)]
  }

  function render(): void {
    const origin = chosen
    if (origin === undefined) {
      // The search box stays as it is, with the caret where the user has put it.
      if (!panel.contains(box)) panel.replaceChildren(box, list, make('p', 'corv-sd-note', NOTE))
      fillList()
      return
    }
    const look = { icon: 'carbon:arrow-left', className: `${LINK} corv-sd-back` } as const
    const back = textButton('back', 'All sites', () => choose(undefined), look)
    redrawKeepingFocus(panel, () =>
      panel.replaceChildren(back, make('h3', 'corv-sd-h3', origin), ...siteContent(origin)),
    )
  }

  render()
  answer = await ipc.invoke('site:permissions').catch(refusal)
  render()
}
