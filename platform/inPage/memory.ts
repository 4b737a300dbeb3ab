import { withoutFragment } from '../addresses.ts'
import { receive } from './line.ts'
import type { PageMemory } from './wire.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Secrets stay in the page, and a script may not fill in files. */
const KEPT_OUT = 'input:is([type=password], [type=file], [type=hidden]), [autocomplete=off]'
/** Content may come in after the load, and the place to scroll to with it. */
const SCROLL_TRIES = [0, 250, 750, 1500]

const fields = () => [...document.querySelectorAll<Field>('input, textarea, select')]
/** Elements that the user writes in as they are. What lies within one comes with it. */
const editors = () => [...document.querySelectorAll('[contenteditable]:not([contenteditable] *)')]
const edited = new WeakSet<EventTarget>()

const isSwitch = (field: Field): field is HTMLInputElement =>
  field instanceof HTMLInputElement && (field.type === 'checkbox' || field.type === 'radio')

function isChanged(field: Field): boolean {
  if (isSwitch(field)) return field.checked !== field.defaultChecked
  if (field instanceof HTMLSelectElement) return true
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
  const changed = kept.filter(({ field }) => !field.matches(KEPT_OUT) && isChanged(field))
  return {
    origin: location.origin,
    url: withoutFragment(location.href),
    scroll: [scrollX, scrollY],
    fields: Object.fromEntries(
      changed.map(({ field, index }) => [index, isSwitch(field) ? field.checked : field.value]),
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
  for (const [index, value] of Object.entries(values)) {
    const field = present[Number(index)]
    if (!field) continue
    if (typeof value === 'string') field.value = value
    else if (isSwitch(field)) field.checked = value
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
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
  addEventListener('input', ({ target }) => target && edited.add(target), true)
  receive('remember', remember)
  receive('recall', ({ memory }) => recall(memory))
}
