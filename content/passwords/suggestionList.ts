import type { Login } from '../../messages/passwords.ts'
import { type FloatingBox, floatNear, styled } from './floatingBox.ts'

let currentAutocompleteList: FloatingBox | undefined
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
    overflow: 'hidden',
    color: 'black',
    font: '13px/18px system-ui, sans-serif',
    whiteSpace: 'nowrap',
    textOverflow: 'ellipsis',
    borderTop: isFirst ? '0' : '1px solid #e4e4e4',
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
  const { left, bottom, width } = field.getBoundingClientRect()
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
  const choose = (login: Login) => () => {
    fill(login)
    field.focus()
    removeAutocompleteList()
  }
  list.append(...logins.map((login, index) => createRow(login, index === 0, choose(login))))
  currentAutocompleteList = floatNear(field, list, {
    id: 'password-autocomplete-list',
    x: left,
    y: bottom + 2,
  })
  list.animate({ scale: [0, 1], opacity: [0, 1] }, 150)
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
  const show = () => showList(field, logins, fill)
  field.addEventListener('focus', show, { signal })
  field.addEventListener('click', show, { signal })
  // It would lie over the field that Tab leads to.
  field.addEventListener('blur', removeAutocompleteList, { signal })
  document.addEventListener('click', ({ target }) => target !== field && removeAutocompleteList(), { signal })
  if (document.activeElement === field) show()
}
