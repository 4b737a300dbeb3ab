import { addFinding, newSection } from '../../ext/devtools/findings.ts'
import { redactText } from '../../ext/devtools/redact.ts'
import type { AuditItem, AuditSection } from '../../messages/devtools.ts'

const MAX_DETAIL = 160

export const all = <Found extends Element = HTMLElement>(selector: string): Found[] => [
  ...document.querySelectorAll<Found>(selector),
]

export const isBlank = (text: string | null | undefined): boolean => !text?.trim()

/** Secrets go first: of an address that is cut, a token's first half would no longer look like one. */
export function short(text: string, length: number): string {
  const line = redactText(text).replace(/\s+/g, ' ').trim()
  return line.length > length ? `${line.slice(0, length - 3)}...` : line
}

export function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  const { visibility, opacity } = getComputedStyle(element)
  return width >= 1 && height >= 1 && visibility !== 'hidden' && Number(opacity) > 0.05
}

// biome-ignore lint/performance/useDomNodeTextContent: what is hidden is no part of a name
export const shownText = (element: HTMLElement): string => element.innerText ?? ''

function selectorOf(element: Element): string {
  const parent = element.parentElement
  if (!parent) return 'html'
  const id = `#${CSS.escape(element.getAttribute('id') ?? '')}`
  if (id !== '#' && all(id).length === 1) return id
  const tag = CSS.escape(element.localName)
  // Not `children`: in a form, a field of that name takes its place.
  const alike = [...parent.querySelectorAll(`:scope > ${tag}`)]
  const step = tag + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(element) + 1})` : '')
  return parent.parentElement ? `${selectorOf(parent)} > ${step}` : step
}

type Add = (level: AuditItem['level'], message: string, element?: Element | null, detail?: string) => void

/** `check` adds its findings and gives the section's note. */
export function section(id: AuditSection['id'], title: string, check: (add: Add) => string): AuditSection {
  const result = newSection(id, title)
  result.note = check((level, message, element, detail = '') =>
    addFinding(result, level, () => ({
      message,
      selector: element ? selectorOf(element) : '',
      detail: short(detail, MAX_DETAIL),
    })),
  )
  return result
}
