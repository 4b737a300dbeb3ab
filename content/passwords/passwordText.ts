/** So long an impatient user may press again while the page still sends what it has encrypted. */
const SENDS_WITHIN = 10_000

let texts = new WeakMap<HTMLInputElement, string>()
let sentAt = Number.NEGATIVE_INFINITY

/**
 * What a password's field held when the user last typed or pressed something. As it is sent, some pages encrypt it there
 * or write stars in its place.
 */
export const textOf = (field: HTMLInputElement): string => texts.get(field) || field.value

export function noteText(field: HTMLInputElement): void {
  texts.set(field, field.value)
  sentAt = Number.NEGATIVE_INFINITY
}

export function noteSent(): void {
  sentAt = performance.now()
}

/** For a new press. A page may have made the user another password since the last one. */
export function noteTexts(fields: readonly HTMLInputElement[]): void {
  const isChanged = fields.some(field => textOf(field) !== field.value)
  if (isChanged && performance.now() - sentAt < SENDS_WITHIN) return
  sentAt = Number.NEGATIVE_INFINITY
  texts = new WeakMap(fields.map(field => [field, field.value]))
}
