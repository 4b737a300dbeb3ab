import type { Login } from '../../messages/passwords.ts'
import { neighbours } from '../neighbours.ts'
import { type FloatingBox, floatNear, styled } from './floatingBox.ts'
import { watchRows } from './sight.ts'

interface SuggestionList extends FloatingBox {
  readonly field: HTMLElement
  /** Whether the list has a use for a key; what it has none for is the page's. */
  press(key: string): boolean
  /** Leaves the logins whose name begins like this; without any the list closes. */
  narrow(typed: string): void
}

let currentAutocompleteList: SuggestionList | undefined
/** Apart from the grey under the pointer, which Enter does not take. */
const MARK = '2px solid #0b57d0'
const GAP = 2
/** Ends the listeners of the last answer. */
let listening: AbortController | undefined

function removeAutocompleteList(): void {
  currentAutocompleteList?.remove()
  currentAutocompleteList = undefined
}

function createRow({ username }: Login, isFirst: boolean, choose: () => void): HTMLElement {
  const row = styled({
    minHeight: '34px',
    padding: '8px 12px',
    color: 'black',
    font: '13px/18px system-ui, sans-serif',
    overflowWrap: 'anywhere',
    borderTop: isFirst ? '0' : '1px solid #e4e4e4',
    outlineOffset: '-2px',
  })
  row.role = 'option'
  row.textContent = username
  row.addEventListener('mouseenter', () => row.style.setProperty('background', '#e9e9e9'))
  row.addEventListener('mouseleave', () => row.style.removeProperty('background'))
  row.addEventListener('click', choose)
  return row
}

function showList(field: HTMLInputElement, logins: Login[], fill: (login: Login) => void): void {
  removeAutocompleteList()
  const { left, top, bottom, width } = field.getBoundingClientRect()
  const list = styled({
    minWidth: `${width}px`,
    maxWidth: `${Math.max(width, 400)}px`,
    maxHeight: '300px',
    overflow: 'hidden auto',
    background: 'white',
    borderRadius: '6px',
    boxShadow: '0 0 0 1px rgb(0 0 0 / 15%), 0 4px 12px rgb(0 0 0 / 20%)',
    transformOrigin: 'top left',
  })
  list.role = 'listbox'
  const choose = (login: Login) => {
    neighbours.noteChoice?.(field)
    fill(login)
    field.focus()
    removeAutocompleteList()
  }
  const options = logins.map((login, index) => ({
    login,
    row: createRow(login, index === 0, () => choose(login)),
  }))
  const rows = options.map(({ row }) => row)
  list.append(...rows)
  const box = floatNear(field, list, {
    id: 'password-autocomplete-list',
    x: left,
    y: bottom + GAP,
    endAbove: top - GAP,
  })
  list.animate({ scale: [0, 1], opacity: [0, 1] }, 150)
  const isReadable = watchRows(rows)

  let offered = options
  let marked = -1
  function mark(index: number): void {
    marked = index
    for (const [at, { row }] of offered.entries()) {
      row.ariaSelected = String(at === marked)
      row.style.outline = at === marked ? MARK : ''
    }
    offered[marked]?.row.scrollIntoView({ block: 'nearest' })
  }
  function press(key: string): boolean {
    const option = offered[marked]
    if (key === 'ArrowDown') mark((marked + 1) % offered.length)
    else if (key === 'ArrowUp') mark((marked > 0 ? marked : offered.length) - 1)
    else if (key === 'Escape') removeAutocompleteList()
    else if (key !== 'Enter' || !option) {
      // Whoever types on means that text, and no longer the row.
      mark(-1)
      return false
    } else if (box.isClear() && isReadable(option.row)) choose(option.login)
    return true
  }
  function narrow(typed: string): void {
    mark(-1)
    offered = options.filter(({ login }) => login.username.toLowerCase().startsWith(typed.toLowerCase()))
    list.replaceChildren(...offered.map(({ row }) => row))
    if (offered.length === 0) removeAutocompleteList()
  }
  currentAutocompleteList = { ...box, field, press, narrow }
}

/** Offers the usernames under a field whenever the user comes to it. */
export function addFocusListener(
  field: HTMLInputElement,
  logins: Login[],
  fill: (login: Login) => void,
): void {
  listening?.abort()
  listening = new AbortController()
  const { signal } = listening
  /** By the user: beside a name that the page or a choice has put there, all stay on offer. */
  let typed = ''
  const show = () => {
    showList(field, logins, fill)
    currentAutocompleteList?.narrow(typed)
  }
  const onInput = ({ isTrusted }: Event) => {
    typed = isTrusted ? field.value : ''
    if (currentAutocompleteList) currentAutocompleteList.narrow(typed)
    else if (isTrusted) show()
  }
  /** The page is without the keyboard, and its field will be told of the focus once more when it gets it back. */
  let keepsFocus = false
  const onFocus = () => {
    if (!keepsFocus) show()
    keepsFocus = false
  }
  const onBlur = () => {
    keepsFocus = document.activeElement === field
    // It would lie over the field that Tab leads to.
    removeAutocompleteList()
  }
  field.addEventListener('focus', onFocus, { signal })
  field.addEventListener('click', show, { signal })
  field.addEventListener('input', onInput, { signal })
  field.addEventListener('blur', onBlur, { signal })
  document.addEventListener('click', ({ target }) => target !== field && removeAutocompleteList(), { signal })
  if (document.activeElement !== field) return
  show()
  keepsFocus = !document.hasFocus()
}

/** Gives the list its keys and the user's clicks. To be called before the page's scripts run: they may listen too. */
export function listenForKeys(): void {
  /** The key that the page is not to hear of. */
  let taken: string | undefined
  function onKey(event: KeyboardEvent): void {
    const { type, key, target, isTrusted, isComposing } = event
    if (!isTrusted) return
    if (type === 'keydown') {
      const list = currentAutocompleteList
      taken = !isComposing && list?.field === target && list.press(key) ? key : undefined
    }
    if (key !== taken) return
    // Some pages send their form as Enter comes up.
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const type of ['keydown', 'keyup'] as const) addEventListener(type, onKey, true)

  /** Where the user has last pressed the mouse: from a field they are on their way to its list. */
  let pressed: EventTarget | undefined
  addEventListener(
    'pointerdown',
    event => {
      pressed = corvellaPage.isUsersDoing(event) ? event.composedPath()[0] : undefined
    },
    true,
  )
  corvellaPage.answer('isChoosing', () => pressed !== undefined && currentAutocompleteList?.field === pressed)
}
