import { isBad, sizeText, statusOf } from '../../ext/devtools/entries.ts'
import type { NetworkEntry } from '../../messages/devtools.ts'
import { make } from '../elements/make.ts'
import { placeChildren } from '../elements/placeChildren.ts'

const COLUMNS = ['Method', 'Status', 'Type', 'Name', 'Size', 'Time']
/** So near to its end, the table follows new rows. */
const NEAR_END = 8

function nameOf(address: string): string {
  const url = URL.parse(address)
  return url ? (url.pathname.split('/').findLast(Boolean) ?? url.host) + url.search : address
}

function fill(row: HTMLTableRowElement, entry: NetworkEntry): void {
  const { method, type, url, encodedBytes, fromCache, durationMs } = entry
  const size = sizeText(encodedBytes) + (fromCache ? ' (cache)' : '')
  const texts = [
    method,
    statusOf(entry),
    type,
    nameOf(url),
    size,
    durationMs === null ? '...' : `${durationMs} ms`,
  ]
  row.replaceChildren(...texts.map(text => make('td', '', text)))
  row.cells[COLUMNS.indexOf('Name')]!.title = url
  row.classList.toggle('bad', isBad(entry))
  row.ariaLabel = [method, statusOf(entry), type, url].join(' ')
}

/** One stop of the Tab key, and arrows within. A row is drawn again only when its entry has changed. */
export function requestTable(onChoose: (id: number) => void) {
  const body = make('tbody')
  const head = make('thead', '', make('tr', '', ...COLUMNS.map(name => make('th', '', name))))
  const element = make('div', 'corv-dev-requests', make('table', '', head, body))
  let drawn = new Map<number, { entry: NetworkEntry; row: HTMLTableRowElement }>()
  let rowStop = 0

  const rowOf = ({ target }: Event) => (target as Element).closest('tr')!

  function setRowStop(id: number): void {
    rowStop = id
    for (const [each, { row }] of drawn) row.tabIndex = each === id ? 0 : -1
  }

  body.addEventListener('focusin', event => setRowStop(Number(rowOf(event).dataset.id)))
  body.addEventListener('click', event => onChoose(Number(rowOf(event).dataset.id)))
  body.addEventListener('keydown', event => {
    const row = rowOf(event)
    const others: Record<string, Element | null> = {
      ArrowDown: row.nextElementSibling,
      ArrowUp: row.previousElementSibling,
      Home: body.firstElementChild,
      End: body.lastElementChild,
    }
    if (event.key === 'Enter' || event.key === ' ') row.click()
    else if (event.key in others) (others[event.key] as HTMLElement | null)?.focus()
    else return
    event.preventDefault()
  })

  function draw(entries: NetworkEntry[], selectedId: number | undefined): void {
    const wasAtEnd = element.scrollHeight - element.scrollTop - element.clientHeight <= NEAR_END
    const hadFocus = body.contains(document.activeElement)
    drawn = new Map(
      entries.map(entry => {
        const before = drawn.get(entry.id)
        const row = before?.row ?? make('tr')
        if (before?.entry !== entry) fill(row, entry)
        row.dataset.id = String(entry.id)
        row.classList.toggle('selected', entry.id === selectedId)
        return [entry.id, { entry, row }]
      }),
    )
    placeChildren(
      body,
      Array.from(drawn.values(), ({ row }) => row),
    )
    setRowStop((entries.find(({ id }) => id >= rowStop) ?? entries.at(-1))?.id ?? 0)
    if (hadFocus) drawn.get(rowStop)?.row.focus({ preventScroll: true })
    if (wasAtEnd) element.scrollTop = element.scrollHeight
  }

  return { element, draw, focus: () => drawn.get(rowStop)?.row.focus() }
}
