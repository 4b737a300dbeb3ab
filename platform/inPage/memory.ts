import { withoutFragment } from '../addresses.ts'
import { receive } from './line.ts'
import type { PageMemory } from './wire.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Secrets stay in the page, and a script may not fill in files. */
const KEPT_OUT = 'input:is([type=password], [type=file], [type=hidden])'
/** Content may come in after the load, and the place to scroll to with it. */
const SCROLL_TRIES = [0, 250, 750, 1500]

const fields = () => [...document.querySelectorAll<Field>('input, textarea, select')]
/** Elements that the user writes in as they are. What lies within one comes with it. */
const editors = () => [...document.querySelectorAll('[contenteditable]:not([contenteditable] *)')]
const edited = new WeakSet<EventTarget>()
/** Those that were written in as a password field, which many a page then shows. */
const secret = new WeakSet<EventTarget>()

const isKeptOut = (field: Field) =>
  field.matches(KEPT_OUT) ||
  secret.has(field) ||
  [field, field.form].some(each => each?.autocomplete === 'off')

/** A page may have more fields the next time, and the next step of a form has others. */
const markOf = ({ type, name, id }: Field) => [type, name, id].join()

const isSwitch = (field: Field): field is HTMLInputElement =>
  field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio')

function isChanged(field: Field): boolean {
  if (isSwitch(field)) return field.checked !== field.defaultChecked
  if (field instanceof HTMLSelectElement) {
    const options = [...field.options]
    const first = options.find(option => option.defaultSelected) ?? options[0]
    return !field.multiple && field.selectedOptions[0] !== first
  }
  return field.value !== field.defaultValue
}

function readStorage(): Record<string, string> {
  try {
    return { ...sessionStorage }
  } catch {
    // The page runs in a sandbox that has none.
    return {}
  }
}

function remember(): PageMemory {
  const kept = fields().map((field, index) => ({ field, index }))
  const changed = kept.filter(({ field }) => !isKeptOut(field) && isChanged(field))
  return {
    origin: location.origin,
    url: withoutFragment(location.href),
    scroll: [scrollX, scrollY],
    fields: Object.fromEntries(
      changed.map(({ field, index }) => {
        const value = isSwitch(field) ? field.checked : field.value
        return [index, { mark: markOf(field), value }]
      }),
    ),
    editors: Object.fromEntries(
      editors().flatMap((editor, index) => (edited.has(editor) ? [[index, editor.innerHTML]] : [])),
    ),
    storage: readStorage(),
  }
}

function recall({ url, fields: values, editors: texts, scroll: [x, y] }: PageMemory): void {
  // The page may have been on its way to another one, with fields of its own.
  if (url !== withoutFragment(location.href)) return
  const present = fields()
  for (const [index, { mark, value }] of Object.entries(values)) {
    const alike = present.filter(field => markOf(field) === mark)
    const field =
      alike.find(each => each === present[Number(index)]) ?? (alike.length === 1 ? alike[0] : undefined)
    if (!field) continue
    // Many a page sends its form, or goes elsewhere, when it is told of a change.
    if (typeof value === 'boolean') (field as HTMLInputElement).checked = value
    else if (field.value !== value) {
      field.value = value
      if (!(field instanceof HTMLSelectElement)) field.dispatchEvent(new Event('input', { bubbles: true }))
    }
  }
  const presentEditors = editors()
  for (const [index, text] of Object.entries(texts)) {
    const editor = presentEditors[Number(index)]
    if (!editor) continue
    // Keeps all but scripts: as text, what was harmless in the page need not be so any more.
    editor.setHTML(text, { sanitizer: {} })
    editor.dispatchEvent(new Event('input', { bubbles: true }))
  }
  let isThere = x === 0 && y === 0
  for (const delay of SCROLL_TRIES) {
    setTimeout(() => {
      if (isThere) return
      scrollTo({ left: x, top: y, behavior: 'instant' })
      isThere = Math.abs(scrollY - y) < 2
    }, delay)
  }
}

/** Carries the page's state over to the new load that another window or another engine needs. */
export function watchMemory(): void {
  const note = ({ target }: Event) => {
    if (!target) return
    edited.add(target)
    if (target instanceof HTMLInputElement && target.type === 'password') secret.add(target)
  }
  addEventListener('input', note, true)
  receive('remember', remember)
  receive('recall', ({ memory }) => recall(memory))
}
