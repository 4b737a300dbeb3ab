import { clamp } from '../../ext/clamp.ts'
import { type IconName, icon } from '../elements/icon.ts'
import { make } from '../elements/make.ts'
import { placeChildren } from '../elements/placeChildren.ts'
import { setPicture } from '../util/pictures.ts'
import { type Column, fmtMem, type ModelRow, nextSort, type Sort, sorted } from './model.ts'

const COLUMNS: { id: Column; header: string; tip?: string }[] = [
  { id: 'name', header: 'Task' },
  { id: 'memory', header: 'Memory', tip: 'Private memory of the process (working set on macOS and Linux)' },
  { id: 'workingSet', header: 'Working set', tip: 'Physical memory in use, shared pages included' },
  {
    id: 'cpu',
    header: 'CPU',
    tip: 'Share of the whole CPU (all cores together, like Windows Task Manager) over the last 2 seconds',
  },
  { id: 'pid', header: 'Process ID' },
]

const KIND_ICON: Record<ModelRow['kind'], IconName> = {
  browser: 'carbon:application-web',
  gpu: 'carbon:chip',
  utility: 'carbon:network-3',
  ui: 'carbon:window-base',
  service: 'carbon:data-share',
  devtools: 'carbon:debug',
  extension: 'carbon:plug',
  worker: 'carbon:webhook',
  subframe: 'carbon:document',
  renderer: 'carbon:cube',
  system: 'carbon:settings',
  other: 'carbon:launch',
  sleeping: 'carbon:asleep',
  tab: 'carbon:document',
}

const ROW_HEIGHT = 40

interface GridActions {
  onSelect(): void
  goTo(): void
  askEnd(): void
}

/** A text that is set anew, though the same, is read out again and loses its selection. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text
}

function withRole<Made extends HTMLElement>(role: string, element: Made): Made {
  element.role = role
  return element
}

function pictureOf({ favicon, kind }: ModelRow): HTMLElement {
  if (!favicon) return icon(KIND_ICON[kind])
  const image = make('img')
  image.alt = ''
  image.addEventListener('error', () => image.replaceWith(icon(KIND_ICON.tab)))
  setPicture(image, favicon)
  return image
}

function createRow() {
  const picture = make('span', 'corv-tm-icon')
  const title = make('div', 'corv-tm-title')
  const sub = make('div', 'corv-tm-sub')
  const cells = COLUMNS.map(({ id }) => withRole('gridcell', make('div', `corv-tm-${id}`)))
  cells[0]!.append(picture, make('div', '', title, sub))
  const element = withRole('row', make('div', 'corv-tm-row', ...cells))
  let pictured: string | undefined

  function update(row: ModelRow): void {
    Object.assign(element.dataset, { key: row.key, kind: row.kind })
    element.classList.toggle('is-sleeping', row.kind === 'sleeping')
    if (pictured !== (row.favicon ?? row.kind)) picture.replaceChildren(pictureOf(row))
    pictured = row.favicon ?? row.kind
    setText(title, row.name)
    setText(sub, row.sub)
    sub.hidden = row.sub === ''
    const cpu = row.cpu === undefined ? '–' : `${row.cpu.toFixed(1)}%`
    const figures = [fmtMem(row.memory), fmtMem(row.workingSet), cpu, String(row.pid ?? '–')]
    for (const [index, text] of figures.entries()) setText(cells[index + 1]!, text)
  }

  return { element, update }
}

/** The table of processes. Its order and its selection outlive its rows. */
export function createProcessGrid({ onSelect, goTo, askEnd }: GridActions) {
  const body = withRole('rowgroup', make('div', 'corv-tm-rows'))
  const headers = COLUMNS.map(createHeader)
  const head = withRole('row', make('div', 'corv-tm-head', ...headers))
  const element = withRole('grid', make('div', 'corv-tm-grid', head, body))
  element.ariaLabel = 'Processes'
  element.ariaColCount = String(COLUMNS.length)
  head.ariaRowIndex = '1'

  let sort: Sort = { col: 'memory', dir: 'descending' }
  let model: ModelRow[] = []
  let drawn = new Map<string, ReturnType<typeof createRow>>()
  let selectedKey: string | undefined

  function createHeader({ id, header, tip = '' }: (typeof COLUMNS)[number]): HTMLElement {
    const button = make('button', '', header, icon('carbon:arrow-down'))
    button.type = 'button'
    button.title = tip
    button.addEventListener('click', () => {
      sort = nextSort(sort, id)
      show(model)
    })
    return withRole('columnheader', make('div', `corv-tm-${id}`, button))
  }

  const focusRow = (key = selectedKey) => drawn.get(key ?? '')?.element.focus({ preventScroll: true })

  function markSelection(): void {
    for (const [key, { element }] of drawn) {
      element.classList.toggle('is-selected', key === selectedKey)
      element.ariaSelected = String(key === selectedKey)
      element.tabIndex = key === selectedKey ? 0 : -1
    }
    onSelect()
  }

  function select(key: string | undefined): void {
    selectedKey = key
    markSelection()
    focusRow()
    drawn.get(key ?? '')?.element.scrollIntoView({ block: 'nearest' })
  }

  function show(rows: readonly ModelRow[]): void {
    const focusedKey = body.querySelector<HTMLElement>(':focus')?.dataset.key
    const isFirst = model.length === 0
    model = sorted(rows, sort)
    drawn = new Map(model.map(({ key }) => [key, drawn.get(key) ?? createRow()]))
    for (const [index, row] of model.entries()) {
      const { element, update } = drawn.get(row.key)!
      update(row)
      element.ariaRowIndex = String(index + 2)
    }
    placeChildren(
      body,
      [...drawn.values()].map(row => row.element),
    )
    element.ariaRowCount = String(model.length + 1)
    for (const [index, header] of headers.entries()) {
      const isSorted = COLUMNS[index]!.id === sort.col
      header.classList.toggle('is-sorted', isSorted)
      header.ariaSort = isSorted ? sort.dir : 'none'
    }
    if (model.length > 0 && !drawn.has(selectedKey ?? '')) selectedKey = model[0]!.key
    markSelection()
    if (focusedKey) focusRow(drawn.has(focusedKey) ? focusedKey : selectedKey)
    else if (isFirst && element.contains(document.activeElement)) focusRow()
  }

  function stepOf(key: string): number | undefined {
    const rowHeight = (body.firstElementChild as HTMLElement | null)?.offsetHeight || ROW_HEIGHT
    const page = Math.max(Math.floor(body.clientHeight / rowHeight) - 1, 1)
    const all = model.length
    return { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, End: all, Home: -all }[key]
  }

  body.addEventListener('keydown', event => {
    const step = stepOf(event.key)
    if (step !== undefined) {
      const index = model.findIndex(({ key }) => key === selectedKey) + step
      select(model[clamp(index, 0, model.length - 1)]?.key)
    } else if (event.key === 'Enter') goTo()
    else if (event.key === 'Delete') askEnd()
    else return
    event.preventDefault()
  })
  body.addEventListener('click', ({ target }) => {
    const key = (target as Element).closest<HTMLElement>('[data-key]')?.dataset.key
    if (key) select(key)
  })
  body.addEventListener('dblclick', ({ target }) => target !== body && goTo())

  return {
    element,
    show,
    select,
    focusSelected: () => focusRow(),
    has: (key: string) => drawn.has(key),
    selected: () => model.find(({ key }) => key === selectedKey),
  }
}
