import { getCurrentLanguage, isRightToLeft, lookUp } from './index.ts'
import type { MarkupId } from './language.ts'

interface MarkupPolicy {
  createHTML(id: string): string
}

/** Missing in TypeScript's types of the page. */
declare const trustedTypes: { createPolicy(name: string, rules: MarkupPolicy): MarkupPolicy }

let policy: MarkupPolicy | undefined

/** Shows a text that holds markup. The policy takes an id, not markup, so that nothing else can be let in by it. */
export function insertMarkup(element: Element, id: MarkupId): void {
  policy ??= trustedTypes.createPolicy('localization', { createHTML: markupOf })
  element.innerHTML = policy.createHTML(id)
}

function markupOf(id: string): string {
  const text = lookUp(id)
  if (typeof text !== 'object') throw new Error(`not a text with markup: ${id}`)
  return text.unsafeHTML
}

/**
 * Fills the elements of a page that name a text:
 *
 *     <h1 data-string="settingsPreferencesHeading"></h1>
 *     <p data-string="settingsUserscriptsExplanation" data-allowHTML></p>
 *     <button data-label="goBack"></button>
 *     <input type="button" data-value="disableAutofill">
 */
export function bindStrings(page: Document): void {
  // Screen readers choose their voice by it, and Chinese and Japanese the shapes of the characters they share.
  page.documentElement.lang = getCurrentLanguage()
  if (isRightToLeft()) page.body.classList.add('rtl')

  for (const element of page.querySelectorAll('[data-string]')) {
    const id = element.getAttribute('data-string')!
    const text = lookUp(id)
    if (typeof text === 'string') element.textContent = text
    else if (text?.unsafeHTML && element.hasAttribute('data-allowHTML')) insertMarkup(element, id as MarkupId)
  }
  for (const [element, text] of plainTexts(page, 'data-label')) {
    element.setAttribute('title', text)
    element.setAttribute('aria-label', text)
  }
  for (const [element, text] of plainTexts(page, 'data-value')) element.setAttribute('value', text)
}

function* plainTexts(page: Document, attribute: string): Generator<[Element, string]> {
  for (const element of page.querySelectorAll(`[${attribute}]`)) {
    const text = lookUp(element.getAttribute(attribute)!)
    if (typeof text !== 'string') throw new Error(`invalid ${attribute} value: ${text}`)
    yield [element, text]
  }
}
