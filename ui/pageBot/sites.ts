import { cleanAddress } from '../../ext/pageBot/names.ts'
import { button } from '../elements/dialog.ts'
import { field, input } from '../elements/formControls.ts'
import { iconButton } from '../elements/iconButton.ts'
import { make } from '../elements/make.ts'
import type { EditedGroup, EditedSite } from './draft.ts'
import type { GroupEditor } from './editor.ts'
import { bind, helpBox, tokenField, withBold } from './parts.ts'

const LOCAL_SITES: EditedSite[] = [
  { name: 'Dunmarrow Metalworks', url: 'http://localhost:8092' },
  { name: 'TessellaLaravelCMS', url: 'http://localhost:8090' },
  { name: 'OrbekLaravelCMS', url: 'http://localhost:8091' },
]

/** The websites whose live chat a group answers. */
export function createSites({ editor, currentGroup }: GroupEditor) {
  const cards = make('div', 'bot-sites')
  /** Drawn anew only for another list, as somebody may be typing in a card. */
  let shown: EditedSite[] | undefined

  function setSites(group: EditedGroup, websites: EditedSite[]): void {
    group.websites = websites
    editor.isDirty = true
    renderSites(group)
  }

  function card(group: EditedGroup, site: EditedSite): HTMLElement {
    const title = make('strong')
    const update = () => {
      title.textContent = site.name || site.url || 'New website'
      const isSaved = editor.status.siteTokensSaved.includes(cleanAddress(site.url))
      explain(isSaved, 'Paste the token from: php artisan bot:token')
    }
    const name = input('text', 'e.g. Dunmarrow Metalworks')
    const url = input('text', 'https://shop.example or http://localhost:8092')
    const { element: token, explain } = tokenField()
    const current = () => site
    const fields = [bind(name, current, 'name'), bind(url, current, 'url'), bind(token, current, 'token')]
    for (const show of fields) show()
    update()
    const remove = iconButton('carbon:trash-can', 'Remove this website', () =>
      setSites(
        group,
        group.websites.filter(each => each !== site),
      ),
    )
    const element = make(
      'section',
      'bot-site',
      make('header', 'bot-row', title, remove),
      field('Site name', name),
      field('Website address', url),
      field('Site token', token),
    )
    element.addEventListener('input', update)
    return element
  }

  function renderSites(group: EditedGroup): void {
    if (group.websites === shown) return
    shown = group.websites
    const all = shown.map(site => card(group, site))
    cards.replaceChildren(
      ...(all.length > 0 ? all : [make('p', 'corv-sd-muted', 'No websites in this group yet.')]),
    )
  }

  function addSite(): void {
    const group = currentGroup()
    if (!group) return
    setSites(group, [...group.websites, { name: '', url: '' }])
    cards.lastElementChild?.querySelector('input')?.focus()
  }

  function addLocalSites(): void {
    const group = currentGroup()
    if (!group) return
    const known = editor.draft.groups.flatMap(({ websites }) =>
      websites.map(({ url }) => url.replace(/\/+$/, '')),
    )
    const missing = LOCAL_SITES.filter(({ url }) => !known.includes(url))
    if (missing.length > 0) setSites(group, [...group.websites, ...missing.map(site => ({ ...site }))])
    editor.say(
      missing.length > 0
        ? `Added ${missing.length} local sites to this group. Paste each token, then Save.`
        : 'Your local sites are already in a group.',
    )
  }

  const help = helpBox(
    'How do I connect a website?',
    withBold(
      'Works with your *Laravel CMS* sites (Dunmarrow, TessellaLaravelCMS, OrbekLaravelCMS). The bot connection is already installed in them.',
    ),
    withBold("In the site's folder run *php artisan bot:token*. It prints a token once."),
    withBold('Add the website here with its address and paste the token. A website belongs to one group.'),
    withBold(
      "In the site's admin *Settings*, switch *Live chat* on. To cut a site off later: *php artisan bot:token --off*.",
    ),
  )
  const buttons = [
    button('Add website', addSite),
    button('Add my local sites (Dunmarrow, Tessella, Orbek)', addLocalSites),
  ]
  return {
    body: make('div', 'bot-channel-body', help, cards, make('div', 'bot-row', ...buttons)),
    render: renderSites,
  }
}
